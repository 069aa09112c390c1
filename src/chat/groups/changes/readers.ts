/*
 * Builds the list of who has read a group message, from one of two sources with the same result
 * type. For a secure message it is put together from `readBy` and the receipts kept on this
 * device. A reply from outside is checked instead, and taken as a whole or refused with an error.
 */
import { areDistinct, isIntegerWithin, isRecord, isTime } from '@/basics/record-checks';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { groupKey } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';

export type GroupReaders = {
  readStateKnown: boolean;
  recipientCount: number;
  /** `readAt` is 0 where the time isn't known. */
  readers: readonly { publicKey: string; name: string | null; readAt: number }[];
};

/** Nobody but this device knows who has read a secure message. */
export function secureReaders({ messages, summary, applied }: GroupCore, ref: GroupMessage): GroupReaders {
  const message = findGroupMessage(messages, ref);
  if (!message || message.deleted) throw new Error('Сообщение удалено.');
  const { author, id, readBy = [], recipients = [] } = message;
  const times = new Map<string, number>();
  for (const { secure, type, from, time, data } of applied?.archiveControls ?? []) {
    if (!secure || type !== 'receipt' || data.stage !== 'read' || data.targetAuthor !== author) continue;
    // Several receipts of one member may name the same message; the earliest counts, so times 900
    // and 700 give 700.
    if (Array.isArray(data.ids) && data.ids.includes(id)) times.set(from, Math.min(time, times.get(from) ?? time));
  }
  const memberName = (key: string) => summary.members.find(({ publicKey }) => publicKey === key)?.name ?? null;
  // `readBy` alone decides who is listed. A reader without a kept receipt gets 0, and one who
  // isn't among the members gets no name.
  const readers = readBy.map(key => ({ publicKey: key, name: memberName(key), readAt: times.get(key) ?? 0 }));
  return { readStateKnown: true, recipientCount: recipients.length, readers };
}

export function parseReaders(value: unknown, epoch: string, author: string): GroupReaders {
  const failure = () => new Error('Неверный список прочтений.');
  if (!isRecord(value) || value.epoch !== epoch || typeof value.readStateKnown !== 'boolean') throw failure();
  const { readStateKnown, recipientCount, readers } = value;
  // There can't be more readers than recipients: a count of 2 with 3 entries is refused.
  if (!isIntegerWithin(recipientCount, 0) || !Array.isArray(readers) || readers.length > recipientCount)
    throw failure();
  const isReader = (reader: unknown): reader is GroupReaders['readers'][number] =>
    isRecord(reader) &&
    groupKey(reader.publicKey) &&
    reader.publicKey !== author &&
    isTime(reader.readAt) &&
    reader.readAt > 0 &&
    (reader.name === null || typeof reader.name === 'string');
  // One malformed entry, a repeated key or the author as a reader refuses the whole list.
  if (!readers.every(isReader) || !areDistinct(readers.map(({ publicKey }) => publicKey))) {
    throw failure();
  }
  return { readStateKnown, recipientCount, readers };
}
