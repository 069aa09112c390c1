import { fittedSize, type Size } from '@/basics/fitted-size';
import { type PictureHeader, readPictureHeader } from '@/basics/picture-header';
import type { PictureOrder } from './pictures';

export type DrawnPicture = Size & { content: Blob; source: Size };

/** Runs in a browser, best inside a worker: decoding and writing a photo takes as long as many frames of the screen. */
export async function drawPicture(source: Blob, order: PictureOrder): Promise<DrawnPicture> {
  const { mostPixels, cut, fit, format = 'image/jpeg', quality, covers = [] } = order;
  const header = await readPictureHeader(
    async (start, length) => new Uint8Array(await source.slice(start, start + length).arrayBuffer()),
  );
  if (!header) throw new Error('PICTURE_UNREADABLE');
  if (header.width * header.height > mostPixels) throw new Error('PICTURE_TOO_LARGE');
  const { picture, whole, scale } = await decode(source, header, neededScale(header, order)).catch(() => {
    throw new Error('PICTURE_UNREADABLE');
  });
  try {
    const part = cut ?? { x: 0, y: 0, ...whole };
    const size = typeof fit === 'number' ? fittedSize(part, fit) : (fit ?? { width: part.width, height: part.height });
    const canvas = new OffscreenCanvas(size.width, size.height);
    const pen = canvas.getContext('2d', { alpha: format !== 'image/jpeg' })!;
    pen.imageSmoothingQuality = 'high';
    if (format === 'image/jpeg') {
      pen.fillStyle = 'white';
      pen.fillRect(0, 0, size.width, size.height);
    }
    const [x, y, width, height] = [part.x, part.y, part.width, part.height].map(length => length * scale);
    pen.drawImage(picture, x!, y!, width!, height!, 0, 0, size.width, size.height);
    pen.fillStyle = 'black';
    for (const { x, y, width, height } of covers) {
      // Whole points, or what lies under the rim shines through.
      const [left, top] = [Math.floor(x * size.width), Math.floor(y * size.height)];
      const [right, bottom] = [Math.ceil((x + width) * size.width), Math.ceil((y + height) * size.height)];
      pen.fillRect(left, top, right - left, bottom - top);
    }
    return { ...size, content: await write(canvas, format, quality), source: whole };
  } finally {
    picture.close();
  }
}

async function write(canvas: OffscreenCanvas, type: string, quality?: number): Promise<Blob> {
  const content = await canvas.convertToBlob({ type, quality });
  // What a browser can't write becomes a PNG, which is too large for a photo.
  return content.type === type ? content : canvas.convertToBlob({ type: 'image/jpeg', quality });
}

/** The share of the picture's points in a row that the result can show. */
function neededScale(header: PictureHeader, { cut, fit }: PictureOrder): number {
  const part = cut ?? header;
  if (typeof fit === 'number') return Math.min(1, fit / Math.max(part.width, part.height));
  return fit ? Math.min(1, Math.max(fit.width / part.width, fit.height / part.height)) : 1;
}

type Decoded = {
  /** Upright, as the camera noted; a drawn copy has no such notes. */
  picture: ImageBitmap | VideoFrame;
  whole: Size;
  /** How many points of `picture` stand for one of the whole. */
  scale: number;
};

async function decode(source: Blob, header: PictureHeader, needed: number): Promise<Decoded> {
  const { mime, width, height, isTurned } = header;
  // A JPEG can be unfolded at each eighth of its size, which takes half the time.
  const eighths = Math.ceil(needed * 8);
  if (mime === 'image/jpeg' && eighths < 8 && typeof ImageDecoder !== 'undefined') {
    const decoder = new ImageDecoder({
      data: await source.arrayBuffer(),
      type: mime,
      desiredWidth: Math.ceil(((isTurned ? height : width) * eighths) / 8),
      desiredHeight: Math.ceil(((isTurned ? width : height) * eighths) / 8),
    });
    try {
      const { image } = await decoder.decode();
      // Firefox takes the sides for those of the upright photo, and squashes one that is turned.
      if (image.displayWidth < image.displayHeight === width < height) {
        return { picture: image, whole: { width, height }, scale: image.displayWidth / width };
      }
      image.close();
    } finally {
      decoder.close();
    }
  }
  const picture = await createImageBitmap(source);
  return { picture, whole: { width: picture.width, height: picture.height }, scale: 1 };
}
