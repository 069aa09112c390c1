import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { groupId, groupKey } from '@/model/messages/groups/group-record';
import { isReaction } from '@/model/messages/reactions';
import { withReaction, withReceipt } from '../activity/archive-controls';
import { GroupProtocolError } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import { MOST_IN_CONTROL } from './archive-rows';

export const receivedControlsOperations = {
  /** A receipt from a server that has no archive. */
  async receiveReceipt(this: GroupConversation, { from, data }: PeerPacket): Promise<void> {
    const { targetAuthor: author, ids, stage, previewIds } = data;
    const isSound =
      groupKey(author) &&
      Array.isArray(ids) &&
      ids.length <= MOST_IN_CONTROL &&
      ids.every(groupId) &&
      (stage === 'delivered' || stage === 'read');
    if (!isSound) throw new GroupProtocolError('Неверное подтверждение общего чата.');
    if (author !== this.publicKey) return;
    const receipt = { from, time: Date.now(), isRead: stage === 'read', previewIds };
    const confirmed = [...new Set(ids)].flatMap(id => {
      const message = findGroupMessage(this.messages, { author, id });
      return message && !message.deleted && !message.secure ? [withReceipt(message, receipt)] : [];
    });
    if (confirmed.length) await this.commit(confirmed);
  },

  /** The same for a reaction. One to a message that isn't here is lost. */
  async receiveReaction(this: GroupConversation, { from, id, time, data }: PeerPacket): Promise<void> {
    const { targetAuthor: author, targetId, emoji } = data;
    if (!groupKey(author) || !groupId(targetId) || !isReaction(emoji))
      throw new GroupProtocolError('Неверная реакция.');
    const message = findGroupMessage(this.messages, { author, id: targetId });
    if (!message || message.deleted || message.secure) return;
    await this.commit([withReaction(message, from, { emoji, time, id })]);
  },
};
