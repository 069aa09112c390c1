/*
 * Puts the own reaction on a message in stages: a preview shows it at once, then the changed
 * message and the control for the group are stored in one commit, and the preview ends whether or
 * not that worked. Sending comes last, after the reaction is stored.
 */
import { sharedTime } from '@/basics/shared-time';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { type GroupMessage, groupMessageKey, type MessageRef } from '@/model/messages/message-records';
import { isReaction, type ReactionValue } from '@/model/messages/reactions';
import { withReaction } from '../activity/archive-controls';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupControl } from '../conversation/history-record';

export const reactionsOperations = {
  /** Sets the own reaction on a message; the empty one takes it back. Resolves when the group has been told. */
  async react(this: GroupConversation, message: MessageRef, emoji: ReactionValue): Promise<void> {
    this.assertSending();
    const target = presentMessage(this, message);
    if (!target || !isReaction(emoji)) throw new Error('Неверная реакция.');
    const { hub, publicKey, reactionPreview } = this;
    const { id, author: targetAuthor } = target;
    const key = groupMessageKey(target);
    // A reaction still in preview counts before the stored one, so quick changes follow each
    // other. If the held one has time 5000 and the clock says 4990, the new one gets 5001.
    const held = reactionPreview.current(key) ?? target.groupReactions?.[publicKey];
    // Later than the one that it takes the place of, whatever the clock says.
    const reaction = { emoji, time: Math.max(sharedTime(), (held?.time ?? 0) + 1), id, pending: true };
    const endPreview = reactionPreview.begin(key, reaction);
    hub.emit();
    try {
      const { time } = reaction;
      const control = (await this.packetWire('reaction', id, time, {
        targetAuthor,
        targetId: id,
        emoji,
      })) as GroupControl;
      await this.serial(async () => {
        this.assertSending();
        // Looked up again, because the message may have changed or been deleted while the control
        // was made and the queue was awaited.
        const present = presentMessage(this, target);
        if (!present) throw new Error('Сообщение уже удалено.');
        await this.commit([withReaction(present, publicKey, { emoji, time, id: control.id })], [control]);
      });
    } finally {
      endPreview();
      hub.emit();
    }
    await this.flushControls();
  },
};

/**
 * A deleted message can still be found in the list, so it is treated here as absent.
 */
function presentMessage(chat: GroupConversation, message: MessageRef): GroupMessage | undefined {
  const present = findGroupMessage(chat.messages, message);
  return present?.deleted ? undefined : present;
}
