import { fittedSize } from '@/basics/fitted-size';
import { readPictureHeader } from '@/basics/picture-header';
import { files } from './files';
import type { Pictures } from './pictures';

/** Draws nothing: the copy is the source itself, and only its size is worked out. */
export const pictures: Pictures = {
  inspect: uri => readPictureHeader((start, length) => files.read(uri, start, length)),
  async redraw(uri, target, { mostPixels, cut, fit }) {
    const header = await pictures.inspect(uri);
    if (!header) throw new Error('PICTURE_UNREADABLE');
    if (header.width * header.height > mostPixels) throw new Error('PICTURE_TOO_LARGE');
    await files.copy(uri, target);
    const source = { width: header.width, height: header.height };
    const part = cut ?? source;
    return { ...(typeof fit === 'number' ? fittedSize(part, fit) : (fit ?? part)), source };
  },
};
