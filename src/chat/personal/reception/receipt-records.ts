import { isExactRecord, isHex, type UnknownRecord } from '@/basics/record-checks';
import type { ChatMessage } from '@/model/messages/message-records';

/** What a receipt says of own messages. */
export type ParsedReceipt = {
  ids: string[];
  read: boolean;
  /** Those of `ids` of whose media the peer has seen the preview only. */
  previewIds?: string[];
};

export const MOST_IN_RECEIPT = 100;

/** `packetId` is that of the packet which carries the receipt. */
export function parseReceipt(data: UnknownRecord, packetId: string): ParsedReceipt {
  if (data.previewReadIds !== undefined) return parsePreviewRead(data, packetId);
  const { messageId, messageIds = [messageId], status, previewIds } = data;
  const read = status === 'read';
  if (
    !isIdList(messageIds) ||
    messageIds[0] !== messageId ||
    !(read || status === undefined || status === 'delivered') ||
    !(previewIds === undefined || (read && isPartOf(previewIds, messageIds)))
  ) {
    throw new Error('Неверное подтверждение сообщения.');
  }
  return { ids: [...messageIds], read, ...(previewIds !== undefined && { previewIds: [...previewIds] }) };
}

function parsePreviewRead(data: UnknownRecord, packetId: string): ParsedReceipt {
  const { messageId, status, previewReadIds } = data;
  if (
    !isExactRecord(data, ['messageId', 'status', 'previewReadIds']) ||
    !isHex(packetId, 32) ||
    messageId !== packetId ||
    status !== 'read' ||
    !isIdList(previewReadIds) ||
    previewReadIds.includes(packetId)
  ) {
    throw new Error('Неверное подтверждение просмотра вложения.');
  }
  return { ids: [...previewReadIds], read: true, previewIds: [...previewReadIds] };
}

function isIdList(value: unknown): value is string[] {
  return (
    Array.isArray(value) &&
    value.length >= 1 &&
    value.length <= MOST_IN_RECEIPT &&
    value.every(id => isHex(id, 32)) &&
    new Set(value).size === value.length
  );
}

function isPartOf(value: unknown, ids: readonly string[]): value is string[] {
  return Array.isArray(value) && value.length <= ids.length && value.every(id => ids.includes(id));
}

/** Moves own messages on as a receipt tells. Gives back `messages` itself when it is no news. */
export function applyReceipt(
  messages: readonly ChatMessage[],
  ids: readonly string[],
  read: boolean,
  now = Date.now(),
  previewIds: readonly string[] = [],
): readonly ChatMessage[] {
  const [named, previews] = [new Set(ids), new Set(previewIds)];
  const after = messages.map(message => {
    if (message.from !== 'me' || !named.has(message.id)) return message;
    return withReceipt(message, read ? now : undefined, previews.has(message.id));
  });
  return after.every((message, place) => message === messages[place]) ? messages : after;
}

/** `readAt` is set for a read. It never moves, and a delivered message stays delivered. */
function withReceipt(message: ChatMessage, readAt: number | undefined, isPreview: boolean): ChatMessage {
  const isNewRead = readAt !== undefined && message.readAt === undefined;
  if (isPreview) return isNewRead && message.attachment ? { ...message, readAt } : message;
  if (message.status === 'delivered' && !isNewRead) return message;
  return { ...message, status: 'delivered', ...(isNewRead && { readAt }) };
}
