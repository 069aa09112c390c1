import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import {
  ORDINARY_FILE_MAX_BYTES,
  ORDINARY_VIDEO_MAX_BYTES,
  ORDINARY_VIDEO_SOURCE_MAX_BYTES,
} from '@/core/formats/attachment-limits';
import {
  type MediaQualitySettings,
  type PhotoQuality,
  parseMediaQualitySettings,
  type VideoQuality,
} from './media-quality';

/** How a photo or a video is made smaller before it is sent. Sides in pixels. */
export type MediaCompressionPolicy = {
  mode: 'disabled' | 'required';
  maxInputBytes: number;
  maxOutputBytes: number;
  image: { mime: 'image/jpeg' | 'image/webp'; quality: number; maxEdge: number; maxPixels: number };
  video: {
    mime: 'video/webm;codecs=vp8,opus' | 'video/mp4' | typeof COMPATIBLE_MP4_MIME;
    maxEdge: number;
    maxShortEdge?: number;
    maxPixels: number;
    frameRate: number;
    videoBitsPerSecond: number;
    audioBitsPerSecond: number;
    /** In seconds; null for a video of any length. */
    maxDurationSeconds: number | null;
  };
};

export const COMPATIBLE_MP4_MIME = 'video/mp4;codecs=avc1.42E028,mp4a.40.2';

export const DEFAULT_MEDIA_COMPRESSION_POLICY: Readonly<MediaCompressionPolicy> = Object.freeze({
  mode: 'disabled',
  maxInputBytes: ORDINARY_FILE_MAX_BYTES,
  maxOutputBytes: ORDINARY_FILE_MAX_BYTES,
  image: Object.freeze({ mime: 'image/jpeg', quality: 0.82, maxEdge: 1920, maxPixels: 25_000_000 }),
  video: Object.freeze({
    mime: 'video/webm;codecs=vp8,opus',
    maxEdge: 1280,
    maxPixels: 8_294_400,
    frameRate: 24,
    videoBitsPerSecond: 1_200_000,
    audioBitsPerSecond: 96_000,
    maxDurationSeconds: 30,
  }),
});

const PHOTO_PLANS: Record<Exclude<PhotoQuality, 'original'>, { maxEdge: number; quality: number }> = {
  standard: { maxEdge: 1600, quality: 0.78 },
  high: { maxEdge: 2560, quality: 0.9 },
};

const VIDEO_PLANS: Record<Exclude<VideoQuality, 'original'>, Partial<MediaCompressionPolicy['video']>> = {
  '480p': { maxEdge: 854, maxShortEdge: 480, videoBitsPerSecond: 900_000, audioBitsPerSecond: 96_000 },
  '720p': { maxEdge: 1280, maxShortEdge: 720, videoBitsPerSecond: 1_800_000, audioBitsPerSecond: 96_000 },
  '1080p': { maxEdge: 1920, maxShortEdge: 1080, videoBitsPerSecond: 3_500_000, audioBitsPerSecond: 128_000 },
};

export const MEDIA_COMPRESSION_ERRORS = {
  unsupported: 'Сжатие этого файла недоступно в данном браузере. Файл не отправлен.',
  failed: 'Не удалось сжать файл. Файл не отправлен.',
  limit: 'Файл превышает ограничения сжатия. Файл не отправлен.',
  'not-smaller': 'Не удалось уменьшить размер файла. Файл не отправлен.',
  cancelled: 'Подготовка файла отменена. Файл не отправлен.',
  timeout: 'Сжатие заняло слишком много времени. Файл не отправлен.',
  background: 'Для сжатия видео оставьте приложение открытым. Файл не отправлен.',
  policy: 'Настройки сжатия некорректны. Файл не отправлен.',
} as const;

/** Why a file wasn't made smaller, and so wasn't sent. */
export class MediaCompressionError extends Error {
  readonly code: keyof typeof MEDIA_COMPRESSION_ERRORS;
  constructor(code: keyof typeof MEDIA_COMPRESSION_ERRORS) {
    super(MEDIA_COMPRESSION_ERRORS[code]);
    this.name = 'MediaCompressionError';
    this.code = code;
  }
}

/** What the chosen quality means for one kind of media. `keepsPhoto` is the user's own wish for photos, `keepsMedia` for both. */
export function mediaCompressionPolicyForQuality(
  settings: MediaQualitySettings,
  kind: 'image' | 'video',
  keepsPhoto = false,
  keepsMedia = false,
): MediaCompressionPolicy {
  const { photo, video } = soundSettings(settings);
  const usual = DEFAULT_MEDIA_COMPRESSION_POLICY;
  const policy: MediaCompressionPolicy = { ...usual, image: { ...usual.image }, video: { ...usual.video } };

  if (kind === 'image') {
    if (keepsPhoto || keepsMedia || photo === 'original') return policy;
    return { ...policy, mode: 'required', image: { ...policy.image, ...PHOTO_PLANS[photo] } };
  }
  if (kind !== 'video') throw new MediaCompressionError('unsupported');

  const ofAnyLength = { ...policy.video, maxDurationSeconds: null };
  const limits = { maxInputBytes: ORDINARY_VIDEO_MAX_BYTES, maxOutputBytes: ORDINARY_VIDEO_MAX_BYTES };
  if (keepsMedia || video === 'original') return { ...policy, ...limits, video: ofAnyLength };
  return {
    ...policy,
    ...limits,
    mode: 'required',
    maxInputBytes: ORDINARY_VIDEO_SOURCE_MAX_BYTES,
    video: { ...ofAnyLength, ...VIDEO_PLANS[video], mime: COMPATIBLE_MP4_MIME },
  };
}

function soundSettings(settings: unknown): MediaQualitySettings {
  const { version, revision, photo, video }: UnknownRecord = isRecord(settings) ? settings : {};
  try {
    return parseMediaQualitySettings({ version, revision, photo, video });
  } catch {
    throw new MediaCompressionError('policy');
  }
}
