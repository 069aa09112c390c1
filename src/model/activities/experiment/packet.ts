/*
 * Defines the two packets of an experiment, a start and the actions that refer to it, and turns
 * them into message text and back. `createPacketText` gets the normalizer, which checks and copies
 * a packet, and the head, which is the part that people read. Whether an action makes sense for
 * its tool isn't decided here but in `applyAction`.
 */
import { isExactRecord, isIntegerWithin, isOneOf, isRecord } from '@/basics/record-checks';
import type { AnyMessage, MessageRef } from '../../messages/message-records';
import { messageKey, packetReader } from '../chat-steps';
import {
  createPacketText,
  type DeletionReply,
  entryRef,
  isCleanText,
  isDistinctTexts,
  isMessageRef,
  isParticipantList,
  packetDeletionReply,
} from '../packet-text';
import { experimentWords } from './packet.words';

export const EXPERIMENT_TITLE_LIMIT = 120;
export const EXPERIMENT_NOTE_LIMIT = 280;
/** One item of a start, and an added task. */
export const EXPERIMENT_ITEM_LIMIT = 100;
/**
 * For the text of an action. An added task must also keep to the limit of an item, so a text of
 * 150 can be a note but not a task.
 */
export const EXPERIMENT_TEXT_LIMIT = 240;
export const EXPERIMENT_MAX_ITEMS = 8;
export const EXPERIMENT_MAX_PARTICIPANTS = 12;
/** What one participant may do in one experiment. */
export const EXPERIMENT_MAX_ACTIONS = 64;
/** The items of the start and the added tasks together. */
export const EXPERIMENT_MAX_SURPRISE_ITEMS = 32;

/**
 * A tool added to the words becomes valid in packets at once, but `applyAction` refuses all its
 * actions until it has cases for them.
 */
export type ExperimentTool = keyof typeof experimentWords.tools;

/**
 * Any other name makes the packet malformed. The names of all tools stand together; which of them
 * a tool knows is up to `applyAction`.
 */
const ACTIONS = [
  'add',
  'note',
  'claim',
  'done',
  'release',
  'volunteer',
  'withdraw',
  'resolve',
  'contribute',
  'check',
  'uncheck',
  'step',
  'question',
] as const;
export type ExperimentActionName = (typeof ACTIONS)[number];

export type ExperimentStart = {
  v: 1;
  kind: 'start';
  tool: ExperimentTool;
  title: string;
  note: string;
  items: string[];
  participants: string[];
};
export type ExperimentAction = {
  v: 1;
  kind: 'action';
  root: MessageRef;
  /** The same participant's action before this one. */
  previous: MessageRef | null;
  action: ExperimentActionName;
  /** An item of the start; for `step` how many are done. */
  index: number | null;
  text: string;
  /** The step that added the task. */
  item?: MessageRef;
};
export type ExperimentPacket = ExperimentStart | ExperimentAction;

export function isExperimentTool(value: unknown): value is ExperimentTool {
  // `Object.hasOwn` keeps out inherited names such as `toString`, which `in` would accept.
  return typeof value === 'string' && Object.hasOwn(experimentWords.tools, value);
}

/**
 * The normalizer and the head are function declarations further down. As constants they couldn't
 * be used yet at this point.
 */
const { encode, parse } = createPacketText<ExperimentPacket>({
  tag: 'EXPERIMENT',
  normalize: normalizeExperiment,
  head: packetHead,
  invalid: 'Invalid Together experiment',
  tooLong: 'Together experiment too long',
});
export const encodeExperiment = encode;
export const parseExperiment = parse;
export const experimentMessage = packetReader(parse);

/** A fresh packet with its members in the order in which they are written, or null for a malformed one. */
export function normalizeExperiment(value: unknown): ExperimentPacket | null {
  if (!isRecord(value) || value.v !== 1) return null;
  if (value.kind === 'start') return normalizeStart(value);
  return value.kind === 'action' ? normalizeAction(value) : null;
}

function normalizeStart(value: unknown): ExperimentStart | null {
  if (!isExactRecord(value, ['v', 'kind', 'tool', 'title', 'note', 'items', 'participants'])) return null;
  const { tool, title, note, items, participants } = value;
  // The arrays are copied, so later changes to the given value don't reach the packet.
  // Participants must come sorted, as `createExperiment` writes them.
  return isExperimentTool(tool) &&
    isCleanText(title, 1, EXPERIMENT_TITLE_LIMIT) &&
    isCleanText(note, 0, EXPERIMENT_NOTE_LIMIT) &&
    isDistinctTexts(items, 1, EXPERIMENT_MAX_ITEMS, EXPERIMENT_ITEM_LIMIT) &&
    isParticipantList(participants, EXPERIMENT_MAX_PARTICIPANTS)
    ? { v: 1, kind: 'start', tool, title, note, items: [...items], participants: [...participants] }
    : null;
}

function normalizeAction(value: unknown): ExperimentAction | null {
  if (!isExactRecord(value, ['v', 'kind', 'root', 'previous', 'action', 'index', 'text'], ['item'])) return null;
  const { root, previous, action, index, text, item } = value;
  // The index may equal the greatest number of items, because `step` gives a count: with 8 items,
  // 8 means that all are done. For other actions the rules ask for less than the number of items.
  if (
    !isMessageRef(root) ||
    !(previous === null || isMessageRef(previous)) ||
    !isOneOf(action, ACTIONS) ||
    !(index === null || isIntegerWithin(index, 0, EXPERIMENT_MAX_ITEMS)) ||
    !isCleanText(text, 0, EXPERIMENT_TEXT_LIMIT)
  ) {
    return null;
  }
  const packet: ExperimentAction = {
    v: 1,
    kind: 'action',
    root: { ...root },
    previous: previous && { ...previous },
    action,
    index,
    text,
  };
  // An absent `item` stays absent, while one that is present must be a reference: `item: null`
  // makes the packet malformed.
  if (!Object.hasOwn(value, 'item')) return packet;
  return isMessageRef(item) ? { ...packet, item: { ...item } } : null;
}

function packetHead(packet: ExperimentPacket): string {
  if (packet.kind === 'start') {
    const items = packet.items.map((item, index) => `${index + 1}. ${item}`);
    const lines = [
      `🌱 ${experimentWords.tools[packet.tool]}`,
      packet.title,
      ...(packet.note ? [packet.note] : []),
      ...items,
    ];
    return lines.join('\n');
  }
  const { action, index, text } = packet;
  // A `question` with index 1 and a text gives "question · 2" and the text on the next line. An
  // empty text adds no line.
  return `${experimentWords.action}\n${action}${index === null ? '' : ` · ${index + 1}`}${text && `\n${text}`}`;
}

export function experimentDeletionReply(message: AnyMessage): DeletionReply | undefined {
  // Only an action yields a reference, to the start that it belongs to; a start gives null.
  return packetDeletionReply(message, experimentWords.deleted, () => {
    const packet = experimentMessage(message);
    return packet?.kind === 'action' ? { root: packet.root, quoted: packet.root } : null;
  });
}

export const experimentKey = messageKey;
export const experimentRef = entryRef;
