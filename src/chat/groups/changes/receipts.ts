import { sharedTime } from '@/basics/shared-time';
import { groupBy } from '@/model/activities/chat-steps';
import { findGroupMessage, mergeGroupMessages } from '@/model/messages/groups/group-merge';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import type { GroupControl } from '../conversation/history-record';
import { canConfirm } from '../conversation/secure-road';
import { MOST_IN_CONTROL } from '../receiving/control-data';

/** What tells the author of a message how far it has come. */
export async function receiptFor(
  chat: GroupCore,
  { id, author }: GroupMessage,
  stage: 'delivered' | 'read',
): Promise<GroupControl> {
  const said = { targetAuthor: author, ids: [id], stage };
  return (await chat.packetWire('receipt', id, sharedTime(), said)) as GroupControl;
}

/** Tells authors what was read: one receipt for each, or more for very many messages. */
export async function readReceipts(
  chat: GroupCore,
  read: readonly GroupMessage[],
  time: number,
): Promise<GroupControl[]> {
  const receipts: GroupControl[] = [];
  for (const [targetAuthor, messages] of groupBy(read, ({ author }) => author)) {
    for (let at = 0; at < messages.length; at += MOST_IN_CONTROL) {
      const part = messages.slice(at, at + MOST_IN_CONTROL);
      const ids = part.map(({ id }) => id);
      const previewIds = part.filter(({ mediaDownload }) => mediaDownload).map(({ id }) => id);
      const said = { targetAuthor, ids, stage: 'read', ...(previewIds.length && { previewIds }) };
      receipts.push((await chat.packetWire('receipt', ids[0]!, time, said)) as GroupControl);
    }
  }
  return receipts;
}

/** Tells the authors that these messages are here; of a file only once it is. */
export async function confirmDelivery(chat: GroupCore, messages: readonly GroupMessage[]): Promise<void> {
  const isDue = ({ from, deleted, mediaDownload, deliveryReceiptSent }: GroupMessage) =>
    from === 'peer' && !deleted && !mediaDownload && !deliveryReceiptSent;
  const due = messages.filter(isDue);
  if (!due.length || !(await canConfirm(chat))) return;
  const receipts = new Map<string, { wireId: string | undefined; receipt: GroupControl }>();
  for (const message of due) {
    const receipt = await receiptFor(chat, message, 'delivered');
    receipts.set(groupMessageKey(message), { wireId: message.remote?.wireId, receipt });
  }
  await chat.serial(() =>
    chat.change(record => {
      const queued: GroupControl[] = [];
      const marked = messages.flatMap(ref => {
        const message = findGroupMessage(record.messages, ref);
        const made = receipts.get(groupMessageKey(ref));
        if (!message || !made || !isDue(message) || message.remote?.wireId !== made.wireId) return [];
        queued.push(made.receipt);
        return { ...message, deliveryReceiptSent: true };
      });
      if (!marked.length) return record;
      const controls = [...record.controls, ...queued];
      return { ...record, messages: mergeGroupMessages(record.messages, marked), controls };
    }),
  );
}
