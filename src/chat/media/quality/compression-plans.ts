import { fittedSize, type Size } from '@/basics/fitted-size';
import { isIntegerWithin, isOneOf, isRecord } from '@/basics/record-checks';
import {
  type AttachmentKind,
  attachmentMaxBytes,
  ORDINARY_VIDEO_MAX_BYTES,
  ORDINARY_VIDEO_SOURCE_MAX_BYTES,
} from '@/core/formats/attachment-limits';
import type { NativeVideoFacts } from '@/native/media-module';
import {
  COMPATIBLE_MP4_MIME,
  MediaCompressionError,
  type MediaCompressionPolicy,
} from '@/net/api/records/compression-policy';

/** A file that was picked. */
export type MediaCompressionSource = { name: string; mime: string; bytes: number; kind: AttachmentKind };
/** The file that was made of it. */
export type MediaCompressionResult = { mime: string; bytes: number };
export type ChatVideoBitRates = { videoBitsPerSecond: number; audioBitsPerSecond: number };
/** Without `compress` the video leaves as it was picked. */
export type ChatVideoPlan = ChatVideoBitRates & { compress: boolean };

const IMAGE_SOURCES = ['image/jpeg', 'image/png', 'image/webp'];
/** Only some devices can read them. */
const RARE_IMAGE_SOURCES = ['image/heic', 'image/heif'];
const VIDEO_SOURCES = ['video/mp4', 'video/webm', 'video/quicktime', 'video/ogg'];
const VIDEO_RESULTS = ['video/webm;codecs=vp8,opus', 'video/mp4', COMPATIBLE_MP4_MIME];

const LOWEST_VIDEO_RATE = 64_000;
/** More than this is wasted on 854 × 480. */
const SMALL_VIDEO = { edge: 854, shortEdge: 480, rate: 900_000 };
/** What a video may fill of the limit: the rest is for the container, and for an encoder that misses its rate. */
const FILLED = 0.94;

/** Fails with "policy" for a policy that no preparation could keep to. */
export function validateMediaCompressionPolicy(policy: MediaCompressionPolicy): void {
  if (!isSoundPolicy(policy)) throw new MediaCompressionError('policy');
}

function isSoundPolicy(policy: MediaCompressionPolicy): boolean {
  if (!isRecord(policy) || !isRecord(policy.image) || !isRecord(policy.video)) return false;
  const { mode, maxInputBytes, maxOutputBytes, image, video } = policy;
  const isOfAnyLength = video.maxDurationSeconds === null;
  return (
    isOneOf(mode, ['disabled', 'required']) &&
    isIntegerWithin(maxInputBytes, 1, isOfAnyLength ? ORDINARY_VIDEO_SOURCE_MAX_BYTES : ORDINARY_VIDEO_MAX_BYTES) &&
    isIntegerWithin(maxOutputBytes, 1, ORDINARY_VIDEO_MAX_BYTES) &&
    isOneOf(image.mime, ['image/jpeg', 'image/webp']) &&
    isWithin(image.quality, 0.1, 0.95) &&
    isIntegerWithin(image.maxEdge, 64, 3840) &&
    isIntegerWithin(image.maxPixels, 4096, 25_000_000) &&
    isOneOf(video.mime, VIDEO_RESULTS) &&
    isIntegerWithin(video.maxEdge, 64, 1920) &&
    (video.maxShortEdge === undefined || isIntegerWithin(video.maxShortEdge, 64, 1080)) &&
    isIntegerWithin(video.maxPixels, 4096, 8_294_400) &&
    isIntegerWithin(video.frameRate, 1, 30) &&
    isIntegerWithin(video.videoBitsPerSecond, LOWEST_VIDEO_RATE, 5_000_000) &&
    isIntegerWithin(video.audioBitsPerSecond, 16_000, 192_000) &&
    (isOfAnyLength || isWithin(video.maxDurationSeconds, 0.1, 60))
  );
}

function isWithin(value: unknown, lowest: number, highest: number): boolean {
  return typeof value === 'number' && value >= lowest && value <= highest;
}

