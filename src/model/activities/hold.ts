import { isExactRecord, isIntegerWithin, isOneOf } from '@/basics/record-checks';
import { packetReader } from './chat-steps';
import { holdWords } from './hold.words';
import { createPacketText, isCleanText, isMessageId } from './packet-text';

/** How often one object may be passed on. */
export const HOLD_MAX_TURNS = 32;
export const HOLD_NOTE_LIMIT = 140;
const SHAPES = ['paper', 'crumpled', 'sun'] as const;

export type HoldShape = (typeof SHAPES)[number];

/** A paper object on one of its ways between two people. */
export type HoldPacket = {
  v: 1;
  /** The same on the whole journey. */
  object: string;
  /** How often it was passed on before. */
  turn: number;
  /** The message that brought it before. */
  parent: string | null;
  shape: HoldShape;
  note: string;
};

/** The message text of a packet, and back. */
export const { encode: encodeHold, parse: parseHold } = createPacketText<HoldPacket>({
  tag: 'HOLD',
  normalize(value) {
    if (!isExactRecord(value, ['v', 'object', 'turn', 'parent', 'shape', 'note'])) return null;
    const { v, object, turn, parent, shape, note } = value;
    const isSound =
      v === 1 &&
      isMessageId(object) &&
      isIntegerWithin(turn, 0, HOLD_MAX_TURNS - 1) &&
      (turn === 0 ? parent === null : isMessageId(parent)) &&
      isOneOf(shape, SHAPES) &&
      isCleanText(note, 0, HOLD_NOTE_LIMIT);
    return isSound ? { v, object, turn, parent: parent as string | null, shape, note } : null;
  },
  head: ({ shape, note }) => holdWords.head + holdWords[shape] + (note && `\n${note}`),
  invalid: 'Invalid Hold object',
});
export const holdMessage = packetReader(parseHold);
