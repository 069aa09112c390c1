/*
 * Turns unknown data into an `Attachment`, measures its stored parts, and derives the texts that
 * people see for it. `parseAttachment` first has the size, name and digest checked as a whole,
 * then the rules of each kind, and builds a new record from what passed. The part functions rely
 * on the `bytes` of such a record to know how long each part must be. Captions are stored whole
 * and are only shortened when they are shown.
 */
import { isHex, isIntegerWithin, isRecord, isTextWithin } from '@/basics/record-checks';
import { within } from '@/basics/within';
import { base64Size } from '@/core/crypto/codecs';
import { t } from '@/core/i18n/language';
import {
  type AttachmentKind,
  attachmentMaxBytes,
  ENVELOPE_BUNDLE_MIME,
  FILE_PART_BYTES,
  ORDINARY_FILE_MAX_BYTES,
  ORDINARY_VIDEO_MAX_BYTES,
  partCount,
} from './attachment-limits';
import { type AttachmentAlbum, parseImageAlbum } from './image-album';
import { parsePhotoPointComparisonCaption, parsePhotoPointPhotoCaption, photoPointWords } from './photo-point';
import { plainFileName } from './plain-name';
import { type AttachmentDelivery, parseProgressiveAttachment } from './progressive-preview';

export const FILE_MAX_BYTES = ORDINARY_FILE_MAX_BYTES;
export const VIDEO_MAX_BYTES = ORDINARY_VIDEO_MAX_BYTES;

/** The photo, video or file of a message. */
export type Attachment = {
  name: string;
  mime: string;
  bytes: number;
  parts: number;
  /** SHA-256 of the whole file. */
  digest: string;
  kind: AttachmentKind;
  album?: AttachmentAlbum;
  delivery?: AttachmentDelivery;
  roundVideo?: true;
  caption?: string;
};

const CAPTION_LIMIT = 4000;
const IMAGE_TYPES = ['jpeg', 'png', 'gif', 'webp', 'heic', 'heif', 'avif'].map(type => `image/${type}`);
const VIDEO_TYPES = ['mp4', 'quicktime', 'webm', 'ogg'].map(type => `video/${type}`);

/**
 * Throws at the first broken rule. The result is a new object, so unknown members of `value` don't
 * get through, and optional members are present only when they were given.
 */
export function parseAttachment(value: unknown): Attachment {
  if (!isRecord(value) || !isSoundFile(value)) throw new Error('Повреждённое вложение.');
  const { name, mime, bytes, parts, digest, kind } = value;
  // `isSoundFile` narrows the type to the six required members. The optional ones are still
  // unchecked, so they are read as `unknown`.
  const { album, delivery, roundVideo, caption } = value as { [member: string]: unknown };
  if (kind === 'image' && !IMAGE_TYPES.includes(mime)) throw new Error('Неподдерживаемый формат фотографии.');
  if (kind === 'video' && !VIDEO_TYPES.includes(mime)) throw new Error('Неподдерживаемый формат видео.');
  // Only `true` or absence is valid. An explicit `false` is refused, so a video that isn't round
  // has just one form.
  if (roundVideo !== undefined && (roundVideo !== true || kind !== 'video')) {
    throw new Error('Неверное видеосообщение.');
  }
  // The limit holds for the caption as it came, before it is trimmed below. Blanks count towards
  // it.
  if (caption !== undefined && !isTextWithin(caption, 0, CAPTION_LIMIT)) {
    throw new Error('Подпись не должна превышать 4 000 символов.');
  }
  if (album !== undefined && kind !== 'image') throw new Error('Неверный альбом фотографий.');

  const attachment: Attachment = { name: plainFileName(name), mime, bytes, parts, digest, kind };
  if (album !== undefined) attachment.album = parseImageAlbum(album);
  if (delivery !== undefined) attachment.delivery = parseProgressiveAttachment(delivery);
  if (roundVideo) attachment.roundVideo = true;
  const shown = caption?.trim();
  if (shown) attachment.caption = shown;
  return attachment;
}

/**
 * Checks the members that every attachment must have. `roundVideo` only selects the size limit
 * here; whether it is valid at all is decided by `parseAttachment` afterwards.
 */
