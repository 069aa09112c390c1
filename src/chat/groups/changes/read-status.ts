import { isIntegerWithin, isRecord, isTime, type UnknownRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { stillThere } from '@/model/activities/still-there';
import type { Group } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';

/** An own message that has come to all who are still there, or that they have all read; nothing unless that is news. */
export function withoutGone(message: GroupMessage, members: Group['members']): GroupMessage | undefined {
  const { from, deleted, status, readAt, recipients = [], deliveredTo = [], readBy = [] } = message;
  if (from !== 'me' || deleted || status === 'pending' || (status === 'delivered' && readAt)) return undefined;
  const people = stillThere(recipients, members, message);
  const isByAll = (confirmers: readonly string[]) => {
    if (!people.length || confirmers.length < people.length) return false;
    const confirmed = new Set(confirmers);
    return people.every(person => confirmed.has(person));
  };
  const isDelivered = status !== 'delivered' && isByAll(deliveredTo);
  const isRead = !readAt && isByAll(readBy);
  if (!isDelivered && !isRead) return undefined;
  return { ...message, ...(isDelivered && { status: 'delivered' }), ...(isRead && { readAt: sharedTime() }) };
}

/** Whether there is still something to learn of an own message. That a file has arrived its receipts say. */
export function isOpen({ from, deleted, readAt, attachment, status }: GroupMessage): boolean {
  return from === 'me' && !deleted && (!readAt || (!attachment && status !== 'delivered'));
}

/** Since when everybody has read those of the `asked` messages that they have, by wire id. */
export function readByAll(
  reply: unknown,
  { epoch, publicKey }: GroupCore,
  asked: ReadonlySet<string>,
): ReadonlyMap<string, number> {
  const isSound = (item: unknown): item is UnknownRecord & { id: string } =>
    isRecord(item) &&
    item.sender === publicKey &&
    item.author === publicKey &&
    asked.has(item.id as string) &&
    typeof item.readStateKnown === 'boolean' &&
    typeof item.allRead === 'boolean' &&
    isIntegerWithin(item.recipientCount, 0) &&
    isIntegerWithin(item.readCount, 0, item.recipientCount) &&
    (!item.allRead || item.readCount === item.recipientCount);
  if (
    !isRecord(reply) ||
    reply.epoch !== epoch ||
    !isTime(reply.serverTime) ||
    reply.serverTime <= 0 ||
    !Array.isArray(reply.items) ||
    !reply.items.every(isSound) ||
    new Set(reply.items.map(({ id }) => id)).size < reply.items.length
  ) {
    throw new Error('Неверный статус прочтения сообщений.');
  }
  const { serverTime } = reply;
  const read = reply.items.filter(({ readStateKnown, allRead, recipientCount }) => {
    return readStateKnown && allRead && recipientCount;
  });
  return new Map(read.map(({ id }) => [id, serverTime]));
}
