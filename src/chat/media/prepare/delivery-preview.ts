import { followWithin } from '@/basics/abort';
import { encodeMediaBase64 } from '@/core/crypto/codecs';
import type { AttachmentKind } from '@/core/formats/attachment-limits';
import { type AttachmentDelivery, parseProgressiveAttachment } from '@/core/formats/progressive-preview';
import { nativeMediaPreview } from '@/core/storage/cache/media-previews';
import { files } from '@/platform/files';
import { newCacheFile } from '@/platform/new-cache-file';
import { type PictureOrder, pictures } from '@/platform/pictures';

/** Nobody waits longer for a preview: without one the file leaves all the same. */
const LONGEST_MS = 1200;
const EDGE = 160;
const QUALITY = 0.3;

/** The tiny picture that the other side shows until a photo or video has arrived. It never fails. */
export async function attachmentPreview(
  uri: string,
  kind: AttachmentKind,
  signal: AbortSignal,
): Promise<AttachmentDelivery> {
  if (kind === 'file' || signal.aborted) return { v: 1 };
  const { controller, close } = followWithin(LONGEST_MS, signal);
  const isOver = new Promise<undefined>(resolve => {
    controller.signal.addEventListener('abort', () => resolve(undefined), { once: true });
  });
  try {
    const preview = draw(uri, kind === 'video', controller.signal).catch(() => undefined);
    return (await Promise.race([preview, isOver])) ?? { v: 1 };
  } finally {
    close();
    controller.abort();
  }
}

/** The same from the first bytes of a video. */
export async function videoBeginningPreview(bytes: Uint8Array, signal: AbortSignal): Promise<AttachmentDelivery> {
  const file = newCacheFile('.mp4');
  try {
    await files.write(file, bytes);
    return await attachmentPreview(file, 'video', signal);
  } catch {
    return { v: 1 };
  } finally {
    await files.remove(file).catch(() => {});
  }
}

async function draw(uri: string, isVideo: boolean, signal: AbortSignal): Promise<AttachmentDelivery | undefined> {
  const preview = await smallStill(uri, isVideo, { fit: EDGE, quality: QUALITY }, LONGEST_MS, signal);
  return preview === undefined ? undefined : parseProgressiveAttachment({ v: 1, preview });
}

/** A photo or a moment of a film, small and as a data URL. Nothing when there is none in time. */
export async function smallStill(
  uri: string,
  isVideo: boolean,
  order: Pick<PictureOrder, 'fit' | 'quality'>,
  longestMs: number,
  signal: AbortSignal,
): Promise<string | undefined> {
  const target = newCacheFile(isVideo ? '.jpg' : '.png');
  try {
    const still = await nativeMediaPreview(uri, isVideo, target, longestMs, signal);
    if (!still || signal.aborted) return undefined;
    return await smallJpeg(still.url, { mostPixels: Number.POSITIVE_INFINITY, ...order });
  } finally {
    await files.remove(target).catch(() => {});
  }
}

/** A picture drawn anew, as a data URL. */
export async function smallJpeg(uri: string, order: Omit<PictureOrder, 'format'>): Promise<string> {
  const small = newCacheFile('.jpg');
  try {
    await pictures.redraw(uri, small, order);
    return `data:image/jpeg;base64,${encodeMediaBase64(await files.read(small))}`;
  } finally {
    await files.remove(small).catch(() => {});
  }
}
