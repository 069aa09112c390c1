import { isExactRecord, isIntegerWithin, isRecord } from '@/basics/record-checks';

/** The largest file, photo or round video. An upload of a video or an envelope above it asks the server first. */
export const ORDINARY_FILE_MAX_BYTES = 20 * 2 ** 20;
/** The largest video, and the largest envelope bundle and secure media file. */
export const ORDINARY_VIDEO_MAX_BYTES = 100 * 2 ** 20;
/** A video may start this large when it is compressed before it is sent. */
export const ORDINARY_VIDEO_SOURCE_MAX_BYTES = 2 * 2 ** 30;
/** All videos together that are picked at once for compression. */
export const ORDINARY_VIDEO_SOURCE_BATCH_MAX_BYTES = 2 * 2 ** 30;
/** Every part of a file holds this much, the last one what is left. */
export const FILE_PART_BYTES = 262_144;
/** The type of the file that carries an envelope with all its media. */
export const ENVELOPE_BUNDLE_MIME = 'application/x-roda-envelope-v1';

const FILE_TOO_LARGE = 'Максимальный размер одного файла — 20 МБ.';

export type AttachmentKind = 'image' | 'video' | 'file';

/** What the server allows this account to send. */
export type VideoFilePolicy = { version: 1; revision: number; maxFileBytes: number };

/** An empty file has one empty part. */
export function partCount(bytes: number): number {
  return Math.max(1, Math.ceil(bytes / FILE_PART_BYTES));
}

/** The limit of the file that is sent. */
export function attachmentMaxBytes(kind: AttachmentKind, roundVideo = false): number {
  return isLargeKind(kind, roundVideo) ? ORDINARY_VIDEO_MAX_BYTES : ORDINARY_FILE_MAX_BYTES;
}

export function attachmentSizeError(kind: AttachmentKind, roundVideo = false): string {
  return isLargeKind(kind, roundVideo) ? 'Максимальный размер одного видео — 100 МБ.' : FILE_TOO_LARGE;
}

/** The limit of the file that is picked, before any compression. */
export function attachmentSourceMaxBytes(kind: AttachmentKind, roundVideo = false): number {
  return isLargeKind(kind, roundVideo) ? ORDINARY_VIDEO_SOURCE_MAX_BYTES : ORDINARY_FILE_MAX_BYTES;
}

export function attachmentSourceSizeError(kind: AttachmentKind, roundVideo = false): string {
  return isLargeKind(kind, roundVideo) ? 'Для сжатия выберите видео не больше 2 ГБ.' : FILE_TOO_LARGE;
}

/** What the start of an upload tells the server besides the size. */
export function videoUploadMetadata(kind: AttachmentKind, roundVideo = false): { mediaKind?: 'video' } {
  return isLargeKind(kind, roundVideo) ? { mediaKind: 'video' } : {};
}

function isLargeKind(kind: AttachmentKind, roundVideo: boolean): boolean {
  return kind === 'video' && !roundVideo;
}

export function parseVideoFilePolicy(value: unknown): VideoFilePolicy {
  if (
    !isExactRecord(value, ['version', 'revision', 'maxFileBytes']) ||
    value.version !== 1 ||
    !isIntegerWithin(value.revision, 1) ||
    !isIntegerWithin(value.maxFileBytes, 1, ORDINARY_VIDEO_MAX_BYTES)
  ) {
    throw new Error('Неверные настройки размера видео.');
  }
  return { version: 1, revision: value.revision, maxFileBytes: value.maxFileBytes };
}

/** Succeeds when the account may send a video of `bytes` bytes. `fetchPolicy` asks the server; its failures pass through. */
export async function assertLargeVideoPolicy(fetchPolicy: () => Promise<unknown>, bytes: number): Promise<void> {
  let answer: unknown;
  try {
    answer = await fetchPolicy();
  } catch (error) {
    const status = isRecord(error) ? error.status : undefined;
    if (status !== 404 && status !== 405) throw error;
    throw new Error('Для отправки видео больше 20 МБ требуется обновление сервера Rivu.');
  }
  if (!isIntegerWithin(bytes, 0, parseVideoFilePolicy(answer).maxFileBytes)) {
    throw new Error('Размер видео превышает разрешённый лимит вашего аккаунта.');
  }
}
