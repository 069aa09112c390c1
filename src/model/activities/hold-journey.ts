import { compareTexts } from '@/basics/text-order';
import type { ChatMessage } from '../messages/message-records';
import { groupBy } from './chat-steps';
import { encodeHold, HOLD_MAX_TURNS, type HoldPacket, type HoldShape, holdMessage } from './hold';

export type HoldStep = { packet: HoldPacket; message: ChatMessage };

/** The way of one object between two people. */
export type HoldThread = {
  /** The object's. */
  id: string;
  steps: readonly HoldStep[];
  /** There are messages of the object that don't fit in. */
  incomplete: boolean;
};

/** The journeys in a personal chat, the one that went on last first. */
export function holdThreads(messages: readonly ChatMessage[]): HoldThread[] {
  const steps = messages.flatMap((message): HoldStep[] => {
    const packet = holdMessage(message);
    return packet ? [{ packet, message }] : [];
  });
  const timeOf = ({ steps }: HoldThread) => steps.at(-1)?.message.time ?? 0;
  return [...groupBy(steps, ({ packet }) => packet.object)]
    .map(([id, steps]) => threadOf(id, steps))
    .sort((one, other) => timeOf(other) - timeOf(one) || compareTexts(one.id, other.id));
}

/** Both sides take turns. Where two messages claim the same turn, nobody can say how it went on. */
function threadOf(id: string, all: readonly HoldStep[]): HoldThread {
  const steps: HoldStep[] = [];
  for (let turn = 0; turn < HOLD_MAX_TURNS; turn++) {
    const last = steps.at(-1)?.message;
    const follows = ({ packet, message }: HoldStep) =>
      packet.turn === turn && (!last || (packet.parent === last.id && message.from !== last.from));
    const [next, other] = all.filter(follows);
    if (!next || other) break;
    steps.push(next);
  }
  return { id, steps, incomplete: steps.length < all.length };
}

/** Whether the object is in the user's hands, and may go back. */
export function canReturnHold(thread: HoldThread | undefined): thread is HoldThread {
  return (
    !!thread &&
    !thread.incomplete &&
    thread.steps.at(-1)?.message.from === 'peer' &&
    thread.steps.length < HOLD_MAX_TURNS
  );
}

/** The packet that passes the object on. */
export function nextHold(thread: HoldThread | undefined, shape: HoldShape, note: string): HoldPacket {
  if (!canReturnHold(thread)) throw new Error('Hold turn is no longer available');
  const { packet, message } = thread.steps.at(-1)!;
  const next: HoldPacket = { v: 1, object: thread.id, turn: packet.turn + 1, parent: message.id, shape, note };
  // What can't be written is no packet.
  encodeHold(next);
  return next;
}
