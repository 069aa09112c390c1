import { compareTexts } from '@/basics/text-order';
import type { AnyMessage, MessageRef } from '../messages/message-records';
import {
  carriesPacket,
  type DeletionReply,
  entryKey,
  entryRef,
  isMessageRef,
  refKey,
  separateRepeated,
  type ToolEntry,
} from './packet-text';

/** A message of an activity and what it says. */
export type Step<Packet> = { entry: ToolEntry; packet: Packet };

export type ChatSteps<Packet> = {
  /** In the order of the list. */
  steps: Step<Packet>[];
  /** Own ones that the chat won't send any more: nobody else knows of them, so they don't count. */
  refused: Step<Packet>[];
  /** All copies of the entries that the list holds more than once. None of them is a step. */
  repeated: ToolEntry[];
  /** By the key of an activity's first step: who deleted a later one. */
  deleters: ReadonlyMap<string, ReadonlySet<string>>;
};

/**
 * Reads the packet of a message's text, or of its caption, once: a chat asks again for all of its steps whenever a message
 * comes. So nobody may change a packet that came from here.
 */
export function rememberPackets<Packet>(
  parse: (text: string) => Packet | null,
): (message: AnyMessage, text?: string) => Packet | null {
  const known = new WeakMap<AnyMessage, { text: string; packet: Packet }>();
  return (message, text = message.text) => {
    const held = known.get(message);
    if (held?.text === text) return held.packet;
    const packet = parse(text);
    if (packet) known.set(message, { text, packet });
    return packet;
  };
}

/** Gives the function that reads the packet of one kind of activity from a message; null for every other message. */
export function packetReader<Packet>(parse: (text: string) => Packet | null): (message: AnyMessage) => Packet | null {
  const read = rememberPackets(parse);
  return message => (carriesPacket(message) ? read(message) : null);
}

/** Finds all steps of one kind of activity in a chat. Ordinary messages, nearly all there are, cost next to nothing. */
export function collectSteps<Packet>(
  entries: readonly ToolEntry[],
  read: (message: AnyMessage) => Packet | null,
  deletionReply: (message: AnyMessage) => DeletionReply | undefined,
): ChatSteps<Packet> {
  const candidates = findCandidates(entries);
  const { single, repeated } = separateRepeated(candidates);

  const steps: Step<Packet>[] = [];
  const refused: Step<Packet>[] = [];
  for (const step of readSteps(single, read)) {
    const { message } = step.entry;
    if (!isMessageRef(entryRef(step.entry)) || !Number.isFinite(message.time)) continue;
    (isRefused(message) ? refused : steps).push(step);
  }
  const deleters = new Map<string, Set<string>>();
  for (const { message, author } of candidates) {
    // Of one that never left the others have missed nothing.
    const reply = message.deleted && message.status !== 'pending' && deletionReply(message);
    if (!reply) continue;
    const root = refKey(reply);
    const known = deleters.get(root);
    if (known) known.add(author);
    else deleters.set(root, new Set([author]));
  }
  return { steps, refused, repeated, deleters };
}

/** Somebody came after it was written, or it can't be sent for good: its author has to write it again. */
export function isRefused(message: AnyMessage): boolean {
  const isBlocked = 'retryBlocked' in message && message.retryBlocked === true;
  return message.status === 'pending' && (isBlocked || message.secureFailure !== undefined);
}

/** All entries that may hold a step, and those with the same id: any other message under the key of a step spoils it. */
function findCandidates(entries: readonly ToolEntry[]): ToolEntry[] {
  const ids = new Set<string>();
  for (const { message } of entries) if (message && mayHoldStep(message)) ids.add(message.id);
  return findById(entries, ids);
}

/** Looking up each id of a long chat takes long, so nearly all are told apart by the slots that they fall into. */
export function findById(entries: readonly ToolEntry[], ids: ReadonlySet<string>): ToolEntry[] {
  if (!ids.size) return [];
  const taken = new Uint8Array(SLOTS);
  for (const id of ids) taken[slotOf(id)] = 1;
  return entries.filter(({ message }) => message && taken[slotOf(message.id)] && ids.has(message.id));
}

const SLOTS = 2 ** 15;

/** By the last three hex digits, which differ in their lower five bits. */
function slotOf(id: string): number {
  return ((id.charCodeAt(29) & 31) << 10) | ((id.charCodeAt(30) & 31) << 5) | (id.charCodeAt(31) & 31);
}

export function readSteps<Packet>(
  entries: readonly ToolEntry[],
  read: (message: AnyMessage) => Packet | null,
): Step<Packet>[] {
  const steps: Step<Packet>[] = [];
  for (const entry of entries) {
    const packet = read(entry.message);
    if (packet) steps.push({ entry, packet });
  }
  return steps;
}

const BRACE = 0x7d;

/** Every packet ends with a brace, and every deleted step quotes. Reads no more of a plain message than it must. */
export function mayHoldStep(message: AnyMessage): boolean {
  const { text } = message;
  if (text.charCodeAt(text.length - 1) === BRACE) return true;
  if (text === '' && message.deleted) return message.replyTo !== undefined;
  return message.attachment?.caption?.endsWith('}') === true;
}

export function groupBy<Item>(items: readonly Item[], keyOf: (item: Item) => string): Map<string, Item[]> {
  const groups = new Map<string, Item[]>();
  for (const item of items) {
    const key = keyOf(item);
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return groups;
}

/** The key of a message, whether the message itself is given or a reference to it. */
export function messageKey(named: ToolEntry | MessageRef): string {
  return 'message' in named ? entryKey(named) : refKey(named);
}

export function stepAuthor({ entry }: Step<unknown>): string {
  return entry.author;
}

export function stepKey({ entry }: Step<unknown>): string {
  return entryKey(entry);
}

/** Oldest first; of the same moment the one with the smaller key. */
export function compareSteps(one: Step<unknown>, other: Step<unknown>): number {
  return one.entry.message.time - other.entry.message.time || compareTexts(stepKey(one), stepKey(other));
}

/** How the steps of one participant follow each other, for `followChain`. */
export function linkToPrevious(step: Step<{ previous: MessageRef | null }>): { key: string; previous: string | null } {
  const { previous } = step.packet;
  return { key: stepKey(step), previous: previous && refKey(previous) };
}