/** `decodable`: the types beyond the usual ones that this device can read. */
export function compressionRequired(
  { mime, bytes, kind }: MediaCompressionSource,
  policy: MediaCompressionPolicy,
  decodable: readonly string[] = [],
): boolean {
  validateMediaCompressionPolicy(policy);
  if (policy.mode === 'disabled') return false;
  const isChatVideo = kind === 'video' && policy.video.maxDurationSeconds === null;
  const limit = isChatVideo ? ORDINARY_VIDEO_SOURCE_MAX_BYTES : attachmentMaxBytes(kind);
  if (!isIntegerWithin(bytes, 1, Math.min(policy.maxInputBytes, limit))) throw new MediaCompressionError('limit');
  const isReadable =
    kind === 'image'
      ? IMAGE_SOURCES.includes(mime) || (RARE_IMAGE_SOURCES.includes(mime) && decodable.includes(mime))
      : kind === 'video' && VIDEO_SOURCES.includes(mime);
  if (!isReadable) throw new MediaCompressionError('unsupported');
  return true;
}

/** The size to which a picture is scaled down. `maxPixels` bounds what it has now; it is no target. */
export function fitMediaDimensions(
  width: number,
  height: number,
  maxEdge: number,
  maxPixels: number,
  even = false,
  maxShortEdge = maxEdge,
): Size {
  if (!isIntegerWithin(width, 1) || !isIntegerWithin(height, 1) || width * height > maxPixels) {
    throw new MediaCompressionError('limit');
  }
  return fittedSize({ width, height }, maxEdge, { shortEdge: maxShortEdge, step: even ? 2 : 1 });
}

/** The bit rates with which a video of this length fits into the limit. */
export function chatVideoEncodingBudget(
  policy: MediaCompressionPolicy,
  durationSeconds: number,
  hasAudio = true,
  target?: Size,
): ChatVideoBitRates {
  validateMediaCompressionPolicy(policy);
  const { video, maxOutputBytes } = policy;
  if (video.maxDurationSeconds !== null || !isKnown(durationSeconds)) throw new MediaCompressionError('unsupported');
  if (target && !(isIntegerWithin(target.width, 2) && isIntegerWithin(target.height, 2))) {
    throw new MediaCompressionError('limit');
  }
  const { audioBitsPerSecond } = video;
  const room = Math.floor((maxOutputBytes * FILLED * 8) / durationSeconds) - (hasAudio ? audioBitsPerSecond : 0);
  const worthwhile = target && isSmall(target) ? SMALL_VIDEO.rate : video.videoBitsPerSecond;
  const videoBitsPerSecond = Math.min(video.videoBitsPerSecond, room, worthwhile);
  if (videoBitsPerSecond < LOWEST_VIDEO_RATE) throw new MediaCompressionError('limit');
  return { videoBitsPerSecond, audioBitsPerSecond };
}

function isSmall({ width, height }: Size): boolean {
  return Math.max(width, height) <= SMALL_VIDEO.edge && Math.min(width, height) <= SMALL_VIDEO.shortEdge;
}

function isKnown(value: number | undefined): value is number {
  return value !== undefined && Number.isFinite(value) && value > 0;
}

