/*
 * Toggles the own reaction on a group message. The choice goes into a preview at once, while the
 * control is made and then committed together with the changed message in the chat's serial line.
 * The preview ends whether that worked or not, and waiting controls are flushed only after
 * success.
 */
import { sharedTime } from '@/basics/shared-time';
import { groupMessageKey } from '@/model/messages/message-records';
import { isReaction, type ReactionValue } from '@/model/messages/reactions';
import type { NamedMessage } from '../../open-chat';
import { withReaction } from '../activity/archive-controls';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupControl } from '../conversation/history-record';
import { selectedMessages } from '../deletion/selected-messages';

/** Sets the own reaction on a message; the same one again takes it back. Resolves when the group has been told. */
export async function react(chat: GroupConversation, message: NamedMessage, emoji: ReactionValue): Promise<void> {
  chat.assertSending();
  const [target] = selectedMessages(chat, [message]);
  if (!target || !isReaction(emoji)) throw new Error('Неверная реакция.');
  const { hub, publicKey, reactionPreview } = chat;
  const { id, author: targetAuthor } = target;
  const key = groupMessageKey(target);
  // The preview comes before the stored reaction, so a second tap made while the first is still
  // under way toggles the newer choice.
  const held = reactionPreview.current(key) ?? target.groupReactions?.[publicKey];
  // Later than the one that it takes the place of, whatever the clock says.
  const next = held?.emoji === emoji ? '' : emoji;
  // With a held time of 5000 and a clock at 4000 this gives 5001.
  const reaction = { emoji: next, time: Math.max(sharedTime(), (held?.time ?? 0) + 1), id, pending: true };
  const endPreview = reactionPreview.begin(key, reaction);
  hub.emit();
  try {
    const { time } = reaction;
    const control = (await chat.packetWire('reaction', id, time, {
      targetAuthor,
      targetId: id,
      emoji: next,
    })) as GroupControl;
    await chat.serial(async () => {
      chat.assertSending();
      // Looked up anew, since the message may have changed or gone while the control was being
      // made.
      const [present] = selectedMessages(chat, [target]);
      if (!present) throw new Error('Сообщение уже удалено.');
      await chat.commit([withReaction(present, publicKey, { emoji: next, time, id: control.id })], [control]);
    });
  } finally {
    endPreview();
    hub.emit();
  }
  await chat.waitingChanges.flushControls();
}
