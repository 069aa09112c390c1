import { raceAbort, throwIfAborted } from '@/basics/abort';
import { files } from '@/platform/files';
import type { CleanCopyModule } from '../clean-copy';
import { recognizeLines } from './text-recognition';

const LONGEST_SIDE = 2048;
const MOST_PIXELS = 64_000_000;
const QUALITY = 0.92;
const CANCELED = 'The clean copy was canceled';

/** What runs on each working image. */
const running = new Map<string, Set<AbortController>>();

/** `work` ends as soon as somebody cancels the work on `image`: then nothing of it is written any more. */
async function onImage<Result>(image: string, work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
  const controller = new AbortController();
  const others = running.get(image) ?? new Set();
  running.set(image, others.add(controller));
  try {
    return await raceAbort(work(controller.signal), controller.signal, CANCELED);
  } finally {
    others.delete(controller);
    if (others.size === 0) running.delete(image);
  }
}

async function withPicture<Result>(uri: string, use: (picture: HTMLImageElement) => Promise<Result>): Promise<Result> {
  const { url, release } = await files.open(uri);
  try {
    const picture = new Image();
    await new Promise((resolve, reject) => {
      picture.onload = resolve;
      picture.onerror = () => reject(new Error('The picture can not be read'));
      picture.src = url;
    });
    return await use(picture);
  } finally {
    release();
  }
}

/** Writes a JPEG, which tells nothing of the photo's place, time or device. */
async function write(canvas: OffscreenCanvas, target: string, signal: AbortSignal) {
  const content = await canvas.convertToBlob({ type: 'image/jpeg', quality: QUALITY });
  const bytes = new Uint8Array(await content.arrayBuffer());
  throwIfAborted(signal, CANCELED);
  await files.write(target, bytes);
  return { width: canvas.width, height: canvas.height };
}

export const cleanCopyStandIn: CleanCopyModule | null = {
  prepareImage: (source, target) =>
    onImage(target, signal =>
      withPicture(source, async picture => {
        const { naturalWidth: width, naturalHeight: height } = picture;
        // Its size is known before anything is decoded.
        if (width * height > MOST_PIXELS) throw new Error('CLEAN_COPY_TOO_LARGE');
        const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height));
        const side = (length: number) => Math.max(1, Math.round(length * scale));
        const canvas = new OffscreenCanvas(side(width), side(height));
        const context = canvas.getContext('2d')!;
        // What is transparent would become black.
        context.fillStyle = 'white';
        context.fillRect(0, 0, canvas.width, canvas.height);
        context.imageSmoothingQuality = 'high';
        context.drawImage(picture, 0, 0, canvas.width, canvas.height);
        return write(canvas, target, signal);
      }),
    ),

  recognizeText: image =>
    onImage(image, async signal => {
      const lines = await recognizeLines(new Blob([await files.read(image)]), signal);
      const { width, height } = await withPicture(image, async picture => picture);
      const blocks = lines.map(({ text, confidence, box }) => ({
        text,
        confidence,
        rect: {
          x: box.x0 / width,
          y: box.y0 / height,
          width: (box.x1 - box.x0) / width,
          height: (box.y1 - box.y0) / height,
        },
      }));
      return { blocks, languages: ['ru', 'en'], limitedLanguages: true };
    }),

  renderImage: (image, target, masks) =>
    onImage(image, signal =>
      withPicture(image, async picture => {
        const { naturalWidth: width, naturalHeight: height } = picture;
        const canvas = new OffscreenCanvas(width, height);
        const context = canvas.getContext('2d')!;
        context.drawImage(picture, 0, 0);
        context.fillStyle = 'black';
        for (let at = 0; at + 3 < masks.length; at += 4) {
          const [x, y, across, down] = masks.slice(at, at + 4) as [number, number, number, number];
          // Outwards to whole pixels: a half-covered edge would show through.
          const left = Math.floor(x * width);
          const top = Math.floor(y * height);
          context.fillRect(left, top, Math.ceil((x + across) * width) - left, Math.ceil((y + down) * height) - top);
        }
        return write(canvas, target, signal);
      }),
    ),

  async cancel(image) {
    for (const controller of running.get(image) ?? []) controller.abort();
  },
};
