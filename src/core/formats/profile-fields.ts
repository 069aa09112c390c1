import { isTextWithin } from '@/basics/record-checks';

/*
 * What a profile may publish. The server goes by the same rules: one name or picture that a device refuses would cost it
 * all others of the same answer.
 */

const PICTURE = /^data:image\/(?:jpeg|png|webp);base64,[A-Za-z0-9+/=]+$/;
const PICTURE_LIMIT = 90_000;

/** The empty text, or the data URL of a JPEG, PNG or WebP picture that is small enough to travel with a profile. */
export function isContactPhoto(value: unknown): value is string {
  return value === '' || (typeof value === 'string' && value.length < PICTURE_LIMIT && PICTURE.test(value));
}

/** Shorter than an own name may be, which is counted in characters: one of many emoji is too long for contacts. */
export function isProfileName(value: unknown): value is string {
  return isTextWithin(value, 1, 40) && value.trim() === value && !/[\0-\x1f\x7f]/.test(value);
}
