/*
 * Sets, shows and sends the user's own reactions to messages. A press is shown at once from
 * memory, then committed to the history as pending, and then sent; after sending, the history gets
 * it again without the pending flag. Each press has a fresh id, which serves as packet id and
 * tells whether a reaction is still the one being sent. History changes go through the chat's
 * serial queue, while sending happens outside it, so the state is looked up again after each wait.
 */
import { sharedTime } from '@/basics/shared-time';
import { createSingleFlight } from '@/basics/single-flight';
import { eachOnce, tryAll } from '@/chat/try-all';
import { hex } from '@/core/crypto/codecs';
import { findMessage } from '@/model/messages/history-merge';
import { type ChatMessage, type HistoryRef, historyKey as nameOf } from '@/model/messages/message-records';
import { isReaction, type MessageReactions, PendingReactions, type ReactionValue } from '@/model/messages/reactions';
import { randomBytes } from '@/platform/random';
import { isLegacyRecoveryCancelled } from '@/secure/lifecycle/cancellations';
import type { ChatCore } from '../conversation/chat-core';
import { canConfirm } from '../conversation/secure-road';
import { removeStableEnvelopes } from './message-content';

type OwnReaction = NonNullable<MessageReactions['me']>;

/** The own reactions of a chat. */
export class OwnReactions {
  /** Those that the history doesn't hold yet. */
  private readonly unsaved = new PendingReactions<ChatMessage>(nameOf, (message, me) => ({
    ...message,
    reactions: { ...message.reactions, me },
  }));
  private readonly runs = createSingleFlight<void>();

  constructor(private readonly chat: ChatCore) {}

  /** The messages as people see them, with what they have pressed just now. The same list when that is nothing. */
  show(messages: readonly ChatMessage[]): readonly ChatMessage[] {
    return this.unsaved.rows(messages);
  }

  /** The same one again takes it back. Resolves when the peer has been told. */
  async react(message: HistoryRef, emoji: string): Promise<void> {
    if (!emoji || !isReaction(emoji)) throw new Error('Выберите реакцию.');
    const { chat, unsaved } = this;
    chat.assertOpen();
    const { reactions } = requireMessage(chat, message);
    // A press that is not saved yet counts before the stored one, so two quick presses of the same
    // emoji set it and take it back.
    const held = unsaved.current(nameOf(message)) ?? reactions?.me;
    // An empty emoji stands for a reaction taken back. The time always grows: if the held one has
    // 5000 and the clock says 4000, the new one gets 5001.
    const reaction: OwnReaction = {
      emoji: held?.emoji === emoji ? '' : (emoji as ReactionValue),
      time: Math.max(sharedTime(), (held?.time ?? 0) + 1),
      id: hex(randomBytes(16)),
      pending: true,
    };
    const endPreview = unsaved.begin(nameOf(message), reaction);
    chat.publishMessages();
    try {
      // The message is looked up again because it may have been changed or deleted while this
      // waited for its turn.
      await chat.serial(() => setOwnReaction(chat, requireMessage(chat, message), reaction));
    } finally {
      // After a successful commit the history shows the reaction itself; after a failure the
      // earlier one appears again.
      endPreview();
      chat.publishMessages();
    }
    await this.flushReactions();
  }

  /** Tells the peer of those that are new. */
  async flushReactions(): Promise<void> {
    const { chat } = this;
    // Whatever returns here leaves the reactions pending in the history, where a later call finds
    // them.
    if (chat.closed || !chat.server || !chat.pendingWork().reactions.length || !(await canConfirm(chat))) return;
    const waiting = () => (chat.closed ? [] : chat.pendingWork().reactions);
    // Counted by reaction id, not by message: a reaction changed during the run has a new id and
    // is a new item.
    const unsent = eachOnce(waiting, ({ reactions }) => reactions!.me!.id);
    await this.runs('', () => tryAll(unsent, message => sendReaction(chat, message)));
  }
}

function requireMessage(chat: ChatCore, ref: HistoryRef): ChatMessage {
  const message = findMessage(chat.messages, ref);
  if (!message || message.deleted) throw new Error('Сообщение уже удалено.');
  return message;
}

async function setOwnReaction(chat: ChatCore, message: ChatMessage, me: OwnReaction): Promise<void> {
  const before = message.reactions?.me;
  await chat.commit([{ ...message, reactions: { ...message.reactions, me } }]);
  // The envelope of the replaced reaction goes only after the commit. Were the commit to fail, the
  // old reaction would still be pending and need it.
  if (before?.pending) await removeStableEnvelopes(chat, [before.id]);
}

async function sendReaction(chat: ChatCore, message: ChatMessage): Promise<void> {
  const { id, time, emoji } = message.reactions!.me!;
  if (await isLegacyRecoveryCancelled(chat.identity.publicKey, `${chat.historyKey}:reaction:${id}`)) return;
  // The author travels as a key because "me" would mean the other person on the peer's device.
  const author = message.from === 'me' ? chat.identity.publicKey : chat.peer;
  const waiting = () => {
    const present = findMessage(chat.messages, message);
    const me = present?.reactions?.me;
    // Gives nothing once the message is gone, the reaction is confirmed or a newer press has taken
    // its place.
    return me?.pending && me.id === id ? present : undefined;
  };
  try {
    // The packet carries the time of the press, not of this attempt, so a late delivery doesn't
    // make an old reaction look newer.
    await chat.transmit({ ...chat.packet('reaction', { messageId: message.id, author, emoji }, id), time });
    await chat.serial(async () => {
      const present = waiting();
      // Built on the present copy, so changes made to the message during sending survive. Leaving
      // out the pending flag is what marks it as sent.
      if (present) await chat.commit([{ ...present, reactions: { ...present.reactions, me: { emoji, time, id } } }]);
    });
  } finally {
    // Sent, or changed again meanwhile: it never leaves a second time.
    if (!waiting()) await removeStableEnvelopes(chat, [id]);
  }
}
