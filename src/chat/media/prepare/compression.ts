import { isOutage } from '@/basics/outage';
import { FILE_MAX_BYTES } from '@/core/formats/attachment';
import { temporaryFileBytes } from '@/core/storage/cache/file-size';
import type { NativeImageResult } from '@/native/media-module';
import { MediaCompressionError, type MediaCompressionPolicy } from '@/net/api/records/compression-policy';
import { files } from '@/platform/files';
import { pictures } from '@/platform/pictures';
import {
  compressionRequired,
  fitMediaDimensions,
  type MediaCompressionSource,
  selectChatVideoPlan,
  selectImageCompression,
  validateCompressedResult,
} from '../quality/compression-plans';
import { assertStaticImage } from '../quality/static-image';
import { prepareNativeImage } from './native-image';
import { inspectNativeChatVideo, inspectNativeVideo, prepareNativeVideo } from './native-video';
import { discardPicked } from './picked-file';

/** A file that is to leave: the one that was picked, or a smaller one that was made of it. */
export type SentFile = { uri: string; name: string; mime: string };
export type Source = MediaCompressionSource & { uri: string };
export type VideoPurpose = 'chat' | 'round' | 'story';

const RARE_PHOTOS = ['image/heic', 'image/heif'];
/** So the app's own camera calls its films. Others may tell where they were taken. */
const RECORDED_NAME = /^video-message-\d{13}\./;
const LONGEST_ROUND_SECONDS = 60;
const ROUND_EDGE = 720;
/** Cameras stop a little late. */
const LONGEST_STORY_SECONDS = 60.25;

/** Makes a photo smaller where the policy wants that and it helps. A new file belongs to the caller. */
export async function compressPhoto(
  source: Source,
  policy: MediaCompressionPolicy,
  signal: AbortSignal,
): Promise<SentFile> {
  const { uri, mime } = source;
  try {
    if (!compressionRequired(source, policy, RARE_PHOTOS)) return source;
    await assertStill(uri, mime);
  } catch (error) {
    const isUnsupported = error instanceof MediaCompressionError && error.code === 'unsupported';
    if (isUnsupported && (await isAnimation(uri, mime))) return source;
    throw error;
  }
  const drawn = await prepareNativeImage(uri, mime, policy, signal);
  const isRare = RARE_PHOTOS.includes(mime);
  let isChosen = false;
  try {
    fitMediaDimensions(drawn.width, drawn.height, policy.image.maxEdge, policy.image.maxPixels);
    if (drawn.retainedOriginal && isRare) throw new MediaCompressionError('failed');
    isChosen = !drawn.retainedOriginal && ((await isWorthSending(source, drawn, policy)) || isRare);
  } finally {
    if (!isChosen && drawn.uri !== uri) await discardPicked(drawn.uri);
  }
  return isChosen ? { uri: drawn.uri, mime: 'image/jpeg', name: renamed(source.name, '.jpg') } : source;
}

const ANIMATIONS: { readonly [mime: string]: string } = {
  'image/gif': 'GIF',
  'image/png': 'PNG',
  'image/webp': 'RIFF',
};

/** Of what can't be made smaller: made smaller, it would stand still. */
async function isAnimation(uri: string, mime: string): Promise<boolean> {
  const mark = ANIMATIONS[mime];
  return mark !== undefined && String.fromCharCode(...(await files.read(uri, 0, 4))).includes(mark);
}

/** Of a JPEG the first bytes say that it stands still, of other pictures only the whole. */
async function assertStill(uri: string, mime: string): Promise<void> {
  assertStaticImage(mime === 'image/jpeg' ? await files.read(uri, 0, 2) : await files.read(uri), mime);
}

async function isWorthSending(
  source: Source,
  { uri, width, height }: NativeImageResult,
  policy: MediaCompressionPolicy,
): Promise<boolean> {
  const result = { mime: 'image/jpeg', bytes: await temporaryFileBytes(uri) };
  validateCompressedResult(source, result, policy, true);
  await assertStill(uri, result.mime);
  const wanted = fitMediaDimensions(width, height, policy.image.maxEdge, policy.image.maxPixels);
  const size = await pictures.inspect(uri);
  if (size?.width !== wanted.width || size.height !== wanted.height) throw new MediaCompressionError('failed');
  return selectImageCompression(source, result, policy, { width, height }) === 'compressed';
}

/** Encodes a video where its purpose or the policy wants that. A new file belongs to the caller. */
export async function compressVideo(
  source: Source,
  policy: MediaCompressionPolicy,
  purpose: VideoPurpose,
  signal: AbortSignal,
): Promise<SentFile> {
  const { uri } = source;
  if (purpose === 'story') {
    const { duration } = await inspectNativeVideo(uri, signal, policy.maxInputBytes);
    if (duration > LONGEST_STORY_SECONDS) throw new Error('Видео истории должно быть не длиннее 60 секунд.');
  }
  if (purpose !== 'round' && !compressionRequired(source, policy)) return source;
  const plan = purpose === 'chat' ? await planForChat(source, policy, signal) : policy;
  if (!plan) return source;

  let encoded: string;
  try {
    encoded = await prepareNativeVideo(uri, plan, purpose === 'round', signal);
  } catch (error) {
    // Some devices have no encoder. What their camera gave plays as it is, and nobody can say it once more.
    const isRecorded = purpose === 'round' || (purpose === 'story' && RECORDED_NAME.test(source.name));
    if (!isRecorded || signal.aborted || isOutage(error)) throw error;
    // One that has no pictures, or can't be read at all, is no film.
    await inspectNativeVideo(uri, signal, policy.maxInputBytes);
    return source;
  }
  try {
    const result = { mime: 'video/mp4', bytes: await temporaryFileBytes(encoded) };
    validateCompressedResult(source, result, { ...plan, video: { ...plan.video, mime: 'video/mp4' } }, true);
  } catch (error) {
    await discardPicked(encoded);
    throw error;
  }
  return { uri: encoded, mime: 'video/mp4', name: renamed(source.name, '.mp4') };
}

/** Nothing for a video that is fine as it is. */
async function planForChat(
  source: Source,
  policy: MediaCompressionPolicy,
  signal: AbortSignal,
): Promise<MediaCompressionPolicy | undefined> {
  const facts = await inspectNativeChatVideo(source.uri, signal, policy.maxInputBytes);
  const { compress, ...rates } = selectChatVideoPlan(source, policy, facts);
  return compress ? { ...policy, video: { ...policy.video, ...rates } } : undefined;
}

export function roundVideoPolicy({ video, ...policy }: MediaCompressionPolicy): MediaCompressionPolicy {
  const { maxEdge, maxShortEdge = maxEdge } = video;
  return {
    ...policy,
    maxInputBytes: FILE_MAX_BYTES,
    maxOutputBytes: FILE_MAX_BYTES,
    video: {
      ...video,
      maxDurationSeconds: LONGEST_ROUND_SECONDS,
      maxEdge: Math.min(ROUND_EDGE, maxEdge),
      maxShortEdge: Math.min(ROUND_EDGE, maxShortEdge),
    },
  };
}

const renamed = (name: string, ending: string) => name.replace(/\.[^.]*$/, '') + ending;
