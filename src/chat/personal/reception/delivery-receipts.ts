import { isHex, isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { findMessage } from '@/model/messages/history-merge';
import { lateAmong } from '@/model/messages/late-messages';
import { SECURE_MESSAGING_REQUIRED } from '@/net/api/fence/secure-switches';
import { canLeaveNow } from '@/secure/protocol/chat/active-rule';
import type { Conversation } from '../conversation/conversation';
import { parseReceipt } from './receipt-records';
import { createWaitingList } from './waiting-list';

const MOST_IN_RUN = 100;

const waitingReceipts = createWaitingList('secure-receipts', {
  damaged: 'Повреждена очередь подтверждений.',
  full: 'Слишком много подтверждений.',
});

export const deliveryReceiptsOperations = {
  /** Whether receipts and reactions can leave. Where the chat must be secure first they wait, and nobody is hurried for them. */
  canConfirm(this: Conversation): Promise<boolean> {
    return canLeaveNow(this.identity.publicKey, this.secureTarget);
  },

  /** Tells the sender of a chat message that it is here, or that the user has it before their eyes. */
  async receivedChatReceipt(this: Conversation, packet: PeerPacket, isSecure: boolean): Promise<void> {
    const message = findMessage(this.messages, { id: packet.id, from: 'peer' });
    const isText = packet.type === 'text' && message && !message.deleted && !message.profileCover;
    // Read only now: the message is stored and shown. A text that came as the app was killed stays unread.
    const isOnScreen = isText && this.hooks.canReadIncomingText() && !lateAmong(this.messages)(message);
    if (isText && (message.readAt || isOnScreen)) {
      const read = this.markRead([packet.id]);
      if (!isSecure && !SECURE_MESSAGING_REQUIRED) await read;
      else read.catch(() => {});
    } else {
      await this.receivedReceipt(packet.id, message?.readAt !== undefined, isSecure);
    }
  },

  /**
   * The receipt of a secure message waits beside the history until it has left, and so does any where the chat must become secure
   * first. One that can't be kept is given up: its message is stored, and would hold back all others if it came again.
   */
  async receivedReceipt(this: Conversation, messageId: string, isRead: boolean, isSecure: boolean): Promise<void> {
    const receipt = this.packet('receipt', { messageId, ...(isRead && { status: 'read' }) });
    if (!isSecure && !SECURE_MESSAGING_REQUIRED) return this.transmit(receipt);
    const isSame = ({ data }: UnknownRecord) => isRecord(data) && data.messageId === messageId;
    await waitingReceipts.add(this, receipt, isSame).catch(() => {});
    this.flushSecureReceipts().catch(() => {});
  },

  /** Sends the waiting receipts, once they can leave. */
  async flushSecureReceipts(this: Conversation): Promise<void> {
    if (!this.server) return;
    this.hasHeldReceipts = (await waitingReceipts.read(this)).length > 0;
    if (!this.hasHeldReceipts || !(await this.canConfirm())) return;
    await this.changeRuns('secure receipts', async () => {
      for (let sent = 0; sent < MOST_IN_RUN && !this.closed; sent++) {
        const [next] = await waitingReceipts.read(this);
        this.hasHeldReceipts = next !== undefined;
        if (!next) return;
        if (isReceipt(next, this)) await this.transmit(next);
        await waitingReceipts.remove(this, entry => entry.id === next.id);
      }
    });
  },
};

function isReceipt(entry: UnknownRecord, { identity, peer }: Conversation): entry is PeerPacket {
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
