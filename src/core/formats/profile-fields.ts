import { type PictureType, pictureHeaderOf } from '@/basics/picture-header';
import { isTextWithin } from '@/basics/record-checks';
import { stillPictureFault } from '@/basics/still-picture';
import { plainName } from './plain-name';

/*
 * What a profile may publish. The server goes by the same rules: one name or picture that a device refuses would cost it
 * all others of the same answer.
 */

const PICTURE = /^data:image\/(?:jpeg|png|webp);base64,[A-Za-z0-9+/=]+$/;
const PICTURE_LIMIT = 90_000;
const MOST_PICTURE_POINTS = 2048 * 2048;
/** Not all of them do, but nobody publishes one. */
const MOVING_TYPES: readonly PictureType[] = ['image/gif', 'image/avif'];

/** The empty text, or the data URL of a JPEG, PNG or WebP picture that is small enough to travel with a profile. */
export function isContactPhoto(value: unknown): value is string {
  return value === '' || (typeof value === 'string' && value.length < PICTURE_LIMIT && PICTURE.test(value));
}

/** A picture that a profile may bring to others: a small file can unfold to more points than a phone has memory for. */
export function isPublishedPhoto(value: unknown): value is string {
  return isContactPhoto(value) && (value === '' || isModestPicture(value));
}

/**
 * The type of a picture of others that may be drawn, or null. A browser goes by the bytes, whatever the address calls them, and
 * knows more kinds than we do: of what isn't one of ours nobody can say how large it gets. An animation of a few bytes for each
 * large picture would keep a device busy for as long as it is seen.
 */
export function modestPictureType(picture: Uint8Array): PictureType | null {
  const header = pictureHeaderOf(picture);
  if (!header || header.width * header.height > MOST_PICTURE_POINTS) return null;
  const { mime } = header;
  return MOVING_TYPES.includes(mime) || stillPictureFault(picture, mime) === 'unsupported' ? null : mime;
}

/** The same for a data URL: whether it may be drawn. */
export function isModestPicture(picture: string): boolean {
  try {
    const letters = atob(picture.slice(picture.indexOf(',') + 1));
    // `Uint8Array.from` takes many times as long, and a list of groups brings a photo of each member.
    const bytes = new Uint8Array(letters.length);
    for (let at = 0; at < letters.length; at++) bytes[at] = letters.charCodeAt(at);
    return modestPictureType(bytes) !== null;
  } catch {
    return false;
  }
}

/** Shorter than an own name may be, which is counted in characters: one of many emoji is too long for contacts. */
export function isProfileName(value: unknown): value is string {
  return isTextWithin(value, 1, 40) && plainName(value) === value && !/[\0-\x1f\x7f]/.test(value);
}
