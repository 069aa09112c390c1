import { throwIfAborted } from '@/basics/abort';
import { files } from '@/platform/files';
import type { PreviewModule } from '../media-module';

const LONGEST_SIDE = 960;
const CANCELED = 'The preview was canceled';

const running = new Map<string, AbortController>();

export const previewStandIn: PreviewModule = {
  async preparePreview(source, isVideo, target) {
    const control = new AbortController();
    running.set(target, control);
    let release = () => {};
    try {
      const opened = await files.open(source);
      release = opened.release;
      throwIfAborted(control.signal, CANCELED);
      return await render(opened.url, isVideo, target, control.signal);
    } finally {
      release();
      if (running.get(target) === control) running.delete(target);
    }
  },
  async cancelPreview(target) {
    running.get(target)?.abort();
  },
};

async function render(url: string, isVideo: boolean, target: string, signal: AbortSignal) {
  const picture = isVideo ? await stillOf(url, signal) : await loadedPicture(url);
  throwIfAborted(signal, CANCELED);
  const [width, height] =
    picture instanceof HTMLVideoElement
      ? [picture.videoWidth, picture.videoHeight]
      : [picture.naturalWidth, picture.naturalHeight];
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height));
  const canvas = new OffscreenCanvas(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)));
  canvas.getContext('2d')!.drawImage(picture, 0, 0, canvas.width, canvas.height);
  const content = await encode(canvas, target.toLowerCase().endsWith('.png'));
  const bytes = new Uint8Array(await content.arrayBuffer());
  throwIfAborted(signal, CANCELED);
  await files.write(target, bytes);
  return { width: canvas.width, height: canvas.height };
}

/** A PNG of a detailed photo is larger than callers have room for. WebP is small and keeps what is transparent. */
async function encode(canvas: OffscreenCanvas, mayBeTransparent: boolean): Promise<Blob> {
  const content = await canvas.convertToBlob({ type: mayBeTransparent ? 'image/webp' : 'image/jpeg', quality: 0.85 });
  // What a browser can't write becomes a PNG all the same.
  return content.type === 'image/png' ? canvas.convertToBlob({ type: 'image/jpeg', quality: 0.85 }) : content;
}

async function loadedPicture(url: string): Promise<HTMLImageElement> {
  const picture = new Image();
  picture.src = url;
  await picture.decode();
  return picture;
}

/** A video stopped at a frame near its beginning: the very first one is often black. */
async function stillOf(url: string, signal: AbortSignal): Promise<HTMLVideoElement> {
  const video = document.createElement('video');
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
  return video;
}
