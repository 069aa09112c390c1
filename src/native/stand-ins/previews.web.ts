import { throwIfAborted } from '@/basics/abort';
import { fittedSize } from '@/basics/fitted-size';
import { files } from '@/platform/files';
import { pictures } from '@/platform/pictures';
import type { PreviewModule } from '../media-module';
import { openVideo } from '../open-video';
import { LONGEST_PREVIEW_SIDE, MOST_PREVIEWED_PIXELS } from './preview-limits';

const CANCELED = 'The preview was canceled';

const running = new Map<string, AbortController>();

export const previewStandIn: PreviewModule = {
  async preparePreview(source, isVideo, target) {
    const control = new AbortController();
    running.set(target, control);
    try {
      const size = isVideo ? await drawStill(source, target, control.signal) : await drawPhoto(source, target);
      if (control.signal.aborted) await files.remove(target);
      throwIfAborted(control.signal, CANCELED);
      return size;
    } finally {
      if (running.get(target) === control) running.delete(target);
    }
  },
  async cancelPreview(target) {
    running.get(target)?.abort();
  },
};

async function drawPhoto(source: string, target: string) {
  // A PNG of a detailed photo is larger than callers have room for. WebP is small and keeps what is transparent.
  const format = target.toLowerCase().endsWith('.png') ? 'image/webp' : 'image/jpeg';
  const { width, height } = await pictures.redraw(source, target, {
    mostPixels: MOST_PREVIEWED_PIXELS,
    fit: LONGEST_PREVIEW_SIDE,
    format,
    quality: 0.85,
  });
  return { width, height };
}

async function drawStill(source: string, target: string, signal: AbortSignal) {
  const { url, release } = await openVideo(source);
  const video = document.createElement('video');
  try {
    throwIfAborted(signal, CANCELED);
    await showStill(video, url, signal);
    const size = fittedSize({ width: video.videoWidth, height: video.videoHeight }, LONGEST_PREVIEW_SIDE);
    const canvas = new OffscreenCanvas(size.width, size.height);
    canvas.getContext('2d')!.drawImage(video, 0, 0, size.width, size.height);
    const content = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.85 });
    throwIfAborted(signal, CANCELED);
    await files.write(target, new Uint8Array(await content.arrayBuffer()));
    return size;
  } finally {
    // Else its decoder is held for as long as the browser likes, and a phone has few.
    video.removeAttribute('src');
    video.load();
    release();
  }
}

/** Stops the video at a frame near its beginning: the very first one is often black. */
async function showStill(video: HTMLVideoElement, url: string, signal: AbortSignal): Promise<void> {
  video.muted = true;
  video.preload = 'auto';
  const reached = (event: 'loadeddata' | 'seeked') =>
    new Promise<void>((resolve, reject) => {
      video.addEventListener(event, () => resolve(), { once: true });
      video.addEventListener('error', () => reject(new Error('The video can not be read')), { once: true });
      signal.addEventListener('abort', () => reject(new Error(CANCELED)), { once: true });
    });
  const loaded = reached('loadeddata');
  video.src = url;
  await loaded;
  const frame = reached('seeked');
  video.currentTime = Math.min(0.5, (video.duration || 0) / 2);
  await frame;
  if (!video.videoWidth) throw new Error('The video has no picture');
}
