const START = 0xd8;
const END = 0xd9;
const SCAN = 0xda;
const COMMENT = 0xfe;
const EXIF = 'Exif\0\0';

const startsWith = (bytes: Uint8Array, text: string) =>
  text.split('').every((letter, at) => bytes[at] === letter.charCodeAt(0));

/** How a photo must be turned to stand upright, from 1 (not at all) to 8; from 5 on its sides change places. */
export function orientationIn(notes: Uint8Array): number {
  if (!startsWith(notes, EXIF) || notes.length < 20) return 1;
  const view = new DataView(notes.buffer, notes.byteOffset + EXIF.length, notes.length - EXIF.length);
  const isLittle = view.getUint8(0) === 0x49;
  const list = view.getUint32(4, isLittle);
  if (list + 2 > view.byteLength) return 1;
  const count = view.getUint16(list, isLittle);
  for (let at = list + 2; at < list + 2 + count * 12 && at + 12 <= view.byteLength; at += 12) {
    if (view.getUint16(at, isLittle) !== 0x0112) continue;
    const orientation = view.getUint16(at + 8, isLittle);
    return orientation >= 1 && orientation <= 8 ? orientation : 1;
  }
  return 1;
}

/**
 * The same JPEG, point for point, without what stands beside the picture: the place, the camera, the time, previews, and
 * films that phones hang behind the end. Its colours and how it must be turned stay. Null when it can't be read.
 */
export function withoutNotes(photo: Uint8Array): Uint8Array<ArrayBuffer> | null {
  const kept: Uint8Array[] = [photo.subarray(0, 2)];
  if (photo[0] !== 0xff || photo[1] !== START) return null;
  for (let at = 2; at + 4 <= photo.length || photo[at + 1] === END; ) {
    const marker = photo[at + 1]!;
    if (photo[at] !== 0xff) return null;
    if (marker === 0xff) {
      // Any number of these may stand before a segment.
      at++;
      continue;
    }
    if (marker === END) return joined([...kept, photo.subarray(at, at + 2)]);
    let end = at + 2 + ((photo[at + 2]! << 8) | photo[at + 3]!);
    const content = photo.subarray(at + 4, end);
    if (marker === SCAN) end = endOfScan(photo, end);
    const isNote = marker === COMMENT || (marker >= 0xe0 && marker <= 0xef);
    // 0: the size of a point, and a small copy of what the photo once was when it's longer. 14: how colours are stored.
    const isNeeded =
      (marker === 0xe0 && content.length === 14) ||
      marker === 0xee ||
      (marker === 0xe2 && startsWith(content, 'ICC_PROFILE'));
    if (!isNote || isNeeded) kept.push(photo.subarray(at, end));
    else if (marker === 0xe1 && orientationIn(content) > 1) kept.push(onlyOrientation(orientationIn(content)));
    at = end;
  }
  return null;
}

/** Inside a scan, 0xff stands before 0 or the mark of a new start. */
function endOfScan(photo: Uint8Array, from: number): number {
  for (let at = photo.indexOf(0xff, from); at >= 0; at = photo.indexOf(0xff, at + 1)) {
    const next = photo[at + 1]!;
    if (next !== 0 && next !== 0xff && (next < 0xd0 || next > 0xd7)) return at;
  }
  return photo.length;
}

function onlyOrientation(orientation: number): Uint8Array {
  const letters = `\xff\xe1\0\x22${EXIF}MM\0*\0\0\0\b\0\x01\x01\x12\0\x03\0\0\0\x01\0${String.fromCharCode(orientation)}\0\0\0\0\0\0`;
  return Uint8Array.from(letters, letter => letter.charCodeAt(0));
}

function joined(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole;
}
