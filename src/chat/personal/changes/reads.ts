/*
 * Records which of the peer's messages the user has read and tells the peer in receipts.
 * `markRead` commits `readAt` with `readReceiptSent: false` before anything is sent, and
 * `flushReadReceipts` then works off what waits, batch by batch. A batch is marked as sent only
 * after `transmit` has resolved, so one that fails stays for a later flush.
 */
import { createSingleFlight } from '@/basics/single-flight';
import { tryAll } from '@/chat/try-all';
import { hex } from '@/core/crypto/codecs';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage } from '@/model/messages/message-records';
import { randomBytes } from '@/platform/random';
import { isLegacyRecoveryCancelled } from '@/secure/lifecycle/cancellations';
import type { ChatCore } from '../conversation/chat-core';
import { canConfirm } from '../conversation/secure-road';
import { MOST_IN_RECEIPT } from '../reception/receipt-records';

/** What the user has read, and the peer has to hear of. */
export class ConversationReads {
  private readonly runs = createSingleFlight<void>();

  constructor(private readonly chat: ChatCore) {}

  /** The user has seen these messages of the peer. Resolves when the peer has been told. */
  async markRead(ids: readonly string[]): Promise<void> {
    const { chat } = this;
    if (chat.closed) return;
    await chat.serial(async () => {
      const readAt = Date.now();
      // Repeated ids count once, and an id without a message of the peer in this history is
      // dropped.
      const seen = [...new Set(ids)].flatMap(id => findMessage(chat.messages, { id, from: 'peer' }) ?? []);
      // A message that was read before keeps its first `readAt` and causes no second receipt.
      const news = seen.filter(message => !message.deleted && !message.readAt);
      if (news.length) await chat.commit(news.map(message => ({ ...message, readAt, readReceiptSent: false })));
    });
    await this.flushReadReceipts();
  }

  /** Tells the peer of all that was read. */
  async flushReadReceipts(): Promise<void> {
    const { chat } = this;
    if (chat.closed || !chat.server || !chat.pendingWork().reads.length || !(await canConfirm(chat))) return;
    await this.runs('', () => tryAll(unsentReads(chat), reads => sendReceipt(chat, reads)));
  }
}

/** As many as one receipt takes. Messages whose media is here and previews of others never share one. */
function* unsentReads(chat: ChatCore): Iterable<ChatMessage[]> {
  // A batch that failed or was cancelled still counts as waiting. Without this set the loop would
  // yield it again and never end.
  const tried = new Set<string>();
  while (!chat.closed) {
    const waiting = chat.pendingWork().reads.filter(({ id }) => !tried.has(id));
    const [first] = waiting;
    if (!first) return;
    // The first waiting message decides the kind of the batch. With 250 whole messages, 3 previews
    // and a limit of 100, the batches hold 100, 100, 50 and 3.
    const alike = waiting.filter(({ mediaDownload }) => !mediaDownload === !first.mediaDownload);
    const reads = alike.slice(0, MOST_IN_RECEIPT);
    for (const { id } of reads) tried.add(id);
    yield reads;
  }
}

async function sendReceipt(chat: ChatCore, reads: readonly ChatMessage[]): Promise<void> {
  const { identity, historyKey } = chat;
  const cancelled = await Promise.all(
    reads.map(({ id }) => isLegacyRecoveryCancelled(identity.publicKey, `${historyKey}:read:${id}`)),
  );
  // Cancelled reads are left out of the receipt and don't get marked as sent.
  const ids = reads.flatMap(({ id }, place) => (cancelled[place] ? [] : [id]));
  if (!ids.length) return;
  const packetId = hex(randomBytes(16));
  // All messages of a batch are of one kind, so the first speaks for the rest.
  const receipt = reads[0]!.mediaDownload
    ? { messageId: packetId, status: 'read', previewReadIds: ids }
    : { messageId: ids[0], messageIds: ids, status: 'read' };
  await chat.transmit(chat.packet('receipt', receipt, packetId));
  await chat.serial(() => {
    // Looked up anew, because a message may have changed or gone while the packet was on its way,
    // and the old copy would overwrite that.
    const told = ids.flatMap(id => findMessage(chat.messages, { id, from: 'peer' }) ?? []);
    return chat.commit(told.map(message => ({ ...message, readReceiptSent: true })));
  });
}
