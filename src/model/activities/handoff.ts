import { isExactRecord, isOneOf } from '@/basics/record-checks';
import type { AnyMessage, MessageRef } from '../messages/message-records';
import { collectSteps, findById, groupBy, packetReader, readSteps, type Step, stepAuthor } from './chat-steps';
import { handoffWords } from './handoff.words';
import {
  carriesPacket,
  createPacketText,
  type DeletionReply,
  entryKey,
  entryRef,
  followChain,
  isCleanText,
  isMessageId,
  isMessageRef,
  isPersonKey,
  packetDeletionReply,
  refKey,
  sameRef,
  type ToolEntry,
} from './packet-text';

export const HANDOFF_MAX_ITEMS = 6;
const TITLE_LIMIT = 100;
const NOTE_LIMIT = 500;

export type HandoffItemKind = 'text' | 'file' | 'voice';
/** An earlier message of the bag's author. */
export type HandoffItem = { id: string; kind: HandoffItemKind; label: string };
export type HandoffAction = 'accept' | 'question' | 'return';

export type HandoffBag = { v: 1; kind: 'bag'; title: string; note: string; items: HandoffItem[] };
export type HandoffResponse = {
  v: 1;
  kind: 'response';
  root: MessageRef;
  /** The message id of the same responder's answer before this one. */
  previous: string | null;
  action: HandoffAction;
  note: string;
};
export type HandoffPacket = HandoffBag | HandoffResponse;

const ITEM_KINDS: readonly HandoffItemKind[] = ['text', 'file', 'voice'];
const ACTIONS: readonly HandoffAction[] = ['accept', 'question', 'return'];

const { encode, parse } = createPacketText<HandoffPacket>({
  tag: 'HANDOFF',
  // As it came: a packet is written again with its members in the order of its writer.
  normalize: value => (isBag(value) || isResponse(value) ? value : null),
  head: packetHead,
  invalid: 'Invalid handoff',
  tooLong: 'Handoff too large',
});
export const encodeHandoff = encode;
export const parseHandoff = parse;
export const handoffMessage = packetReader(parse);

function isBag(value: unknown): value is HandoffBag {
  return (
    isExactRecord(value, ['v', 'kind', 'title', 'note', 'items']) &&
    value.v === 1 &&
    value.kind === 'bag' &&
    isText(value.title, 1, TITLE_LIMIT) &&
    isText(value.note, 0, NOTE_LIMIT) &&
    Array.isArray(value.items) &&
    value.items.length >= 1 &&
    value.items.length <= HANDOFF_MAX_ITEMS &&
    value.items.every(isItem) &&
    new Set(value.items.map(item => item.id)).size === value.items.length
  );
}

function isItem(value: unknown): value is HandoffItem {
  return (
    isExactRecord(value, ['id', 'kind', 'label']) &&
    isMessageId(value.id) &&
    isOneOf(value.kind, ITEM_KINDS) &&
    isText(value.label, 1, TITLE_LIMIT)
  );
}

function isResponse(value: unknown): value is HandoffResponse {
  return (
    isExactRecord(value, ['v', 'kind', 'root', 'previous', 'action', 'note']) &&
    value.v === 1 &&
    value.kind === 'response' &&
    isMessageRef(value.root) &&
    (value.previous === null || isMessageId(value.previous)) &&
    isOneOf(value.action, ACTIONS) &&
    isText(value.note, value.action === 'question' ? 1 : 0, NOTE_LIMIT)
  );
}

function isText(value: unknown, shortest: number, longest: number): value is string {
  return isCleanText(value, shortest, longest, 'tab-lf-cr');
}

function packetHead(packet: HandoffPacket): string {
  const line = packet.kind === 'bag' ? packet.title : `↳ ${packet.action}`;
  return `${handoffWords.head}\n${line}${packet.note && `\n${packet.note}`}`;
}

export function handoffPacket({ message, author }: ToolEntry): HandoffPacket | null {
  return isPersonKey(author) && isMessageId(message.id) ? handoffMessage(message) : null;
}

export function handoffDeletionReply(message: AnyMessage): DeletionReply | undefined {
  return packetDeletionReply(message, handoffWords.deleted, () => {
    const packet = handoffMessage(message);
    return packet?.kind === 'response' ? { root: packet.root, quoted: packet.root } : null;
  });
}

