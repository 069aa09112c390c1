import { isExactRecord, isIntegerWithin } from '@/basics/record-checks';
import { ORDINARY_FILE_MAX_BYTES, ORDINARY_VIDEO_MAX_BYTES } from '@/core/formats/attachment-limits';
import {
  DEFAULT_MEDIA_COMPRESSION_POLICY,
  type MediaCompressionPolicy,
  mediaCompressionPolicyForQuality,
} from './compression-policy';
import { isVideoQuality, type PhotoQuality, type VideoQuality } from './media-quality';

/** The longest edge in pixels, and the chat's quality that comes closest to it. */
const PHOTO = {
  original: 'original',
  '1280': 'standard',
  '1600': 'standard',
  '2560': 'high',
} as const satisfies Record<string, PhotoQuality>;

/** How photos and videos leave the device for a story. */
export type StoryQuality = { version: 1; revision: number; photo: keyof typeof PHOTO; video: VideoQuality };

export const DEFAULT_STORY_QUALITY: Readonly<StoryQuality> = Object.freeze({
  version: 1,
  revision: 1,
  photo: '1280',
  video: '480p',
});

const LONGEST_STORY_SECONDS = 60;

export function parseStoryQuality(value: unknown): StoryQuality {
  if (isExactRecord(value, ['version', 'revision', 'photo', 'video'])) {
    const { version, revision, photo, video } = value;
    if (version === 1 && isIntegerWithin(revision, 1) && isPhotoSize(photo) && isVideoQuality(video)) {
      return { version, revision, photo, video };
    }
  }
  throw new Error('Неверные настройки качества историй.');
}

function isPhotoSize(value: unknown): value is keyof typeof PHOTO {
  return typeof value === 'string' && Object.hasOwn(PHOTO, value);
}

/** How a photo or a video that was picked for a story is made smaller. */
export function storyCompressionPolicy(
  quality: StoryQuality,
  kind: 'image' | 'video',
  sendsOriginal = false,
): MediaCompressionPolicy {
  const { photo, ...rest } = parseStoryQuality(quality);
  const keepsPhoto = kind === 'image' && sendsOriginal;
  const policy = mediaCompressionPolicyForQuality({ ...rest, photo: PHOTO[photo] }, kind, keepsPhoto, sendsOriginal);
  if (kind === 'image' && photo !== 'original') policy.image.maxEdge = Number(photo);
  if (kind === 'video') {
    policy.maxInputBytes = ORDINARY_VIDEO_MAX_BYTES;
    policy.maxOutputBytes = ORDINARY_FILE_MAX_BYTES;
  }
  policy.video.maxDurationSeconds = LONGEST_STORY_SECONDS;
  return policy;
}

/** The same for what the camera takes in the app: it needs a size even where nothing is made smaller afterwards. */
export function storyCapturePolicy(quality: StoryQuality, kind: 'image' | 'video'): MediaCompressionPolicy {
  const policy = storyCompressionPolicy(quality, kind);
  if (kind === 'video' && quality.video === 'original') {
    policy.video = {
      ...DEFAULT_MEDIA_COMPRESSION_POLICY.video,
      maxEdge: 1920,
      videoBitsPerSecond: 3_500_000,
      maxDurationSeconds: LONGEST_STORY_SECONDS,
    };
  }
  if (kind === 'image' && quality.photo === 'original') {
    policy.image.maxEdge = 3840;
    policy.image.quality = 0.92;
  }
  return policy;
}