/** Whether a video must be made smaller for a chat, and with which bit rates: never above those that it has. */
export function selectChatVideoPlan(
  source: MediaCompressionSource,
  policy: MediaCompressionPolicy,
  facts: NativeVideoFacts,
): ChatVideoPlan {
  validateMediaCompressionPolicy(policy);
  const { mode, maxInputBytes, maxOutputBytes, video } = policy;
  const isPlanned = source.kind === 'video' && mode === 'required' && video.maxDurationSeconds === null;
  if (!isPlanned || !isIntegerWithin(source.bytes, 1, maxInputBytes)) throw new MediaCompressionError('limit');
  if (!isRecord(facts) || typeof facts.hasAudio !== 'boolean' || typeof facts.compatibleMp4 !== 'boolean') {
    throw new MediaCompressionError('unsupported');
  }
  const { width, height, duration, hasAudio, compatibleMp4, frameRate } = facts;
  const target = fitMediaDimensions(width, height, video.maxEdge, video.maxPixels, true, video.maxShortEdge);
  const budget = chatVideoEncodingBudget(policy, duration, hasAudio, target);
  const ownRate = facts.videoBitsPerSecond;
  const isRateKnown = compatibleMp4 && isKnown(ownRate) && ownRate >= LOWEST_VIDEO_RATE;
  const videoBitsPerSecond = Math.min(budget.videoBitsPerSecond, isRateKnown ? Math.ceil(ownRate) : Infinity);

  const isWithinRate = (rate: number | undefined, most: number) => isKnown(rate) && rate <= most;
  const isFine =
    source.mime === 'video/mp4' &&
    compatibleMp4 &&
    source.bytes <= maxOutputBytes &&
    target.width === width &&
    target.height === height &&
    isWithinRate(frameRate, video.frameRate) &&
    isWithinRate(ownRate, videoBitsPerSecond) &&
    (!hasAudio || isWithinRate(facts.audioBitsPerSecond, budget.audioBitsPerSecond));
  return { ...budget, videoBitsPerSecond, compress: !isFine };
}

/** Fails for a file that isn't what the policy asked for. */
export function validateCompressedResult(
  source: MediaCompressionSource,
  result: MediaCompressionResult,
  policy: MediaCompressionPolicy,
  mayBeLarger = false,
): void {
  const wanted = source.kind === 'image' ? policy.image.mime : policy.video.mime.split(';')[0];
  if (result.mime !== wanted) throw new MediaCompressionError('unsupported');
  const limit = Math.min(policy.maxOutputBytes, attachmentMaxBytes(source.kind));
  if (!isIntegerWithin(result.bytes, 1, limit)) throw new MediaCompressionError('limit');
  if (!mayBeLarger && result.bytes >= source.bytes) throw new MediaCompressionError('not-smaller');
}

/** A picture leaves as it was picked when that is small enough and compressing it gained nothing. */
export function selectImageCompression(
  source: MediaCompressionSource,
  result: MediaCompressionResult,
  policy: MediaCompressionPolicy,
  { width, height }: Size,
): 'original' | 'compressed' {
  validateMediaCompressionPolicy(policy);
  if (source.kind !== 'image') throw new MediaCompressionError('unsupported');
  const { maxEdge, maxPixels } = policy.image;
  fitMediaDimensions(width, height, maxEdge, maxPixels);
  validateCompressedResult(source, result, policy, true);
  const isSmallEnough = source.bytes <= policy.maxOutputBytes && Math.max(width, height) <= maxEdge;
  return result.bytes >= source.bytes && isSmallEnough ? 'original' : 'compressed';
}

/** Whether a type names an MP4 that every phone plays: H.264 up to level 4.1, with AAC or, where allowed, without sound. */
export function compatibleMp4Mime(mime: string, needsAudio: boolean): boolean {
  const [type = ''] = mime.split(';');
  const list = /;\s*codecs\s*=\s*(?:"([^"]*)"|([^;"]*))/i.exec(mime);
  if (type.trim().toLowerCase() !== 'video/mp4' || !list) return false;
  const codecs = (list[1] ?? list[2]!).split(',').map(codec => codec.trim().toLowerCase());
  const isDistinct = codecs.length <= 2 && new Set(codecs).size === codecs.length;
  const videos = codecs.filter(isCompatibleAvc);
  const hasAudio = codecs.includes(AAC);
  return (
    isDistinct && videos.length === 1 && codecs.length === videos.length + Number(hasAudio) && (hasAudio || !needsAudio)
  );
}

const AAC = 'mp4a.40.2';

/** Two hex digits each: the profile (Baseline, Main or High), its constraints, and the level times ten. */
function isCompatibleAvc(codec: string): boolean {
  const level = /^avc1\.(?:42|4d|64)[0-9a-f]{2}([0-9a-f]{2})$/.exec(codec)?.[1];
  return level !== undefined && isIntegerWithin(Number.parseInt(level, 16), 10, 41);
}
