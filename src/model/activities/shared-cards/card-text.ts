import { isExactRecord } from '@/basics/record-checks';
import type { MessageRef } from '../../messages/message-records';
import { carriesPacket, isCleanText, isMessageId, isMessageRef, isPersonKey, type ToolEntry } from '../packet-text';
import { sharedToolWords } from './tool.words';

export type SharedTool = keyof typeof sharedToolWords;

/** Invites one person into the discussion of a card that its creator opened for several. */
export type TogetherSharedCardRecord = {
  v: 1;
  /** The group that discusses the card. */
  roomId: string;
  cardId: string;
  tool: SharedTool;
  creator: string;
  /** The creator's message in the room that started it all. */
  root: MessageRef;
  title: string;
};

const MARKER = '\n[rivu.together.shared.v1:';
const TEXT_LIMIT = 1000;
const TITLE_LIMIT = 120;

export function encodeTogetherSharedCard(card: TogetherSharedCardRecord): string {
  const normal = normalize(card);
  const text = normal && render(normal);
  if (!text || text.length > TEXT_LIMIT) throw new Error('Invalid shared discussion card');
  return text;
}

/** Only a text that is written again exactly the same way is a card. */
export function parseTogetherSharedCard(text: unknown): TogetherSharedCardRecord | null {
  if (typeof text !== 'string' || text.length > TEXT_LIMIT || !text.endsWith(']')) return null;
  const at = text.lastIndexOf(MARKER);
  if (at < 0) return null;
  try {
    const card = normalize(JSON.parse(text.slice(at + MARKER.length, -1)));
    return card && render(card) === text ? card : null;
  } catch {
    return null;
  }
}

/** The card of a message. Nobody can send one in the name of its creator. */
export function readTogetherSharedCard({ message, author }: ToolEntry): TogetherSharedCardRecord | null {
  const card = message && carriesPacket(message) ? parseTogetherSharedCard(message.text) : null;
  return card?.creator === author ? card : null;
}

function normalize(value: unknown): TogetherSharedCardRecord | null {
  if (
    !isExactRecord(value, ['v', 'roomId', 'cardId', 'tool', 'creator', 'root', 'title']) ||
    value.v !== 1 ||
    !isMessageId(value.roomId) ||
    !isMessageId(value.cardId) ||
    !isSharedTool(value.tool) ||
    !isPersonKey(value.creator) ||
    !isMessageRef(value.root) ||
    value.root.author !== value.creator ||
    !isCleanText(value.title, 1, TITLE_LIMIT)
  ) {
    return null;
  }
  const { roomId, cardId, tool, creator, root, title } = value;
  return { v: 1, roomId, cardId, tool, creator, root: { author: root.author, id: root.id }, title };
}

function isSharedTool(value: unknown): value is SharedTool {
  return typeof value === 'string' && Object.hasOwn(sharedToolWords, value);
}

function render(card: TogetherSharedCardRecord): string {
  return `${sharedToolWords[card.tool]} · ${card.title}${MARKER}${JSON.stringify(card)}]`;
}
