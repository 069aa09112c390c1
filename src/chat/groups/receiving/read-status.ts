import { isIntegerWithin, isRecord, isTime, type UnknownRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { stillThere } from '@/model/activities/still-there';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';

const MOST_ASKED = 100;

export const readStatusOperations = {
  /** Asks which own messages everybody has read: the newest first, and those that were left next time. */
  async syncReadStatus(this: GroupConversation): Promise<void> {
    const { hub, epoch, publicKey, summary } = this;
    if (hub.messageDeletion !== 2) return;
    await countWithoutGone(this);
    const open = this.messages.filter(message => message.remote && !message.serverDeleted && isOpen(message)).reverse();
    if (!open.length) return;
    const start = this.readStatusCursor % open.length;
    const asked = [...open.slice(start), ...open.slice(0, start)].slice(0, MOST_ASKED);
    const items = asked.map(({ remote }) => ({ sender: publicKey, id: remote!.wireId }));
    const reply = await hub.api.groupRequest('/api/groups/history/status', { groupId: summary.id, epoch, items });
    this.assertOpen();
    const read = readByAll(reply, this, new Set(items.map(({ id }) => id)));
    this.readStatusCursor = (start + asked.length) % open.length;
    await this.applyServerReads(read);
  },

  /** By wire id. */
  async applyServerReads(this: GroupConversation, reads: ReadonlyMap<string, number>): Promise<void> {
    if (!reads.size) return;
    await this.serial(async () => {
      const read = this.messages.flatMap((message): GroupMessage[] => {
        const readAt = message.remote && isOpen(message) ? reads.get(message.remote.wireId) : undefined;
        if (readAt === undefined) return [];
        const status = message.attachment ? message.status : 'delivered';
        return [{ ...message, status, readAt: message.readAt ?? readAt }];
      });
      if (read.length) await this.commit(read);
    });
  },
};

/**
 * Nobody waits for the receipts of whoever has left. The server says so of what it still has, and of no file that it has
 * arrived.
 */
async function countWithoutGone(chat: GroupConversation): Promise<void> {
  const confirmed = () =>
    chat.messages.flatMap((message): GroupMessage[] => {
      const { from, deleted, status, readAt, recipients = [], deliveredTo = [], readBy = [] } = message;
      if (from !== 'me' || deleted || status === 'pending' || (status === 'delivered' && readAt)) return [];
      const people = stillThere(recipients, chat.summary.members, message);
      const isByAll = (confirmers: readonly string[]) =>
        people.length > 0 && people.every(person => confirmers.includes(person));
      const isDelivered = status !== 'delivered' && isByAll(deliveredTo);
      const isRead = !readAt && isByAll(readBy);
      if (!isDelivered && !isRead) return [];
      return [{ ...message, ...(isDelivered && { status: 'delivered' }), ...(isRead && { readAt: sharedTime() }) }];
    });
  if (confirmed().length) await chat.serial(() => chat.commit(confirmed()));
}

/** Whether there is still something to learn of an own message. That a file has arrived its receipts say. */
function isOpen({ from, deleted, readAt, attachment, status }: GroupMessage): boolean {
  return from === 'me' && !deleted && (!readAt || (!attachment && status !== 'delivered'));
}

function readByAll(reply: unknown, { epoch, publicKey }: GroupConversation, asked: ReadonlySet<string>) {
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
