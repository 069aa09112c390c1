import { sharedTime } from '@/basics/shared-time';
import { createSingleFlight } from '@/basics/single-flight';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import type { Group } from '@/model/messages/groups/group-record';
import { changedMessages } from '@/model/messages/local/chat-history';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import { canConfirm, secureActive } from '../conversation/secure-road';
import { isSecureMessage } from '../deletion/selected-messages';
import { MOST_IN_CONTROL } from '../receiving/control-data';
import { wireIdOf } from '../sending/waiting-wires';
import { isOpen, readByAll, withoutGone } from './read-status';
import { type GroupReaders, parseReaders, secureReaders } from './readers';
import { readReceipts } from './receipts';
import type { WaitingChanges } from './waiting-changes';

const MOST_ASKED = 100;

/** Who has read what: the user, and the others of what the user has written. */
export class GroupReads {
  private readonly runs = createSingleFlight<void>();
  /** Where the next round of questions begins. */
  private nextAsked = 0;
  /** The messages, and the members, for which receipts were last counted without those of whoever has left. */
  private counted?: { readonly messages: readonly GroupMessage[]; readonly members: Group['members'] };

  constructor(
    private readonly chat: GroupCore,
    private readonly waitingChanges: WaitingChanges,
  ) {}

  /** By author and id. It stays on this device. */
  async markSeen(keys: ReadonlySet<string>): Promise<void> {
    const { chat } = this;
    const unseen = () => chat.pendingWork().unseen.filter(message => keys.has(groupMessageKey(message)));
    if (!unseen().length) return;
    await chat.serial(async () => {
      const localSeenAt = Date.now();
      const seen = unseen().map(message => ({ ...message, localSeenAt }));
      if (seen.length) await chat.commit(seen);
    });
  }

  /** The user has read these messages. Resolves when their authors and the server have been told. */
  async markRead(ids: readonly string[], keys?: ReadonlySet<string>): Promise<void> {
    const { chat } = this;
    const named = new Set(ids);
    const unread = () =>
      chat.pendingWork().unread.filter(message => {
        return named.has(message.id) && (!keys || keys.has(groupMessageKey(message)));
      });
    if (unread().length) {
      const isConfirmed = !chat.readOnly && (await canConfirm(chat));
      // It may open a secure chat, which hands over messages in the very line that is entered next.
      if (isConfirmed) await secureActive(chat, true);
      await chat.serial(async () => {
        const readAt = sharedTime();
        const read = unread();
        if (!read.length) return;
        const receipts = isConfirmed ? await readReceipts(chat, read, readAt) : [];
        const mark = isConfirmed ? { readAt, readReceiptSent: true } : { readAt };
        await chat.commit(
          read.map(message => ({ ...message, ...mark })),
          receipts,
        );
      });
    }
    if (chat.readOnly) return;
    await this.flushReadMarkers();
    await this.waitingChanges.flushControls();
  }

  /** Tells the server what the user has read, from which the authors learn it for sure. */
  async flushReadMarkers(): Promise<void> {
    if (this.chat.hub.messageDeletion !== 2) return;
    await this.runs('', () => sendReadMarkers(this.chat));
  }

  /** Asks which own messages everybody has read: the newest first, and those that were left next time. */
  async syncReadStatus(): Promise<void> {
    const { chat } = this;
    const { hub, epoch, publicKey, summary } = chat;
    if (hub.messageDeletion !== 2) return;
    await this.countWithoutGone();
    const { unconfirmed } = chat.pendingWork();
    const { length } = unconfirmed;
    if (!length) return;
    const start = this.nextAsked % length;
    const asked = Array.from({ length: Math.min(length, MOST_ASKED) }, (_, place) => {
      return unconfirmed[length - 1 - ((start + place) % length)]!;
    });
    const items = asked.map(({ remote }) => ({ sender: publicKey, id: remote!.wireId }));
    const reply = await hub.api.groupRequest('/api/groups/history/status', { groupId: summary.id, epoch, items });
    chat.assertOpen();
    const read = readByAll(reply, chat, new Set(items.map(({ id }) => id)));
    this.nextAsked = (start + asked.length) % length;
    await applyServerReads(chat, asked, read);
  }

  /** Who has read a message. */
  async readers(message: GroupMessage): Promise<GroupReaders> {
    const { chat } = this;
    chat.assertOpen();
    if (isSecureMessage(message)) return secureReaders(chat, message);
    const id = await wireIdOf(chat, message);
    if (id === undefined) throw new Error('Сообщение ещё не отправлено.');
    const { summary, epoch, hub } = chat;
    const body = { groupId: summary.id, epoch, items: [{ sender: message.author, id }] };
    const reply = await hub.api.groupRequest('/api/groups/history/readers', body);
    chat.assertOpen();
    const readers = parseReaders(reply, epoch, message.author);
    const isRead = readers.recipientCount > 0 && readers.readers.length === readers.recipientCount;
    if (message.from === 'me' && readers.readStateKnown && isRead) {
      const latest = Math.max(...readers.readers.map(({ readAt }) => readAt));
      await applyServerReads(chat, [message], new Map([[id, latest]]));
    }
    return readers;
  }

  /**
   * Nobody waits for the receipts of whoever has left. The server says so of what it still has, and of no file that it has
   * arrived. While the members stay the same, only a message that has changed can be complete.
   */
  private async countWithoutGone(): Promise<void> {
    const { chat, counted } = this;
    const { messages, summary } = chat;
    const { members } = summary;
    const news = counted?.members === members ? changedMessages(counted.messages, messages) : messages;
    const complete = (list: readonly GroupMessage[]) => list.flatMap(message => withoutGone(message, members) ?? []);
    if (complete(news).length) {
      const present = () => news.flatMap(message => findGroupMessage(chat.messages, message) ?? []);
      await chat.serial(() => chat.commit(complete(present())));
    }
    this.counted = { messages, members };
  }
}

async function sendReadMarkers(chat: GroupCore): Promise<void> {
  const { hub, epoch, summary } = chat;
  for (;;) {
    chat.assertOpen();
    const unsent = chat.pendingWork().reads.slice(0, MOST_IN_CONTROL);
    if (!unsent.length) return;
    const items = unsent.map(({ author, remote }) => ({ sender: author, id: remote!.wireId }));
    await hub.api.groupRequest('/api/groups/history/read', { groupId: summary.id, epoch, items });
    await chat.serial(() => {
      const sent = unsent.flatMap(message => {
        const present = findGroupMessage(chat.messages, message);
        return present?.remote?.wireId === message.remote!.wireId ? [{ ...present, serverReadSent: true }] : [];
      });
      return chat.commit(sent);
    });
  }
}

/** `reads` tells by wire id since when everybody has read one of these own messages. */
async function applyServerReads(
  chat: GroupCore,
  messages: readonly GroupMessage[],
  reads: ReadonlyMap<string, number>,
): Promise<void> {
  if (!reads.size) return;
  await chat.serial(async () => {
    const read = messages.flatMap((asked): GroupMessage[] => {
      const message = findGroupMessage(chat.messages, asked);
      const readAt = message?.remote && isOpen(message) ? reads.get(message.remote.wireId) : undefined;
      if (!message || readAt === undefined) return [];
      const status = message.attachment ? message.status : 'delivered';
      return [{ ...message, status, readAt: message.readAt ?? readAt }];
    });
    if (read.length) await chat.commit(read);
  });
}
