import { sharedTime } from '@/basics/shared-time';
import { eachOnce, tryAll } from '@/chat/try-all';
import { hex } from '@/core/crypto/codecs';
import { findMessage } from '@/model/messages/history-merge';
import { type ChatMessage, type HistoryRef, historyKey as nameOf } from '@/model/messages/message-records';
import { isReaction, type MessageReactions, type ReactionValue } from '@/model/messages/reactions';
import { randomBytes } from '@/platform/random';
import { isLegacyRecoveryCancelled } from '@/secure/lifecycle/cancellations';
import type { Conversation } from '../conversation/conversation';
import { removeStableEnvelopes } from './message-content';

type OwnReaction = NonNullable<MessageReactions['me']>;

export const reactionsOperations = {
  /** Sets the own reaction on a message; the same one again takes it back. Resolves when the peer has been told. */
  async react(this: Conversation, message: HistoryRef, emoji: string): Promise<void> {
    if (!emoji || !isReaction(emoji)) throw new Error('Выберите реакцию.');
    this.assertOpen();
    const { reactions } = requireMessage(this, message);
    const held = this.reactionPreview.current(nameOf(message)) ?? reactions?.me;
    const reaction: OwnReaction = {
      emoji: held?.emoji === emoji ? '' : (emoji as ReactionValue),
      time: Math.max(sharedTime(), (held?.time ?? 0) + 1),
      id: hex(randomBytes(16)),
      pending: true,
    };
    const endPreview = this.reactionPreview.begin(nameOf(message), reaction);
    this.publishMessages();
    try {
      await this.serialize(() => setOwnReaction(this, requireMessage(this, message), reaction));
    } finally {
      endPreview();
      this.publishMessages();
    }
    await this.flushReactions();
  },

  /** Tells the peer of the own reactions that are new. */
  async flushReactions(this: Conversation): Promise<void> {
    if (this.closed || !this.server || !this.pendingWork().reactions.length || !(await this.canConfirm())) return;
    const waiting = () => (this.closed ? [] : this.pendingWork().reactions);
    const unsent = eachOnce(waiting, ({ reactions }) => reactions!.me!.id);
    await this.changeRuns('reactions', () => tryAll(unsent, message => sendReaction(this, message)));
  },
};

function requireMessage(chat: Conversation, ref: HistoryRef): ChatMessage {
  const message = findMessage(chat.messages, ref);
  if (!message || message.deleted) throw new Error('Сообщение уже удалено.');
  return message;
}

async function setOwnReaction(chat: Conversation, message: ChatMessage, me: OwnReaction): Promise<void> {
  const before = message.reactions?.me;
  await chat.commit([{ ...message, reactions: { ...message.reactions, me } }]);
  if (before?.pending) await removeStableEnvelopes(chat, [before.id]);
}

async function sendReaction(chat: Conversation, message: ChatMessage): Promise<void> {
  const { id, time, emoji } = message.reactions!.me!;
  if (await isLegacyRecoveryCancelled(chat.identity.publicKey, `${chat.historyKey}:reaction:${id}`)) return;
  const author = message.from === 'me' ? chat.identity.publicKey : chat.peer;
  const waiting = () => {
    const present = findMessage(chat.messages, message);
    const me = present?.reactions?.me;
    return me?.pending && me.id === id ? present : undefined;
  };
  try {
    await chat.transmit({ ...chat.packet('reaction', { messageId: message.id, author, emoji }, id), time });
    await chat.serialize(async () => {
      const present = waiting();
      if (present) await chat.commit([{ ...present, reactions: { ...present.reactions, me: { emoji, time, id } } }]);
    });
  } finally {
    // Sent, or changed again meanwhile: it never leaves a second time.
    if (!waiting()) await removeStableEnvelopes(chat, [id]);
  }
}
