import { isHex, isIdentifier } from '@/basics/record-checks';
import type { AnyMessage, MessageRef } from '../../messages/message-records';
import { carriesPacket } from '../packet-text';
import { parseTogetherSharedCard, type SharedTool } from './card-text';

/** A shared card that this chat once held: it must not be delivered again. */
export type DeletedTogetherCard = {
  roomId: string;
  cardId: string;
  creator: string;
  root: MessageRef;
  tool: SharedTool;
};

const deletedMarker =
  /^\[rivu\.together\.shared\.deleted\.v1:([0-9a-f]{32}):([0-9a-f]{32}):([0-9a-f]{32}):(point|surprise)\]$/;

/** What the message of a shared card leaves in its tombstone. A tombstone keeps the marker that it has. */
export function togetherCardDeletionReply(
  message: AnyMessage,
): { id: string; author: string; text: string } | undefined {
  if (deletedTogetherCard(message)) {
    const { id, author, text } = message.replyTo!;
    return { id, author, text };
  }
  const card = isHex(message.id, 32) && carriesPacket(message) ? parseTogetherSharedCard(message.text) : null;
  if (!card) return undefined;
  const { roomId, cardId, creator, root, tool } = card;
  return {
    id: message.id,
    author: creator,
    text: `[rivu.together.shared.deleted.v1:${roomId}:${cardId}:${root.id}:${tool}]`,
  };
}

export function deletedTogetherCard(message: AnyMessage): DeletedTogetherCard | undefined {
  const reply = message.replyTo;
  if (!message.deleted || !isHex(message.id, 32) || reply?.id !== message.id || !isIdentifier(reply.author, 64)) {
    return undefined;
  }
  const [, roomId, cardId, rootId, tool] = deletedMarker.exec(reply.text) ?? [];
  if (!roomId || !cardId || !rootId) return undefined;
  return {
    roomId,
    cardId,
    creator: reply.author,
    root: { author: reply.author, id: rootId },
    tool: tool as SharedTool,
  };
}
