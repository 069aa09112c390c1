import { isIntegerWithin } from '@/basics/record-checks';
import { validateSpecialContent } from '@/core/formats/special-content';
import { failureText } from '@/core/i18n/failure-text';
import { isFirstPairing, pairState } from '@/core/storage/history/pair-state';
import { findMessage } from '@/model/messages/history-merge';
import { parseTextMessage } from '@/model/messages/message-options';
import type { ChatMessage } from '@/model/messages/message-records';
import {
  openUnsent,
  type PendingText,
  preserveComposerText,
  readComposerTextRecovery,
  removeComposerText,
} from '@/model/messages/unsent/pending-text';
import type { Conversation } from '../conversation/conversation';
import { storeMessage } from './store-message';

/**
 * Brings back the texts that were sent but not yet stored when the app ended, for the user to send again. `deleted` names
 * messages by side and id.
 */
export async function restoreComposerText(
  chat: Conversation,
  stored: string | null,
  deleted: ReadonlySet<string>,
): Promise<void> {
  try {
    const bindings = bindingsOf(chat);
    const entries = readComposerTextRecovery(openUnsent(stored, chat.identity)).filter(({ binding }) =>
      bindings.includes(binding),
    );
    for (const { binding, row } of entries) {
      if (chat.stagedText(row.id)) continue;
      const isSettled = findMessage(chat.messages, { from: 'me', id: row.id }) || deleted.has(`me:${row.id}`);
      if (isSettled) await forgetPendingText(chat, row.id, binding);
      else showAgain(chat, parsePendingMessage(chat, row), binding);
    }
  } catch (error) {
    if (!chat.closed) chat.hooks.error(failureText(error));
  }
}

/** Keeps a text safe until the history has it. Fails for one that is no longer shown. */
export function keepPendingText(chat: Conversation, message: ChatMessage, stamp: string): Promise<void> {
  return preserveComposerText(
    update =>
      chat.composerRecoveryChange(stored => {
        chat.assertOpen();
        if (!chat.stagedText(message.id)) throw new Error('Отправка отменена.');
        return update(stored);
      }),
    bindingOf(chat),
    message,
    stamp,
  );
}

/** A text that is left there all the same goes at the next start. */
export async function forgetPendingText(chat: Conversation, id: string, binding?: string): Promise<void> {
  await discardPendingText(chat, id, binding).catch(() => {});
}

export function discardPendingText(chat: Conversation, id: string, binding = bindingOf(chat)): Promise<void> {
  return removeComposerText(update => chat.composerRecoveryChange(update), binding, id);
}

/** Forgets a text that the user doesn't want to send any more, in whatever state of the chat it was written. */
export async function dropPendingText(chat: Conversation, id: string): Promise<void> {
  for (const binding of bindingsOf(chat)) await discardPendingText(chat, id, binding);
}

/** A text is only sent in the state of the chat in which it was written: not after a new pairing. */
function bindingOf({ mode, pairGeneration = '' }: Conversation): string {
  return `${mode}:${pairGeneration}`;
}

/** What was written to somebody who was known from a card alone waits for the first pairing with them. */
function bindingsOf(chat: Conversation): string[] {
  const state = pairState(chat.identity.publicKey, chat.peer);
  return state && isFirstPairing(state) ? [bindingOf(chat), `${chat.mode}:`] : [bindingOf(chat)];
}

function parsePendingMessage(chat: Conversation, row: PendingText['row']): ChatMessage {
  try {
    const { from, status, time } = row as Partial<ChatMessage>;
    const content = parseTextMessage(row, [chat.identity.publicKey, chat.peer]);
    validateSpecialContent(content, 'text');
    if (from !== 'me' || status !== 'pending' || !isIntegerWithin(time, 1)) throw new Error('No pending text.');
    if (content.statusStory || content.profileCover) throw new Error('No text of a composer.');
    return { id: row.id, ...content, from, time, status };
  } catch {
    throw new Error('Не удалось прочитать черновик. Сохранённые данные не удалены.');
  }
}

function showAgain(chat: Conversation, message: ChatMessage, binding: string): void {
  const intent = chat.places.take('text', message);
  intent.deferPreparationFailure();
  chat.departures.texts.recover(
    message,
    () => chat.places.store(intent, false, check => storeMessage(chat, message, check)),
    async () => {
      await forgetPendingText(chat, message.id, binding);
      await chat.retry(message.id);
    },
    () => intent.cancel(),
  );
}
