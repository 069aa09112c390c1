import { isHex, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { createSingleFlight } from '@/basics/single-flight';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { findMessage } from '@/model/messages/history-merge';
import { lateAmong } from '@/model/messages/late-messages';
import { SECURE_MESSAGING_REQUIRED } from '@/net/api/fence/secure-switches';
import type { ConversationReads } from '../changes/reads';
import type { ChatCore } from '../conversation/chat-core';
import { canConfirm } from '../conversation/secure-road';
import { parseReceipt } from './receipt-records';
import { createWaitingList } from './waiting-list';

const MOST_IN_RUN = 100;

const heldReceipts = createWaitingList('secure-receipts', {
  damaged: 'Повреждена очередь подтверждений.',
  full: 'Слишком много подтверждений.',
});

/** Tells the peer which of their messages and letters are here. */
export class DeliveryReceipts {
  private readonly runs = createSingleFlight<void>();
  /** Some may wait until the chat is secure, or couldn't be sent yet. Else there is nothing to look for. */
  private mayHold = true;

  constructor(
    private readonly chat: ChatCore,
    private readonly reads: ConversationReads,
  ) {}

  /** For a chat message, which the user may have before their eyes: then it is read. */
  async confirmMessage(packet: PeerPacket, isSecure: boolean): Promise<void> {
    const { chat } = this;
    const message = findMessage(chat.messages, { id: packet.id, from: 'peer' });
    const isText = packet.type === 'text' && message && !message.deleted && !message.profileCover;
    // Read only now: the message is stored and shown. A text that came as the app was killed stays unread.
    const isOnScreen = isText && chat.hooks.canReadIncomingText() && !lateAmong(chat.messages)(message);
    if (isText && (message.readAt || isOnScreen)) {
      const read = this.reads.markRead([packet.id]);
      if (!isSecure && !SECURE_MESSAGING_REQUIRED) await read;
      else read.catch(() => {});
    } else {
      await this.confirm(packet.id, message?.readAt !== undefined, isSecure);
    }
  }

  /**
   * For whatever is here. The receipt of a secure message waits beside the history until it has left, and so does any where the chat
   * must become secure first. One that can't be kept is given up: its message is stored, and would hold back all others if it came
   * again.
   */
  async confirm(messageId: string, isRead: boolean, isSecure: boolean): Promise<void> {
    const { chat } = this;
    const receipt = chat.packet('receipt', { messageId, ...(isRead && { status: 'read' }) });
    if (!isSecure && !SECURE_MESSAGING_REQUIRED) return chat.transmit(receipt);
    const isSame = ({ data }: UnknownRecord) => isRecord(data) && data.messageId === messageId;
    await heldReceipts.add(chat, receipt, isSame).catch(() => {});
    this.mayHold = true;
    this.flushSecureReceipts().catch(() => {});
  }

  /** Sends the held ones, once they can leave. */
  async flushSecureReceipts(): Promise<void> {
    const { chat } = this;
    if (!chat.server || !this.mayHold) return;
    this.mayHold = (await heldReceipts.read(chat)).length > 0;
    if (!this.mayHold || !(await canConfirm(chat))) return;
    await this.runs('', async () => {
      for (let sent = 0; sent < MOST_IN_RUN && !chat.closed; sent++) {
        const [next] = await heldReceipts.read(chat);
        this.mayHold = next !== undefined;
        if (!next) return;
        if (isReceipt(next, chat)) await chat.transmit(next);
        await heldReceipts.remove(chat, entry => entry.id === next.id);
      }
    });
  }
}

function isReceipt(entry: UnknownRecord, { identity, peer }: ChatCore): entry is PeerPacket {
  const { id, type, from, to, data } = entry;
  if (type !== 'receipt' || from !== identity.publicKey || to !== peer || !isHex(id, 32) || !isRecord(data))
    return false;
  try {
    parseReceipt(data, id);
    return true;
  } catch {
    return false;
  }
}
