import { orientationIn } from './photo-notes';

export type PictureType =
  | 'image/jpeg'
  | 'image/png'
  | 'image/gif'
  | 'image/webp'
  | 'image/heic'
  | 'image/heif'
  | 'image/avif';

/** The sides as people see them. `isTurned`: the photo is stored lying on its side. */
export type PictureHeader = { mime: PictureType; width: number; height: number; isTurned?: boolean };

/** Gives the bytes from `start`, fewer at the end of the file. */
export type ReadBytes = (start: number, length: number) => Promise<Uint8Array>;

const BLOCK = 65_536;
const MOST_SEGMENTS = 4096;
const BRANDS: { readonly [brand: string]: PictureType } = {
  heic: 'image/heic',
  heix: 'image/heic',
  mif1: 'image/heif',
  avif: 'image/avif',
  avis: 'image/avif',
};

/**
 * What a picture's first bytes say about it, whatever its name or sender calls it; null when they hold no picture that
 * we know. Nothing is decoded: a small file can unfold to more points than a phone has memory for.
 */
export async function readPictureHeader(read: ReadBytes): Promise<PictureHeader | null> {
  const search = findHeader();
  let step = search.next();
  while (!step.done) step = search.next(await read(...step.value));
  return step.value;
}

/** `readPictureHeader` of a picture that is in memory. */
export function pictureHeaderOf(picture: Uint8Array): PictureHeader | null {
  const search = findHeader();
  let step = search.next();
  while (!step.done) {
    const [start, length] = step.value;
    step = search.next(picture.subarray(start, start + length));
  }
  return step.value;
}

/** Yields what it wants to read next, and is given the bytes. */
type Search<Result> = Generator<[start: number, length: number], Result | null, Uint8Array>;
type HeaderSearch = Search<PictureHeader>;

function* findHeader(): HeaderSearch {
  const start = yield [0, BLOCK];
  const view = viewOf(start);
  const text = (at: number, length: number) => String.fromCharCode(...start.subarray(at, at + length));
  const found = (mime: PictureType, width: number, height: number) =>
    width > 0 && height > 0 ? { mime, width, height } : null;
  if (start.length < 24) return null;
  if (start[0] === 0xff && start[1] === 0xd8) return yield* jpegHeader(start);
  if (text(0, 8) === '\x89PNG\r\n\x1a\n' && text(12, 4) === 'IHDR') {
    return found('image/png', view.getUint32(16), view.getUint32(20));
  }
  if (/^GIF8[79]a/.test(text(0, 6))) {
    const size = yield* gifSize(start);
    return size && found('image/gif', ...size);
  }
  if (text(0, 4) === 'RIFF' && text(8, 4) === 'WEBP' && start.length >= 30) {
    const size = webpSize(text(12, 4), view);
    return size && found('image/webp', ...size);
  }
  const mime = text(4, 4) === 'ftyp' ? BRANDS[text(8, 4)] : undefined;
  return mime ? found(mime, ...largestItem(start, view)) : null;
}

const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

/** The size stands behind segments of any length: place and camera, previews, colours. */
function* jpegHeader(start: Uint8Array): HeaderSearch {
  let block = start;
  let blockAt = 0;
  let position = 2;
  let orientation = 1;
  for (let count = 0; count < MOST_SEGMENTS; count++) {
    if (position + 9 > blockAt + block.length) {
      block = yield [position, BLOCK];
      blockAt = position;
      if (block.length < 9) return null;
    }
    const at = position - blockAt;
    const view = viewOf(block);
    if (block[at] !== 0xff) return null;
    const marker = block[at + 1]!;
    if (marker === 0xff) {
      position++;
      continue;
    }
    const isFrame = marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc;
    if (isFrame) {
      const height = view.getUint16(at + 5);
      const width = view.getUint16(at + 7);
      if (!width || !height) return null;
      const isTurned = orientation > 4;
      return isTurned
        ? { mime: 'image/jpeg', width: height, height: width, isTurned }
        : { mime: 'image/jpeg', width, height };
    }
    const length = view.getUint16(at + 2);
    // The picture's data begins, and no size came before it.
    if (marker === 0xda || marker === 0xd9 || length < 2) return null;
    if (marker === 0xe1 && orientation === 1) orientation = orientationIn(block.subarray(at + 4, at + 2 + length));
    position += 2 + length;
  }
  return null;
}

/** A browser makes room for the first frame, however small the file calls the picture. It stands behind notes of any length. */
function* gifSize(start: Uint8Array): Search<[number, number]> {
  const colours = start[10]!;
  const said = [6, 8].map(at => viewOf(start).getUint16(at, true)) as [number, number];
  let block = start;
  let blockAt = 0;
  let position = 13 + (colours & 0x80 ? 3 * 2 ** ((colours & 7) + 1) : 0);
  let isInNote = false;
  for (let count = 0; count < MOST_SEGMENTS; count++) {
    if (position + 9 > blockAt + block.length) {
      block = yield [position, BLOCK];
      blockAt = position;
    }
    const at = position - blockAt;
    if (isInNote) {
      const length = block[at] ?? 0;
      position += 1 + length;
      isInNote = length > 0;
    } else if (block[at] === 0x21) {
      position += 2;
      isInNote = true;
    } else {
      if (block[at] !== 0x2c || block.length < at + 9) return said;
      const frame = viewOf(block);
      const [left, top, width, height] = [1, 3, 5, 7].map(place => frame.getUint16(at + place, true));
      return [Math.max(said[0], left! + width!), Math.max(said[1], top! + height!)];
    }
  }
  return null;
}

function webpSize(kind: string, view: DataView): [number, number] | null {
  if (kind === 'VP8X') return [(view.getUint32(24, true) & 0xffffff) + 1, (view.getUint32(26, true) >>> 8) + 1];
  if (kind === 'VP8 ') return [view.getUint16(26, true) & 0x3fff, view.getUint16(28, true) & 0x3fff];
  if (kind !== 'VP8L') return null;
  const bits = view.getUint32(21, true);
  return [(bits & 0x3fff) + 1, ((bits >>> 14) & 0x3fff) + 1];
}

/** A photo may be laid together from tiles, each with a size of its own: the whole is the largest. */
function largestItem(bytes: Uint8Array, view: DataView): [number, number] {
  let largest: [number, number] = [0, 0];
  for (let at = 8; at + 16 <= bytes.length; at++) {
    if (bytes[at] !== 0x69 || view.getUint32(at) !== 0x69737065) continue;
    const width = view.getUint32(at + 8);
    const height = view.getUint32(at + 12);
    if (width * height > largest[0] * largest[1]) largest = [width, height];
  }
  return largest;
}
