import { find, kindAt, viewOf } from './film-index';

/**
 * Notes how long a recording is. Chrome writes its beginning before it knows: Firefox would find out only as it plays, and
 * nobody could jump ahead there. A recording in one piece begins with its sound, and knows.
 */
export function noteLength(recording: Uint8Array, seconds: number): void {
  const view = viewOf(recording);
  const at = view.getUint32(0);
  if (kindAt(view, at) !== 'moov') return;
  const movie = { kind: 'moov', from: at + 8, to: at + view.getUint32(at) };
  const media = find(view, movie, 'trak', 'mdia', 'mdhd');
  if (!media || !find(view, movie, 'mvex')) return;
  // Version 1 has longer times.
  const [timescale, length] = view.getUint8(media.from) ? [20, 28] : [12, 16];
  view.setUint32(media.from + length, Math.round(seconds * view.getUint32(media.from + timescale)));
}
