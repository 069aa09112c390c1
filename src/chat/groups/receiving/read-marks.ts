/*
 * Records what the user has seen or read, and passes the reading on to the authors and the server.
 * `markRead` commits the read time together with the receipts, then sends the server its read
 * markers and flushes the control queue; `markSeen` only changes the local record. Pending
 * messages are looked up again inside `serial`, because other work may have changed them during
 * the wait.
 */
import { sharedTime } from '@/basics/shared-time';
import { groupBy } from '@/model/activities/chat-steps';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import type { GroupControl } from '../conversation/history-record';
import { canConfirm, secureActive } from '../conversation/secure-road';
import { MOST_IN_CONTROL } from './control-data';

export const readMarksOperations = {
  /** By author and id. It stays on this device. */
  async markSeen(this: GroupConversation, keys: ReadonlySet<string>): Promise<void> {
    // A function, as it is asked twice: first to avoid entering the queue for nothing, then inside
    // it for what is still unseen.
    const unseen = () => this.pendingWork().unseen.filter(message => keys.has(groupMessageKey(message)));
    if (!unseen().length) return;
    await this.serial(async () => {
      const localSeenAt = Date.now();
      const seen = unseen().map(message => ({ ...message, localSeenAt }));
      if (seen.length) await this.commit(seen);
    });
  },

  /** The user has read these messages. Resolves when their authors and the server have been told. */
  async markRead(this: GroupConversation, ids: readonly string[], keys?: ReadonlySet<string>): Promise<void> {
    const named = new Set(ids);
    const unread = () =>
      this.pendingWork().unread.filter(message => {
        // Messages are told apart by author and id together, so `keys`, when given, narrows down
        // an id that two authors have used.
        return named.has(message.id) && (!keys || keys.has(groupMessageKey(message)));
      });
    if (unread().length) {
      // Without confirmation the read time is still stored, but no receipts are made.
      const isConfirmed = !this.readOnly && (await canConfirm(this));
      // It may open a secure chat, which hands over messages in the very line that is entered next.
      if (isConfirmed) await secureActive(this, true);
      await this.serial(async () => {
        const readAt = sharedTime();
        const read = unread();
        if (!read.length) return;
        const receipts = isConfirmed ? await receiptsFor(this, read, readAt) : [];
        // `readReceiptSent` is set as soon as the receipts are stored in the queue, before they go
        // out, so that the same reading isn't confirmed twice.
        const mark = isConfirmed ? { readAt, readReceiptSent: true } : { readAt };
        await this.commit(
          read.map(message => ({ ...message, ...mark })),
          receipts,
        );
      });
    }
    if (this.readOnly) return;
    await this.flushReadMarkers();
    await this.controlQueue.flush();
  },

  async flushReadMarkers(this: GroupConversation): Promise<void> {
    if (this.hub.messageDeletion !== 2) return;
    await this.runs('read markers', () => sendReadMarkers(this));
  },
};

/** Tells the server what was read, from which the authors learn it for sure. */
async function sendReadMarkers(chat: GroupCore): Promise<void> {
  const { hub, epoch, summary } = chat;
  // Each round takes at most `MOST_IN_CONTROL` messages. The loop relies on `serverReadSent`
  // taking them out of `reads`; otherwise it would send the same ones again.
  for (;;) {
    chat.assertOpen();
    const unsent = chat.pendingWork().reads.slice(0, MOST_IN_CONTROL);
    if (!unsent.length) return;
    const items = unsent.map(({ author, remote }) => ({ sender: author, id: remote!.wireId }));
    await hub.api.groupRequest('/api/groups/history/read', { groupId: summary.id, epoch, items });
    await chat.serial(() => {
      const sent = unsent.flatMap(message => {
        const present = findGroupMessage(chat.messages, message);
        // The server was told of the old wire id. If the message has got another one during the
        // request, it stays unmarked.
        return present?.remote?.wireId === message.remote!.wireId ? [{ ...present, serverReadSent: true }] : [];
      });
      return chat.commit(sent);
    });
  }
}

/** One receipt for each author, or more for very many messages. */
async function receiptsFor(chat: GroupCore, read: readonly GroupMessage[], time: number): Promise<GroupControl[]> {
  const receipts: GroupControl[] = [];
  for (const [targetAuthor, messages] of groupBy(read, ({ author }) => author)) {
    // If the limit is 100, 250 messages of one author give three receipts, with 100, 100 and 50
    // ids.
    for (let at = 0; at < messages.length; at += MOST_IN_CONTROL) {
      const part = messages.slice(at, at + MOST_IN_CONTROL);
      const ids = part.map(({ id }) => id);
      // These are also among `ids`. With none of them the length is 0, and spreading that adds no
      // `previewIds` field.
      const previewIds = part.filter(({ mediaDownload }) => mediaDownload).map(({ id }) => id);
      const said = { targetAuthor, ids, stage: 'read', ...(previewIds.length && { previewIds }) };
      receipts.push((await chat.packetWire('receipt', ids[0]!, time, said)) as GroupControl);
    }
  }
  return receipts;
}
