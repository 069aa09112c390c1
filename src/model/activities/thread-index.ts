import type { AnyMessage, MessageRef } from '../messages/message-records';
import { collectSteps, groupBy, readSteps, type Step, stepAuthor, stepKey } from './chat-steps';
import { type DeletionReply, refKey, type ToolEntry } from './packet-text';

/** `targets` leads from the key of each step to the key of the first one, which is the key of its thread. */
export type ThreadIndex<Thread> = { threads: Map<string, Thread>; targets: Map<string, string> };

/** The first packet of such an activity names its participants, and every later one the message of the first. */
type SharedPacket = { v: 1; root?: MessageRef | null };
type FirstOf<Packet> = Extract<Packet, { participants: string[] }>;
type LaterOf<Packet> = Extract<Packet, { root: MessageRef | null }>;

export type SharedActivity<Packet> = {
  read(message: AnyMessage): Packet | null;
  deletionReply(message: AnyMessage): DeletionReply | undefined;
  /** What a message says that the chat holds twice: none of its copies is a step, yet each one spoils the thread that it names. */
  readCopy(message: AnyMessage): Packet | null;
  /** Only copies by participants do. */
  ignoresStrangers?: true;
};

/**
 * Finds the threads of an activity in a chat, whatever the order of `entries`, and has each one played from its first step
 * and the later ones of its participants. A thread is damaged when one of its steps was deleted or stands there twice.
 */
export function indexThreads<Packet extends SharedPacket, Thread>(
  entries: readonly ToolEntry[],
  { read, deletionReply, readCopy, ignoresStrangers }: SharedActivity<Packet>,
  play: (first: Step<FirstOf<Packet>>, later: Step<LaterOf<Packet>>[], isDamaged: boolean) => Thread,
): ThreadIndex<Thread> {
  const index: ThreadIndex<Thread> = { threads: new Map(), targets: new Map() };
  const { steps, repeated, deleters } = collectSteps(entries, read, deletionReply);
  const byRoot = groupBy(steps, rootKeyOf);
  const copies = groupBy(readSteps(repeated, readCopy), rootKeyOf);
  for (const first of (byRoot.get('') ?? []) as Step<FirstOf<Packet>>[]) {
    const { participants } = first.packet;
    const isByParticipant = (step: Step<unknown>) => participants.includes(stepAuthor(step));
    if (!isByParticipant(first)) continue;
    const key = stepKey(first);
    const later = (byRoot.get(key) ?? []).filter(isByParticipant) as Step<LaterOf<Packet>>[];
    const isDamaged =
      participants.some(participant => deleters.get(key)?.has(participant)) ||
      copies.get(key)?.some(copy => !ignoresStrangers || isByParticipant(copy)) === true;
    index.threads.set(key, play(first, later, isDamaged));
    index.targets.set(key, key);
    for (const step of later) index.targets.set(stepKey(step), key);
  }
  return index;
}

/** Empty for a first step. */
function rootKeyOf({ packet }: Step<SharedPacket>): string {
  return packet.root ? refKey(packet.root) : '';
}
