import { isExactRecord, isHex, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { type Attachment, fileSize, parseAttachment } from '@/core/formats/attachment';
import { partCount } from '@/core/formats/attachment-limits';
import { t } from '@/core/i18n/language';

export const MEDIA_V2_SOURCE_MAX_BYTES = 2_147_483_648;
export const MEDIA_V2_STORED_MAX_BYTES = 104_857_600;
export const MEDIA_V2_MAX_SEGMENTS = 4096;
/** The digest of a video that is still being encoded. */
export const MEDIA_V2_PROVISIONAL_DIGEST = '0'.repeat(64);
export const MEDIA_V2_PHONE_REQUIRED = 'Откройте или обновите Rivu на телефоне, чтобы получить это видео.';

type VideoTimes = { sourceBytes: number; durationMs: number; segmentDurationMs: number };
/** What a video became once it was encoded. */
export type MediaV2Result = VideoTimes & { actualBytes: number; actualSegments: number; digest: string };

/** A video that is sent while it is being encoded: open with the space reserved for it, final with what it became. */
export type MediaV2History = { v: 2 } & (
  | ({ state: 'open'; reservedBytes: number; maxSegments: number } & VideoTimes)
  | ({ state: 'final' } & MediaV2Result)
);

const openKeys = ['v', 'state', 'sourceBytes', 'reservedBytes', 'maxSegments', 'durationMs', 'segmentDurationMs'];
const finalKeys = [
  'v',
  'state',
  'sourceBytes',
  'actualBytes',
  'actualSegments',
  'durationMs',
  'segmentDurationMs',
  'digest',
];

/** The card must match the attachment that it travels with. */
export function parseMediaV2History(card: unknown, attachment: unknown): MediaV2History {
  if (!isRecord(card) || card.v !== 2 || (card.state !== 'open' && card.state !== 'final')) {
    throw new Error('Повреждено состояние потокового видео.');
  }
  const video = parseAttachment(attachment);
  if (video.kind !== 'video' || video.mime !== 'video/mp4' || !video.delivery || video.roundVideo) {
    throw new Error('Повреждена карточка потокового видео.');
  }
  const { sourceBytes, durationMs, segmentDurationMs } = card;
  const timed =
    isIntegerWithin(sourceBytes, 1, MEDIA_V2_SOURCE_MAX_BYTES) &&
    isIntegerWithin(durationMs, 1) &&
    isIntegerWithin(segmentDurationMs, 500);
  if (card.state === 'open') {
    const { reservedBytes, maxSegments } = card;
    if (
      !timed ||
      !isExactRecord(card, openKeys) ||
      !isIntegerWithin(reservedBytes, 1, MEDIA_V2_STORED_MAX_BYTES) ||
      !isIntegerWithin(maxSegments, 2, MEDIA_V2_MAX_SEGMENTS) ||
      video.bytes !== reservedBytes ||
      video.digest !== MEDIA_V2_PROVISIONAL_DIGEST
    ) {
      throw new Error('Повреждена карточка потокового видео.');
    }
    return { v: 2, state: 'open', sourceBytes, reservedBytes, maxSegments, durationMs, segmentDurationMs };
  }
  const { actualBytes, actualSegments, digest } = card;
  if (
    !timed ||
    !isExactRecord(card, finalKeys) ||
    !isIntegerWithin(actualBytes, 1, MEDIA_V2_STORED_MAX_BYTES) ||
    !isIntegerWithin(actualSegments, 2, MEDIA_V2_MAX_SEGMENTS) ||
    !isHex(digest, 64) ||
    video.bytes !== actualBytes ||
    video.digest !== digest
  ) {
    throw new Error('Повреждён итог потокового видео.');
  }
  return { v: 2, state: 'final', sourceBytes, actualBytes, actualSegments, durationMs, segmentDurationMs, digest };
}

/** The attachment of an open card. */
export function mediaV2ProvisionalAttachment(video: {
  name: string;
  reservedBytes: number;
  caption?: string;
}): Attachment {
  const caption = video.caption?.trim();
  return parseAttachment({
    name: video.name,
    mime: 'video/mp4',
    kind: 'video',
    bytes: video.reservedBytes,
    parts: partCount(video.reservedBytes),
    digest: MEDIA_V2_PROVISIONAL_DIGEST,
    delivery: { v: 1 },
    ...(caption ? { caption } : {}),
  });
}

/** How large a file is, as people read it. Of a video that is still being encoded nobody knows more than what it may take. */
export function attachmentSize({ bytes, digest }: Pick<Attachment, 'bytes' | 'digest'>): string {
  return digest === MEDIA_V2_PROVISIONAL_DIGEST ? t('до {0}', [fileSize(bytes)]) : fileSize(bytes);
}

/** The attachment of the final card: size and digest change, all else stays. */
export function mediaV2FinalAttachment(
  attachment: Attachment,
  final: { actualBytes: number; digest: string },
): Attachment {
  return parseAttachment({
    ...attachment,
    bytes: final.actualBytes,
    parts: partCount(final.actualBytes),
    digest: final.digest,
  });
}

/** What the message of a video shows once the video is whole. */
export function mediaV2FinalCard(
  provisional: Attachment,
  { sourceBytes, actualBytes, actualSegments, durationMs, segmentDurationMs, digest }: MediaV2Result,
): { attachment: Attachment; mediaV2: MediaV2History } {
  return {
    attachment: mediaV2FinalAttachment(provisional, { actualBytes, digest }),
    mediaV2: {
      v: 2,
      state: 'final',
      sourceBytes,
      actualBytes,
      actualSegments,
      durationMs,
      segmentDurationMs,
      digest,
    },
  };
}

export function mediaV2PhoneRequired(message: { mediaV2NativeOnly?: true }): boolean {
  return message.mediaV2NativeOnly === true;
}
