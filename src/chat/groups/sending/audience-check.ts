/*
 * Compares the people a message was written or sealed for with the members of now, by the epoch of
 * each membership. One check asks whether all present members are covered; the other asks whether
 * a sealed wire fits its message. The functions take the conversation as `this`, so they must be
 * called on one.
 */
import type { GroupMessage } from '@/model/messages/message-records';
import { GroupAudienceChangedError } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupOutboxRecord } from './wire-records';

export const audienceCheckOperations = {
  /** Whether a message was written for all who are in the group now. Who has left since does not matter; who has come does. */
  hasOriginalAudience(
    this: GroupConversation,
    { recipientEpochs }: Pick<GroupMessage, 'recipientEpochs'>,
    stored?: GroupOutboxRecord,
  ): boolean {
    const { publicKey, summary } = this;
    const sealedFor = stored?.deliveries.map(({ recipient, epoch }) => [recipient, epoch] as const);
    // The epochs in the message take precedence; the deliveries of the stored wire serve when it
    // has none.
    const epochs = new Map(recipientEpochs ? Object.entries(recipientEpochs) : sealedFor);
    // With neither source the audience is unknown, and the answer is no even in a group without
    // other members.
    const isKnown = recipientEpochs !== undefined || sealedFor !== undefined;
    const others = summary.members.filter(member => member.publicKey !== publicKey);
    // Somebody who left and came back under a new epoch counts as new: "e1" noted against "e2" now
    // gives false.
    return isKnown && others.every(member => epochs.get(member.publicKey) === member.epoch);
  },

  /** Both fail with `GroupAudienceChangedError`. */
  assertOriginalAudience(
    this: GroupConversation,
    message: Pick<GroupMessage, 'recipientEpochs'>,
    stored?: GroupOutboxRecord,
  ): void {
    if (!this.hasOriginalAudience(message, stored)) throw new GroupAudienceChangedError();
  },

  assertWireAudience(this: GroupConversation, message: GroupMessage, wire: GroupOutboxRecord): void {
    const { senderEpoch, recipientEpochs, recipients } = message;
    const isMeant = ({ recipient, epoch }: { recipient: string; epoch: string }) => {
      if (recipient === this.publicKey) return epoch === senderEpoch;
      // With epochs noted, key and epoch must both match. With a plain list of recipients the key
      // is enough, and with neither, any recipient passes.
      return recipientEpochs ? recipientEpochs[recipient] === epoch : (recipients?.includes(recipient) ?? true);
    };
    if (wire.senderEpoch !== senderEpoch || !wire.deliveries.every(isMeant)) throw new GroupAudienceChangedError();
  },
};