export const handoffKey = refKey;

export type HandoffThread = {
  root: ToolEntry;
  packet: HandoffBag;
  /** As the bag lists them; nothing for a message that is gone or is of another kind. */
  items: (ToolEntry | undefined)[];
  /** By responder, the answer that counts. */
  responses: Map<string, Step<HandoffResponse>>;
  /** The responders whose answers can't be trusted. */
  conflicts: Set<string>;
  /** An answer was deleted: now nobody's can be trusted. */
  incomplete: boolean;
};

/** The bags of a chat by their keys, whatever the order of `entries`. */
export function buildHandoffs(entries: readonly ToolEntry[]): Map<string, HandoffThread> {
  const threads = new Map<string, HandoffThread>();
  const { steps, repeated, deleters } = collectSteps(entries, handoffMessage, handoffDeletionReply);
  const bags = steps.filter((step): step is Step<HandoffBag> => step.packet.kind === 'bag');
  if (!bags.length) return threads;

  // A repeated answer is never taken, so whoever sent it ends up in `conflicts`.
  const spoiled = new Set(repeated);
  const responses = groupBy([...steps, ...readSteps(repeated, handoffMessage)].filter(isResponseStep), ({ packet }) =>
    refKey(packet.root),
  );
  const findItem = createItemFinder(entries, bags);
  for (const { entry: root, packet } of bags) {
    const key = entryKey(root);
    const thread: HandoffThread = {
      root,
      packet,
      items: packet.items.map(item => findItem(root, item)),
      responses: new Map(),
      conflicts: new Set(),
      incomplete: deleters.has(key),
    };
    threads.set(key, thread);
    const related = (responses.get(key) ?? []).filter(step => stepAuthor(step) !== root.author);
    for (const [responder, own] of groupBy(related, stepAuthor)) {
      const { taken } = followChain(own, linkToPrevious, ({ entry }) => !spoiled.has(entry));
      if (thread.incomplete || taken.length < own.length) thread.conflicts.add(responder);
      else thread.responses.set(responder, taken.at(-1)!);
    }
  }
  return threads;
}

/** Only answers that quote their bag. */
function isResponseStep(step: Step<HandoffPacket>): step is Step<HandoffResponse> {
  return step.packet.kind === 'response' && sameRef(step.entry.message.replyTo, step.packet.root);
}

function linkToPrevious({ entry, packet }: Step<HandoffResponse>): { key: string; previous: string | null } {
  return { key: entry.message.id, previous: packet.previous };
}

/** Looks through the chat once for everything that the bags list. */
function createItemFinder(entries: readonly ToolEntry[], bags: readonly Step<HandoffBag>[]) {
  const wanted = new Set(bags.flatMap(({ packet }) => packet.items.map(item => item.id)));
  const found = groupBy(findById(entries, wanted), entryKey);
  return (bag: ToolEntry, { id, kind }: HandoffItem): ToolEntry | undefined => {
    const [item, ...copies] = found.get(refKey({ author: bag.author, id })) ?? [];
    return item && !copies.length && item !== bag && isOfKind(item.message, kind) ? item : undefined;
  };
}

function isOfKind(message: AnyMessage, kind: HandoffItemKind): boolean {
  if (message.deleted) return false;
  if (kind === 'file') return Boolean(message.attachment);
  return kind === 'voice' ? Boolean(message.voice) : carriesPacket({ ...message, forwarded: false });
}

/** The responder's next answer as a text, and what to send it with. */
export function handoffResponse(
  thread: HandoffThread,
  responder: string,
  action: HandoffAction,
  note: string,
): { text: string; options: { replyTo: DeletionReply } } {
  const { root, packet, items, responses, conflicts, incomplete } = thread;
  if (
    !isPersonKey(responder) ||
    responder === root.author ||
    incomplete ||
    conflicts.has(responder) ||
    items.includes(undefined) ||
    !ACTIONS.includes(action)
  ) {
    throw new Error('Handoff unavailable');
  }
  const bag = entryRef(root);
  const previous = responses.get(responder)?.entry.message.id ?? null;
  const text = encode({ v: 1, kind: 'response', root: bag, previous, action, note: note.trim() });
  return { text, options: { replyTo: { ...bag, text: handoffWords.quote + packet.title } } };
}
