/*
 * Turns the message of a shared card into a reply for its tombstone, and reads the card back from
 * there. togetherCardDeletionReply parses the live text through readCard and writes a short
 * marker, which deletedTogetherCard later matches. The marker holds no creator: that travels as
 * the author of the reply. The reply counts only on a deleted message with the same id.
 */
import { isExactRecord, isHex, isIdentifier, isTextWithin } from '@/basics/record-checks';
import type { ChatMessage, GroupMessage, MessageRef } from './message-records';

/** A shared card that this chat once held: it must not be delivered again. */
export type DeletedTogetherCard = {
  roomId: string;
  cardId: string;
  creator: string;
  root: MessageRef;
  tool: 'point' | 'surprise';
};

const CARD_MARKER = '\n[rivu.together.shared.v1:';
/**
 * These titles are part of the text that readCard compares, so changing one makes cards already
 * written unreadable.
 */
const cardTitles = { point: 'Покажи где', surprise: 'Сговорились' };
const deletedMarker =
  /^\[rivu\.together\.shared\.deleted\.v1:([0-9a-f]{32}):([0-9a-f]{32}):([0-9a-f]{32}):(point|surprise)\]$/;

/** What the message of a shared card leaves in its tombstone. A tombstone keeps the marker that it has. */
export function togetherCardDeletionReply(
  message: ChatMessage | GroupMessage,
): { id: string; author: string; text: string } | undefined {
  // Has to come first, because the check of `deleted` below would give up on a tombstone. A match
  // also proves that `replyTo` is there.
  if (deletedTogetherCard(message)) {
    const { id, author, text } = message.replyTo!;
    return { id, author, text };
  }
  if (
    message.deleted ||
    !isHex(message.id, 32) ||
    message.forwarded ||
    message.voice ||
    message.attachment ||
    message.location ||
    message.sharedContact ||
    message.statusStory ||
    message.profileCover ||
    message.frame
  ) {
    return undefined;
  }
  const card = readCard(message.text);
  if (!card) return undefined;
  const { roomId, cardId, creator, root, tool } = card;
  return {
    id: message.id,
    author: creator,
    text: `[rivu.together.shared.deleted.v1:${roomId}:${cardId}:${root.id}:${tool}]`,
  };
}

export function deletedTogetherCard(message: ChatMessage | GroupMessage): DeletedTogetherCard | undefined {
  const reply = message.replyTo;
  if (!message.deleted || !isHex(message.id, 32) || reply?.id !== message.id || !isIdentifier(reply.author, 64)) {
    return undefined;
  }
  // Without a match every part is undefined. With one, the pattern admits only the two tools,
  // which bears out the cast below.
  const [, roomId, cardId, rootId, tool] = deletedMarker.exec(reply.text) ?? [];
  if (!roomId || !cardId || !rootId) return undefined;
  return {
    roomId,
    cardId,
    creator: reply.author,
    root: { author: reply.author, id: rootId },
    tool: tool as DeletedTogetherCard['tool'],
  };
}

/** Reads only a text that says exactly what it would be written as. */
function readCard(text: string): DeletedTogetherCard | undefined {
  if (text.length > 1000 || !text.endsWith(']')) return undefined;
  const at = text.lastIndexOf(CARD_MARKER);
  if (at < 0) return undefined;
  let card: unknown;
  try {
    // The slice drops the marker in front and the closing bracket behind, leaving the JSON alone.
    card = JSON.parse(text.slice(at + CARD_MARKER.length, -1));
  } catch {
    return undefined;
  }
  if (
    !isExactRecord(card, ['v', 'roomId', 'cardId', 'tool', 'creator', 'root', 'title']) ||
    card.v !== 1 ||
    !isHex(card.roomId, 32) ||
    !isHex(card.cardId, 32) ||
    (card.tool !== 'point' && card.tool !== 'surprise') ||
    !isIdentifier(card.creator, 64) ||
    !isExactRecord(card.root, ['author', 'id']) ||
    card.root.author !== card.creator ||
    !isHex(card.root.id, 32) ||
    !isTextWithin(card.title, 1, 120) ||
    card.title.trim() !== card.title ||
    /[\u0000-\u001f\u007f]/.test(card.title)
  ) {
    return undefined;
  }
  const { roomId, cardId, tool, creator, title } = card;
  const root = { author: creator, id: card.root.id };
  const written = JSON.stringify({ v: 1, roomId, cardId, tool, creator, root, title });
  // Writing the card again catches what the checks above let through, such as other spacing,
  // another order of members, or a visible title that differs from the one in the JSON.
  if (text !== `${cardTitles[tool]} · ${title}${CARD_MARKER}${written}]`) return undefined;
  return { roomId, cardId, creator, root, tool };
}
