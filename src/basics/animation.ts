import type { PictureType } from './picture-header';

const WEBP_ANIMATION = 2;

/** Whether a picture may show several, one after the other. A PNG and a WebP say so before the first of them. */
export function isAnimated(picture: Uint8Array, mime: PictureType): boolean {
  const textAt = (at: number) => String.fromCharCode(...picture.subarray(at, at + 4));
  if (mime === 'image/webp') return textAt(12) === 'VP8X' && (picture[20]! & WEBP_ANIMATION) !== 0;
  if (mime !== 'image/png') return mime === 'image/gif' || mime === 'image/avif';
  const view = new DataView(picture.buffer, picture.byteOffset, picture.byteLength);
  for (let at = 8; at + 8 <= picture.length && textAt(at + 4) !== 'IDAT'; at += 12 + view.getUint32(at)) {
    if (textAt(at + 4) === 'acTL') return true;
  }
  return false;
}
