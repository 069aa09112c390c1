import { isIntegerWithin, isRecord, isTime, type UnknownRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { stillThere } from '@/model/activities/still-there';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import type { Group } from '@/model/messages/groups/group-record';
import { changedMessages } from '@/model/messages/local/chat-history';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';

const MOST_ASKED = 100;

export const readStatusOperations = {
  /** Asks which own messages everybody has read: the newest first, and those that were left next time. */
  async syncReadStatus(this: GroupConversation): Promise<void> {
    const { hub, epoch, publicKey, summary } = this;
    if (hub.messageDeletion !== 2) return;
    await countWithoutGone(this);
    const { unconfirmed } = this.pendingWork();
    const { length } = unconfirmed;
    if (!length) return;
    const start = this.readStatusCursor % length;
    const asked = Array.from({ length: Math.min(length, MOST_ASKED) }, (_, place) => {
      return unconfirmed[length - 1 - ((start + place) % length)]!;
    });
    const items = asked.map(({ remote }) => ({ sender: publicKey, id: remote!.wireId }));
    const reply = await hub.api.groupRequest('/api/groups/history/status', { groupId: summary.id, epoch, items });
    this.assertOpen();
    const read = readByAll(reply, this, new Set(items.map(({ id }) => id)));
    this.readStatusCursor = (start + asked.length) % length;
    await this.applyServerReads(asked, read);
  },

  /** `reads` tells by wire id since when everybody has read one of these messages. */
  async applyServerReads(
    this: GroupConversation,
    messages: readonly GroupMessage[],
    reads: ReadonlyMap<string, number>,
  ): Promise<void> {
    if (!reads.size) return;
    await this.serial(async () => {
      const read = messages.flatMap((asked): GroupMessage[] => {
        const message = findGroupMessage(this.messages, asked);
        const readAt = message?.remote && isOpen(message) ? reads.get(message.remote.wireId) : undefined;
        if (!message || readAt === undefined) return [];
        const status = message.attachment ? message.status : 'delivered';
        return [{ ...message, status, readAt: message.readAt ?? readAt }];
      });
      if (read.length) await this.commit(read);
    });
  },
};

/**
 * Nobody waits for the receipts of whoever has left. The server says so of what it still has, and of no file that it has
 * arrived. While the members stay the same, only a message that has changed can be complete.
 */
async function countWithoutGone(chat: GroupConversation): Promise<void> {
  const { messages, summary, receiptsCounted: last } = chat;
  const { members } = summary;
  const news = last?.members === members ? changedMessages(last.messages, messages) : messages;
  const complete = (list: readonly GroupMessage[]) => list.flatMap(message => withoutGone(message, members) ?? []);
  if (complete(news).length) {
    const present = () => news.flatMap(message => findGroupMessage(chat.messages, message) ?? []);
    await chat.serial(() => chat.commit(complete(present())));
  }
  chat.receiptsCounted = { messages, members };
}

/** An own message that has come to all who are still there, or that they have all read; nothing unless that is news. */
function withoutGone(message: GroupMessage, members: Group['members']): GroupMessage | undefined {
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
