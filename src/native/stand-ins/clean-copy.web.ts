import { neededContent } from '@/platform/file-content';
import { type PictureOrder, pictures } from '@/platform/pictures';
import type { CleanCopyModule } from '../clean-copy';
import { recognizeLines } from './text-recognition';

const LONGEST_SIDE = 2048;
const ORDER = { mostPixels: 64_000_000, quality: 0.92 };

/** Only reading takes long. A picture being drawn is finished, so that its file comes before the caller deletes it. */
const reading = new Set<{ image: string; control: AbortController }>();

/** Writes a JPEG, which tells nothing of the photo's place, time or device. */
async function draw(source: string, target: string, order: Partial<PictureOrder>) {
  const { width, height } = await pictures.redraw(source, target, { ...ORDER, ...order });
  return { width, height };
}

export const cleanCopyStandIn: CleanCopyModule | null = {
  prepareImage: (source, target) =>
    draw(source, target, { fit: LONGEST_SIDE }).catch((error: Error) => {
      throw error.message === 'PICTURE_TOO_LARGE' ? new Error('CLEAN_COPY_TOO_LARGE') : error;
    }),

  async recognizeText(image) {
    const work = { image, control: new AbortController() };
    reading.add(work);
    try {
      const size = await pictures.inspect(image);
      if (!size) throw new Error('PICTURE_UNREADABLE');
      const lines = await recognizeLines(await neededContent(image), work.control.signal);
      const blocks = lines.map(({ text, confidence, box }) => ({
        text,
        confidence,
        rect: {
          x: box.x0 / size.width,
          y: box.y0 / size.height,
          width: (box.x1 - box.x0) / size.width,
          height: (box.y1 - box.y0) / size.height,
        },
      }));
      return { blocks, languages: ['ru', 'en'], limitedLanguages: true };
    } finally {
      reading.delete(work);
    }
  },

  renderImage(image, target, masks) {
    const covers = [];
    for (let at = 0; at + 3 < masks.length; at += 4) {
      const [x, y, width, height] = masks.slice(at, at + 4) as [number, number, number, number];
      covers.push({ x, y, width, height });
    }
    return draw(image, target, { covers });
  },

  async cancel(image) {
    for (const work of reading) if (work.image === image) work.control.abort();
  },
};
