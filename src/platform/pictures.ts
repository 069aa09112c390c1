import { ImageManipulator, type ImageRef, SaveFormat } from 'expo-image-manipulator';
import { fittedSize, type Size } from '@/basics/fitted-size';
import { type PictureHeader, readPictureHeader } from '@/basics/picture-header';
import { files } from './files';

export type PictureOrder = {
  /** A picture with more points is refused from its header, before anything of it is decoded. */
  mostPixels: number;
  /** The part to take, in points of the upright picture; all of it by default. */
  cut?: { x: number; y: number } & Size;
  /** An exact size, or the edge into which the picture is scaled down. */
  fit?: Size | number;
  format?: 'image/jpeg' | 'image/png' | 'image/webp';
  /** From 0 to 1, for a JPEG or WebP. */
  quality?: number;
  /** Places to paint black, in fractions of the result's sides. */
  covers?: readonly ({ x: number; y: number } & Size)[];
};

/**
 * Draws pictures anew: upright, cut, scaled, and without the place, the camera and all else that stood in the file beside
 * the picture. Fails with "PICTURE_TOO_LARGE", or with "PICTURE_UNREADABLE" for what is no picture or can't be decoded.
 */
export type Pictures = {
  /** From the header alone. */
  inspect(uri: string): Promise<PictureHeader | null>;
  /**
   * Writes the copy to `target`. `source` is the size of the whole upright picture. In a JPEG, what could be seen through is
   * white. A phone makes it black, and says so by `isBlackened`.
   */
  redraw(uri: string, target: string, order: PictureOrder): Promise<Size & { source: Size; isBlackened?: boolean }>;
};

const FORMATS = { 'image/jpeg': SaveFormat.JPEG, 'image/png': SaveFormat.PNG, 'image/webp': SaveFormat.WEBP };

const SEE_THROUGH: readonly string[] = ['image/png', 'image/webp', 'image/gif'];

const inspect = (uri: string) => readPictureHeader((start, length) => files.read(uri, start, length));

export const pictures: Pictures = {
  inspect,
  async redraw(uri, target, { mostPixels, cut, fit, format = 'image/jpeg', quality, covers }) {
    if (covers?.length) throw new Error('Covering places of a photo needs the native module');
    const header = await inspect(uri);
    if (!header) throw new Error('PICTURE_UNREADABLE');
    if (header.width * header.height > mostPixels) throw new Error('PICTURE_TOO_LARGE');
    const context = ImageManipulator.manipulate(uri);
    // Each holds all its points in memory until it's released.
    const held: { release(): void }[] = [context];
    try {
      const whole = await context.renderAsync().catch(() => {
        throw new Error('PICTURE_UNREADABLE');
      });
      held.push(whole);
      const source = { width: whole.width, height: whole.height };
      const part = cut ?? source;
      const size =
        typeof fit === 'number' ? fittedSize(part, fit) : (fit ?? { width: part.width, height: part.height });
      if (cut) context.crop({ originX: cut.x, originY: cut.y, width: cut.width, height: cut.height });
      const drawn = await context.resize(size).renderAsync();
      held.push(drawn);
      const { uri: saved } = await drawn.saveAsync({ format: FORMATS[format], compress: quality });
      await files.move(saved, target);
      if (format === 'image/jpeg' && !(await isWholeJpeg(target))) throw new Error('No space left on device');
      const isBlackened = format === 'image/jpeg' && SEE_THROUGH.includes(header.mime) && (await isSeenThrough(drawn));
      return { width: drawn.width, height: drawn.height, source, isBlackened };
    } finally {
      for (const picture of held) picture.release();
    }
  },
};

/** On a full disk the library writes a part of the picture, and says nothing. */
async function isWholeJpeg(uri: string): Promise<boolean> {
  const file = await files.info(uri);
  const [mark, end] = await files.read(uri, Math.max(0, (file?.size ?? 0) - 2));
  return mark === 0xff && end === 0xd9;
}

/** Most pictures that could be seen through can't. The writer of WebP looks at all points, and marks those that can. */
async function isSeenThrough(drawn: ImageRef): Promise<boolean> {
  const { uri } = await drawn.saveAsync({ format: SaveFormat.WEBP, compress: 0 });
  const start = await files.read(uri, 0, 21);
  await files.remove(uri);
  return String.fromCharCode(...start.subarray(12, 16)) === 'VP8X' && (start[20]! & 0x10) !== 0;
}