function isSoundFile(value: {
  readonly [member: string]: unknown;
}): value is Pick<Attachment, 'name' | 'mime' | 'bytes' | 'parts' | 'digest' | 'kind'> {
  const { name, mime, bytes, parts, digest, kind, roundVideo } = value;
  if (kind !== 'image' && kind !== 'video' && kind !== 'file') return false;
  // An envelope bundle is a `file` by kind but may be as large as a video. Its exact type is what
  // lifts the limit from 20 to 100 MiB.
  const isBundle = kind === 'file' && mime === ENVELOPE_BUNDLE_MIME;
  const limit = isBundle ? ORDINARY_VIDEO_MAX_BYTES : attachmentMaxBytes(kind, roundVideo === true);
  // The part count must be the one that follows from the size: 262,145 bytes need 2 parts, and an
  // empty file needs 1. Slashes, backslashes and control characters are refused, so a name can't
  // carry a path.
  return (
    isTextWithin(name, 1, 180) &&
    name.trim() !== '' &&
    !/[\u0000-\u001f\\/]/.test(name) &&
    isTextWithin(mime, 0, 100) &&
    isIntegerWithin(bytes, 0, limit) &&
    parts === partCount(bytes) &&
    isHex(digest, 64)
  );
}

/** The base64 text of `part` when it is part `index` of the attachment. It is measured, not decoded. */
export function cachedFilePart(
  part: unknown,
  attachment: Pick<Attachment, 'bytes'>,
  index: number,
): string | undefined {
  if (!isRecord(part) || part.index !== index) return undefined;
  const { base64 } = part;
  // For a file of 262,145 bytes, index 0 expects 262,144 bytes and index 1 expects 1. Index 2
  // would give a negative number, which is raised to 0, so only an empty text matches there.
  const expected = within(attachment.bytes - index * FILE_PART_BYTES, 0, FILE_PART_BYTES);
  return typeof base64 === 'string' && base64Size(base64) === expected ? base64 : undefined;
}

/**
 * The strict form of `cachedFilePart`: a part that doesn't fit throws instead of counting as
 * absent. An empty text is a valid part, hence the comparison with `undefined`.
 */
export function parseFilePart(part: unknown, attachment: Pick<Attachment, 'bytes'>, index: number): string {
  const base64 = cachedFilePart(part, attachment, index);
  if (base64 === undefined) throw new Error('Повреждённый фрагмент файла.');
  return base64;
}

/** A step of a challenge is its label, what was written with it, and, from here on, what the app alone reads. */
const CHALLENGE_PACKET = '\n\n[RIVU:CHALLENGE:1]{';

/** The caption as people read it: captions of what people do together hold more than that. */
export function attachmentCaption({ caption }: Pick<Attachment, 'caption'>): string | undefined {
  // Both the opening sign and the packet must be there. Otherwise `end` is -1, also for a missing
  // caption, and the caption is treated as an ordinary one or a photo question.
  const end = caption?.startsWith('◉ ') ? caption.indexOf(CHALLENGE_PACKET) : -1;
  // Cuts the packet off and drops the first line, which is the label. A label followed by the
  // lines `My` and `sunset` gives those two lines; a label alone gives an empty text, not
  // `undefined`.
  return end < 0 ? askedCaption(caption) : caption!.slice(0, end).split('\n').slice(1).join('\n');
}

function askedCaption(caption: string | undefined): string | undefined {
  if (parsePhotoPointComparisonCaption(caption)) return `${t('Покажи где')} · 2`;
  const asked = parsePhotoPointPhotoCaption(caption);
  // A question without a topic gets the standard words of its own language, not of the app's. A
  // caption that is no photo question is returned as it is.
  return asked ? `${asked.topic ?? photoPointWords[asked.language].question} — ${asked.text}` : caption;
}

/** Stands for the attachment in lists, and is stored as the text of its message: so the words stay Russian here. */
export function attachmentLabel(attachment: Pick<Attachment, 'caption' | 'kind' | 'name'>): string {
  const caption = askedCaption(attachment.caption);
  // An empty caption counts as none, so the label falls back to the file name or the word for the
  // kind.
  if (caption) return caption;
  if (attachment.kind === 'file') return attachment.name;
  return attachment.kind === 'image' ? 'Фото' : 'Видео';
}

export function fileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes}${t(' Б')}`;
  // Rounds up, so 1,025 bytes give 2 and the largest value before the next unit is 1024. Megabytes
  // below are rounded to one decimal instead.
  if (bytes < 2 ** 20) return `${Math.ceil(bytes / 1024)}${t(' КБ')}`;
  return `${(bytes / 2 ** 20).toFixed(1)}${t(' МБ')}`;
}
