import { isTextWithin } from '@/basics/record-checks';

const JPEG = /^data:image\/jpeg;base64,\/9j\/[A-Za-z0-9+/]*={0,2}$/;
const LONGEST = 400_000;

/** A wallpaper or cover as a data URL; the empty text for none. */
export function isJpegPhoto(value: unknown): value is string {
  return isTextWithin(value, 0, LONGEST) && (value === '' || JPEG.test(value));
}
