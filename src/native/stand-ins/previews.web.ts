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
    const { url, release } = await files.open(source);
    try {
      return await render(url, isVideo, target, control.signal);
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
  const type = target.toLowerCase().endsWith('.png') ? 'image/png' : 'image/jpeg';
  const content = await canvas.convertToBlob({ type, quality: 0.85 });
  const bytes = new Uint8Array(await content.arrayBuffer());
  throwIfAborted(signal, CANCELED);
  await files.write(target, bytes);
  return { width: canvas.width, height: canvas.height };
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
