import { PREVIEW_MAX_CHARS } from '@/core/formats/progressive-preview';
import { nativeMediaPreview } from '@/core/storage/cache/media-previews';
import { files } from '@/platform/files';
import { newCacheFile } from '@/platform/new-cache-file';
import { smallJpeg } from './delivery-preview';

const LONGEST_MS = 8000;
/** Smaller ones are tried before a coarser one. */
const EDGES = [240, 160, 96];
const QUALITY = 0.4;
/** Larger photos come here as previews. */
const MOST_PIXELS = 16_000_000;

/** A tiny JPEG of a photo or video, as a data URL. Nothing when that can't be had; it never fails. */
export async function createStoryPreview(
  content: Uint8Array,
  mime: string,
  signal?: AbortSignal,
): Promise<string | undefined> {
  if (signal?.aborted) return undefined;
  const source = newCacheFile(mime.startsWith('video/') ? '.mp4' : '.jpg');
  try {
    await files.write(source, content);
    return await createStoryPreviewFromUri(source, mime, signal);
  } catch {
    return undefined;
  } finally {
    await files.remove(source).catch(() => {});
  }
}

/** The same of a file on this device. */
export async function createStoryPreviewFromUri(
  uri: string,
  mime: string,
  signal?: AbortSignal,
): Promise<string | undefined> {
  if (signal?.aborted || !isLocal(uri)) return undefined;
  const isVideo = mime.startsWith('video/');
  const still = newCacheFile(isVideo ? '.jpg' : '.png');
  try {
    const drawn = await nativeMediaPreview(uri, isVideo, still, LONGEST_MS, signal);
    return drawn && (await createPosterThumbnail(still, signal));
  } catch {
    return undefined;
  } finally {
    await files.remove(still).catch(() => {});
  }
}

/** The same of a picture on this device. It fails when the picture can't be drawn. */
export async function createPosterThumbnail(uri: string, signal?: AbortSignal): Promise<string | undefined> {
  if (!isLocal(uri)) return undefined;
  for (const edge of EDGES) {
    if (signal?.aborted) return undefined;
    const poster = await smallJpeg(uri, { mostPixels: MOST_PIXELS, fit: edge, quality: QUALITY });
    if (poster.length <= PREVIEW_MAX_CHARS && !signal?.aborted) return poster;
  }
  return undefined;
}

const isLocal = (uri: string) => uri.startsWith('file://');
