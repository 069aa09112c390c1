import { isExactRecord, isIntegerWithin, isOneOf } from '@/basics/record-checks';

const PHOTO = ['original', 'standard', 'high'] as const;
const VIDEO = ['original', '480p', '720p', '1080p'] as const;

export type PhotoQuality = (typeof PHOTO)[number];
export type VideoQuality = (typeof VIDEO)[number];

/** How photos and videos leave the device for a chat. */
export type MediaQualitySettings = { version: 1; revision: number; photo: PhotoQuality; video: VideoQuality };

export const ORIGINAL_MEDIA_QUALITY_SETTINGS: Readonly<MediaQualitySettings> = Object.freeze({
  version: 1,
  revision: 1,
  photo: 'original',
  video: 'original',
});

export function isPhotoQuality(value: unknown): value is PhotoQuality {
  return isOneOf(value, PHOTO);
}

export function isVideoQuality(value: unknown): value is VideoQuality {
  return isOneOf(value, VIDEO);
}

export function parseMediaQualitySettings(value: unknown): MediaQualitySettings {
  if (isExactRecord(value, ['version', 'revision', 'photo', 'video'])) {
    const { version, revision, photo, video } = value;
    if (version === 1 && isIntegerWithin(revision, 1) && isPhotoQuality(photo) && isVideoQuality(video)) {
      return { version, revision, photo, video };
    }
  }
  throw new Error('Неверные настройки качества фото и видео.');
}
