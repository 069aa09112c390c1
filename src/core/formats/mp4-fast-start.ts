type Box = { type: string; start: number; end: number; body: number };

/** Where the tables of a track lie. */
const PATHS = ['/trak', '/trak/mdia', '/trak/mdia/minf', '/trak/mdia/minf/stbl'];
/** Boxes that hold places in the file, too, or say that the film goes on elsewhere. */
const UNMOVABLE = ['mvex', 'moof', 'cmov', 'saio', 'iloc', 'uuid'];
const HARMLESS = ['ftyp', 'free', 'skip', 'wide'];
const ENOUGH_BYTES = 262_144;

/**
 * Puts the tables of a film that was just encoded before the film itself, in place, so that it can be played before all of
 * it has arrived. A file that isn't made as expected stays as it is.
 */
export function fastStartEncodedMp4(file: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const parts = findParts(viewOf(file));
  if (!parts) return file;
  const { moov, mdat } = parts;
  const length = moov.end - moov.start;
  const tables = file.slice(moov.start);
  const view = viewOf(tables);
  // "To the end of the file" is no longer true.
  if (view.getUint32(0) === 0) view.setUint32(0, length);
  if (!moveChunks(view, { body: moov.body - moov.start, end: length }, '', mdat, length)) return file;
  file.copyWithin(mdat.start + length, mdat.start, moov.start);
  file.set(tables, mdat.start);
  return file;
}

/**
 * Whether a film can begin to play with these first bytes of its file, which has `total` of them: the tables are there, and
 * enough of the film.
 */
export function playableMp4Prefix(prefix: Uint8Array, total: number): boolean {
  const file = viewOf(prefix);
  let hasTables = false;
  for (let at = 0; at < prefix.length; ) {
    const box = readBox(file, at, total);
    if (!box || (at === 0 && box.type !== 'ftyp')) return false;
    const { type, body, end } = box;
    if (type === 'mdat') return hasTables && end > body && prefix.length - body >= Math.min(ENOUGH_BYTES, end - body);
    if (type === 'moov') hasTables = true;
    at = end;
  }
  return false;
}

/** Only for one film with its tables behind it. */
function findParts(file: DataView): { moov: Box; mdat: Box } | undefined {
  let mdat: Box | undefined;
  for (let at = 0; at < file.byteLength; ) {
    const box = readBox(file, at, file.byteLength);
    if (!box || (at === 0 && box.type !== 'ftyp')) return undefined;
    if (box.type === 'moov') return mdat && box.end === file.byteLength ? { moov: box, mdat } : undefined;
    if (box.type === 'mdat' && !mdat) mdat = box;
    else if (!HARMLESS.includes(box.type)) return undefined;
    at = box.end;
  }
  return undefined;
}

/**
 * Adds `by` to each place in the film that the tables name. Gives how many there are, or nothing when one of them can't be
 * moved.
 */
function moveChunks(
  tables: DataView,
  { body, end }: Pick<Box, 'body' | 'end'>,
  path: string,
  film: Box,
  by: number,
): number | undefined {
  let moved = 0;
  for (let at = body; at < end; ) {
    const box = readBox(tables, at, end);
    if (!box || UNMOVABLE.includes(box.type)) return undefined;
    at = box.end;
    const inside = `${path}/${box.type}`;
    const isTable = box.type === 'stco' || box.type === 'co64';
    if (!isTable && !PATHS.includes(inside)) continue;
    if (isTable && path !== PATHS.at(-1)) return undefined;
    const count = isTable ? moveTable(tables, box, film, by) : moveChunks(tables, box, inside, film, by);
    if (count === undefined) return undefined;
    moved += count;
  }
  return moved;
}

/** The places of one track: a count, and then each place in four bytes or eight. */
function moveTable(tables: DataView, { type, body, end }: Box, film: Box, by: number): number | undefined {
  const size = type === 'stco' ? 4 : 8;
  if (end - body < 8 || tables.getUint32(body) !== 0) return undefined;
  const count = tables.getUint32(body + 4);
  if (end - body - 8 !== count * size) return undefined;
  for (let at = body + 8; at < end; at += size) {
    const place = size === 4 ? tables.getUint32(at) : readLong(tables, at);
    if (place < film.body || place >= film.end) return undefined;
    if (size === 8) {
      tables.setUint32(at, Math.floor((place + by) / WORD));
      tables.setUint32(at + 4, (place + by) % WORD);
    } else if (place + by < WORD) tables.setUint32(at, place + by);
    else return undefined;
  }
  return count;
}

/** Nothing for a box that doesn't lie within `bound`, or whose head isn't there yet. */
function readBox(file: DataView, start: number, bound: number): Box | undefined {
  const known = Math.min(bound, file.byteLength);
  if (start + 8 > known) return undefined;
  const told = file.getUint32(start);
  const body = start + (told === 1 ? 16 : 8);
  if (body > known) return undefined;
  const size = told === 0 ? bound - start : told === 1 ? readLong(file, start + 8) : told;
  const end = start + size;
  if (end < body || end > bound) return undefined;
  const type = String.fromCharCode(...[4, 5, 6, 7].map(at => file.getUint8(start + at)));
  return { type, start, end, body };
}

const WORD = 2 ** 32;
const readLong = (view: DataView, at: number) => view.getUint32(at) * WORD + view.getUint32(at + 4);
const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
