import type { GroupMessage } from '@/model/messages/message-records';
import { GroupAudienceChangedError } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupOutboxRecord } from './wire-records';

export const audienceCheckOperations = {
  /** Both fail with `GroupAudienceChangedError`. Who has left since does not matter; who has come does. */
  assertOriginalAudience(
    this: GroupConversation,
    { recipientEpochs }: Pick<GroupMessage, 'recipientEpochs'>,
    stored?: GroupOutboxRecord,
  ): void {
    const { publicKey, summary } = this;
    const sealedFor = stored?.deliveries.map(({ recipient, epoch }) => [recipient, epoch] as const);
    const epochs = new Map(recipientEpochs ? Object.entries(recipientEpochs) : sealedFor);
    const isKnown = recipientEpochs !== undefined || sealedFor !== undefined;
    const others = summary.members.filter(member => member.publicKey !== publicKey);
    if (!isKnown || !others.every(member => epochs.get(member.publicKey) === member.epoch)) {
      throw new GroupAudienceChangedError();
    }
  },

  assertWireAudience(this: GroupConversation, message: GroupMessage, wire: GroupOutboxRecord): void {
    const { senderEpoch, recipientEpochs, recipients } = message;
    const isMeant = ({ recipient, epoch }: { recipient: string; epoch: string }) => {
      if (recipient === this.publicKey) return epoch === senderEpoch;
      return recipientEpochs ? recipientEpochs[recipient] === epoch : (recipients?.includes(recipient) ?? true);
    };
    if (wire.senderEpoch !== senderEpoch || !wire.deliveries.every(isMeant)) throw new GroupAudienceChangedError();
  },
};
