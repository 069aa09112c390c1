type Read = (start: number, length: number) => Promise<Uint8Array>;
type Box = { kind: string; from: number; to: number };
type Track = { id: number; timescale: number };

const HEAD_BYTES = 8;
const LONG_HEAD_BYTES = 16;
/** Whoever has made a film may want it to hold the phone up: one with more or longer boxes than browsers write gets no index. */
const MOST_BOXES = 2 ** 16;
const LONGEST_BOX = 2 ** 20;

export const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
export const kindAt = (view: DataView, at: number) =>
  String.fromCharCode(...[4, 5, 6, 7].map(offset => view.getUint8(at + offset)));

const longAt = (view: DataView, at: number) => view.getUint32(at) * 2 ** 32 + view.getUint32(at + 4);

/** The boxes that lie side by side in another one. */
function* boxesIn(view: DataView, from: number, to: number): Generator<Box> {
  for (let at = from; at + HEAD_BYTES <= to; ) {
    const length = view.getUint32(at);
    if (length < HEAD_BYTES || at + length > to) throw new Error('Damaged film');
    yield { kind: kindAt(view, at), from: at + HEAD_BYTES, to: at + length };
    at += length;
  }
}

export function find(view: DataView, box: Box | undefined, ...path: string[]): Box | undefined {
  let found = box;
  for (const kind of path) found = found && firstOf(view, found, kind);
  return found;
}

function firstOf(view: DataView, { from, to }: Box, kind: string): Box | undefined {
  for (const each of boxesIn(view, from, to)) if (each.kind === kind) return each;
  return undefined;
}

/** The pictures of a film that comes in fragments. */
function trackOf(view: DataView, movie: Box): Track | undefined {
  if (!find(view, movie, 'mvex')) return undefined;
  for (const track of boxesIn(view, movie.from, movie.to)) {
    const handler = track.kind === 'trak' ? find(view, track, 'mdia', 'hdlr') : undefined;
    if (!handler || kindAt(view, handler.from + 4) !== 'vide') continue;
    const header = find(view, track, 'tkhd')!.from;
    const media = find(view, track, 'mdia', 'mdhd')!.from;
    // Version 1 has longer times before them.
    const id = view.getUint32(header + (view.getUint8(header) ? 20 : 12));
    return { id, timescale: view.getUint32(media + (view.getUint8(media) ? 20 : 12)) };
  }
  return undefined;
}

/** When a fragment begins, and how long it is, by the clock of its track. Nothing: it has no pictures. */
function timeOf(view: DataView, { id }: Track): { start: number; length: number } | undefined {
  for (const track of boxesIn(view, HEAD_BYTES, view.byteLength)) {
    const header = track.kind === 'traf' ? find(view, track, 'tfhd')!.from : 0;
    if (!header || view.getUint32(header + 4) !== id) continue;
    const time = find(view, track, 'tfdt')!.from;
    const start = view.getUint8(time) ? longAt(view, time + 4) : view.getUint32(time + 4);
    const said = view.getUint32(header) & 0xffffff;
    const usual = said & 0x8 ? view.getUint32(header + 8 + (said & 0x1 ? 8 : 0) + (said & 0x2 ? 4 : 0)) : 0;
    let length = 0;
    for (const { kind, from, to } of boxesIn(view, track.from, track.to)) {
      if (kind !== 'trun') continue;
      const flags = view.getUint32(from) & 0xffffff;
      const count = view.getUint32(from + 4);
      const first = from + 8 + (flags & 0x1 ? 4 : 0) + (flags & 0x4 ? 4 : 0);
      const step = 4 * [0x100, 0x200, 0x400, 0x800].filter(flag => flags & flag).length;
      if (first + count * step > to) throw new Error('Damaged film');
      if (!(flags & 0x100)) length += count * usual;
      else for (let each = 0; each < count; each++) length += view.getUint32(first + each * step);
    }
    return { start, length };
  }
  return undefined;
}

/**
 * The index that a film in fragments lacks, as a browser makes it while it sends, and the place for it. Nothing for all
 * other films.
 */
export async function missingFilmIndex(
  size: number,
  read: Read,
): Promise<{ at: number; index: Uint8Array<ArrayBuffer> } | undefined> {
  let track: Track | undefined;
  let end = size;
  const fragments: { at: number; start: number; length: number }[] = [];
  let first: number | undefined;
  for (let at = 0, boxes = 1; at + HEAD_BYTES <= size; boxes++) {
    const head = viewOf(await read(at, LONG_HEAD_BYTES));
    const kind = kindAt(head, 0);
    const length = head.getUint32(0) === 1 ? longAt(head, 8) : head.getUint32(0);
    if (kind === 'sidx' || length < HEAD_BYTES || boxes > MOST_BOXES) return undefined;
    if ((kind === 'moov' || kind === 'moof') && length > LONGEST_BOX) return undefined;
    if (kind === 'moov') {
      const view = viewOf(await read(at, length));
      track = trackOf(view, { kind, from: HEAD_BYTES, to: length });
      if (!track) return undefined;
    } else if (kind === 'moof' && track) {
      first ??= at;
      const time = timeOf(viewOf(await read(at, length)), track);
      if (time) fragments.push({ at, ...time });
    } else if (kind === 'mfra') end = at;
    at += length;
  }
  if (!track || first === undefined || !fragments.length) return undefined;

  const index = new Uint8Array(32 + 12 * fragments.length);
  const view = viewOf(index);
  view.setUint32(0, index.length);
  index.set(new TextEncoder().encode('sidx'), 4);
  view.setUint32(12, track.id);
  view.setUint32(16, track.timescale);
  view.setUint32(20, fragments[0]!.start);
  view.setUint32(24, fragments[0]!.at - first);
  view.setUint16(30, fragments.length);
  fragments.forEach(({ at, start, length }, number) => {
    const next = fragments[number + 1];
    view.setUint32(32 + 12 * number, (next?.at ?? end) - at);
    view.setUint32(36 + 12 * number, next ? next.start - start : length);
    // It begins with a whole picture.
    view.setUint32(40 + 12 * number, 0x90000000);
  });
  return { at: first, index };
}
