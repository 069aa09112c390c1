export type Box = { x: number; y: number; width: number; height: number };
/** A line as it was laid out. `isTail`: it holds nothing but the room that was kept for the time. */
export type TextLine = Box & { isTail: boolean };

export type TextLayout = {
  lines: readonly TextLine[];
  text: Pick<Box, 'width' | 'height'>;
  /** The room for the time, at the end of the text. */
  room: Box;
};

const ROUNDING = 1;
const RIGHT_TO_LEFT = /[\u0590-\u08ff\u200e\u200f\u202a-\u202e\u2066-\u2069\ufb1d-\ufdff\ufe70-\ufeff]/;

/** In such a text nobody knows where the last line ends: the time stands below it. */
export function needsSeparateMessageTail(text: string): boolean {
  return RIGHT_TO_LEFT.test(text);
}

/**
 * How much lower a text may be when its last line holds only the time, which needs less than a line. 0 for every layout
 * that isn't plainly that one.
 */
export function messageTailTrim(layout: TextLayout | undefined, metaHeight: number, gap: number): number {
  const last = layout?.lines.at(-1);
  if (!layout || !last?.isTail || layout.lines.length < 2 || !(metaHeight > gap)) return 0;
  const { lines, text, room } = layout;
  const bottom = last.y + last.height;
  const previousBottom = Math.max(...lines.slice(0, -1).map(line => line.y + line.height));
  const isInPlace =
    Math.abs(bottom - text.height) <= ROUNDING &&
    Math.abs(room.x) <= ROUNDING &&
    room.x + room.width <= text.width + ROUNDING &&
    room.y >= last.y - ROUNDING &&
    room.y + room.height <= bottom + ROUNDING &&
    lines.every(line => line.height > 0 && line.x + line.width <= text.width + ROUNDING) &&
    previousBottom <= last.y + ROUNDING;
  if (!isInPlace) return 0;
  return Math.max(0, Math.min(last.height, text.height - previousBottom) - metaHeight + gap);
}
