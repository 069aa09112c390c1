/** `unsupported`: it moves, or isn't of its type at all. `failed`: a part of it is missing. */
type PictureFault = 'unsupported' | 'failed';

class FaultFound extends Error {
  constructor(readonly fault: PictureFault) {
    super(fault);
  }
}

/** Why a picture isn't one that stands still, and is whole. A type that isn't known here has no fault. */
export function stillPictureFault(bytes: Uint8Array, mime: string): PictureFault | undefined {
  try {
    walks[mime]?.(bytes, new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength));
    return undefined;
  } catch (error) {
    if (error instanceof FaultFound) return error.fault;
    throw error;
  }
}

type Walk = (bytes: Uint8Array, view: DataView) => void;

const walks: { readonly [mime: string]: Walk } = {
  'image/jpeg': bytes => requireStill(bytes[0] === 0xff && bytes[1] === 0xd8),
  'image/png': walkPng,
  'image/webp': walkWebp,
  'image/heic': walkHeif,
  'image/heif': walkHeif,
};

function requireStill(isStill: boolean): void {
  if (!isStill) throw new FaultFound('unsupported');
}

function requireWhole(isWhole: boolean): void {
  if (!isWhole) throw new FaultFound('failed');
}

const textAt = (bytes: Uint8Array, at: number, length = 4) => String.fromCharCode(...bytes.subarray(at, at + length));

/** After the signature: the length of each chunk (4), its type (4), its data and a checksum (4). */
function walkPng(bytes: Uint8Array, view: DataView): void {
  requireStill(bytes.length >= 24 && textAt(bytes, 1, 3) === 'PNG');
  for (let at = 8; at + 12 <= bytes.length; ) {
    const length = view.getUint32(at);
    requireStill(textAt(bytes, at + 4) !== 'acTL');
    requireWhole(length <= bytes.length - at - 12);
    at += 12 + length;
  }
}

const WEBP_ANIMATION_FLAG = 2;

/** After the signature: the type of each chunk (4), its length (4, low byte first) and its data, to an even place. */
function walkWebp(bytes: Uint8Array, view: DataView): void {
  requireStill(textAt(bytes, 0) === 'RIFF' && textAt(bytes, 8) === 'WEBP');
  for (let at = 12; at + 8 <= bytes.length; ) {
    const type = textAt(bytes, at);
    const length = view.getUint32(at + 4, true);
    const isFlagged = type === 'VP8X' && ((bytes[at + 8] ?? 0) & WEBP_ANIMATION_FLAG) !== 0;
    requireStill(type !== 'ANIM' && type !== 'ANMF' && !isFlagged);
    requireWhole(length <= bytes.length - at - 8);
    at += 8 + length + (length % 2);
  }
}

const MOST_BOXES = 4096;
const LONGEST_FILE_TYPE = 4096;
const STILL_BRANDS = ['heic', 'heix', 'mif1'];
/** Sequences, and pictures in other codes. */
const OTHER_BRANDS = ['msf1', 'hevc', 'hevx', 'hevm', 'hevs', 'avif', 'avis', 'avcs', 'jpgs', 'MiAn', 'MiAC'];

/** One file type box first, then one box that describes the picture, and the picture's data. Nothing of a film. */
function walkHeif(bytes: Uint8Array, view: DataView): void {
  const seen = new Set<string>();
  let count = 0;
  for (let at = 0; at < bytes.length; ) {
    count++;
    requireStill(count <= MOST_BOXES);
    const { type, header, size } = readBox(bytes, view, at);
    if (at === 0) {
      requireStill(type === 'ftyp' && size <= LONGEST_FILE_TYPE && isStillFileType(bytes.subarray(header, size)));
    } else requireStill(type !== 'ftyp' && type !== 'moov' && type !== 'moof');
    if (type === 'meta') requireStill(!seen.has('meta') && size >= header + 4);
    if (type === 'mdat') requireStill(size > header);
    seen.add(type);
    at += size;
  }
  requireStill(['ftyp', 'meta', 'mdat'].every(type => seen.has(type)));
}

/** A size of 1 stands for a longer one behind the type, a size of 0 for all that is left. */
function readBox(bytes: Uint8Array, view: DataView, at: number): { type: string; header: number; size: number } {
  const left = bytes.length - at;
  requireStill(left >= 8);
  const short = view.getUint32(at);
  const header = short === 1 ? 16 : 8;
  requireStill(left >= header);
  let size = short || left;
  if (short === 1) size = view.getUint32(at + 8) * 2 ** 32 + view.getUint32(at + 12);
  requireStill(size >= header && size <= left);
  return { type: textAt(bytes, at + 4), header, size };
}

/** The main brand, a version, and the brands that the file is compatible with: 4 bytes each. */
function isStillFileType(content: Uint8Array): boolean {
  if (content.length < 8 || content.length % 4 !== 0) return false;
  const main = textAt(content, 0);
  const compatible = Array.from({ length: content.length / 4 - 2 }, (_, index) => textAt(content, 8 + 4 * index));
  return STILL_BRANDS.includes(main) && ![main, ...compatible].some(brand => OTHER_BRANDS.includes(brand));
}
