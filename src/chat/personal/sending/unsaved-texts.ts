import { isIntegerWithin } from '@/basics/record-checks';
import { validateSpecialContent } from '@/core/formats/special-content';
import { failureText } from '@/core/i18n/failure-text';
import { isFirstPairing, pairState } from '@/core/storage/history/pair-state';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { findMessage } from '@/model/messages/history-merge';
import { parseTextMessage } from '@/model/messages/message-options';
import type { ChatMessage } from '@/model/messages/message-records';
import { composerDraftKey } from '@/model/messages/unsent/drafts';
import {
  openUnsent,
  type PendingText,
  pendingTextKey,
  preserveComposerText,
  readComposerTextRecovery,
  removeComposerText,
  sealedPendingTexts,
} from '@/model/messages/unsent/pending-text';
import type { Departures } from '../../departures';
import type { ChatCore } from '../conversation/chat-core';
import type { Outbox } from './outbox';
import type { OutgoingPlaces } from './outgoing-places';
import { storeMessage } from './store-message';

/** Keeps texts from the moment in which people have sent them until the history has them, for the next run of the app. */
export class UnsavedTexts {
  constructor(
    private readonly chat: ChatCore,
    private readonly departures: Departures<ChatMessage>,
    private readonly places: OutgoingPlaces,
    private readonly outbox: Outbox,
  ) {}

  /** Where they are stored. */
  get composerRecoveryKey(): string {
    const { identity, peer } = this.chat;
    return pendingTextKey(composerDraftKey({ owner: identity.publicKey, target: `personal:${peer}` }));
  }

  /** Fails for a text that is no longer shown. */
  keep(message: ChatMessage, stamp: string): Promise<void> {
    const update = (change: (stored: string | null) => string | null) =>
      this.composerRecoveryChange(stored => {
        this.chat.assertOpen();
        if (!this.departures.isStaged(message.id)) throw new Error('Отправка отменена.');
        return change(stored);
      });
    return preserveComposerText(update, bindingOf(this.chat), message, stamp);
  }

  forget(id: string): Promise<void> {
    return removeComposerText(update => this.composerRecoveryChange(update), bindingsOf(this.chat), id);
  }

  /** Forgets all of them, also those of an earlier pairing. */
  clear(): Promise<void> {
    return this.composerRecoveryChange(() => {
      this.chat.assertOpen();
      return null;
    });
  }

  /** What `restoreComposerText` takes; null when there is nothing. */
  read(): Promise<string | null> {
    return socialLetterStorage.get(this.composerRecoveryKey);
  }

  /**
   * Brings back the texts that were sent but not yet stored when the app ended, for the user to send again. `deleted` names
   * messages by side and id.
   */
  async restoreComposerText(stored: string, deleted: ReadonlySet<string>): Promise<void> {
    const { chat } = this;
    try {
      const bindings = bindingsOf(chat);
      for (const { binding, row } of readComposerTextRecovery(openUnsent(stored, chat.identity))) {
        if (!bindings.includes(binding) || this.departures.isStaged(row.id)) continue;
        const isSettled = findMessage(chat.messages, { from: 'me', id: row.id }) || deleted.has(`me:${row.id}`);
        if (isSettled) await this.forget(row.id).catch(() => {});
        else this.showAgain(parsePendingMessage(chat, row));
      }
    } catch (error) {
      if (!chat.closed) chat.hooks.error(failureText(error));
    }
  }

  /** The text waits for the user, and holds up no other. */
  private showAgain(message: ChatMessage): void {
    const { chat, places, outbox } = this;
    const intent = places.reserveOutgoingLane('text', message);
    intent.deferPreparationFailure();
    this.departures.texts.recover(
      message,
      () => places.store(intent, false, check => storeMessage(chat, message, check)),
      async () => {
        await this.forget(message.id).catch(() => {});
        await outbox.retry(message.id);
      },
      intent.cancel,
    );
  }

  private composerRecoveryChange(update: (texts: string | null) => string | null): Promise<void> {
    return socialLetterStorage.change(this.composerRecoveryKey, sealedPendingTexts(this.chat.identity, update));
  }
}

/** A text is only sent in the state of the chat in which it was written: not after a new pairing. */
function bindingOf({ mode, pairGeneration = '' }: ChatCore): string {
  return `${mode}:${pairGeneration}`;
}

/** What was written to somebody who was known from a card alone waits for the first pairing with them. */
function bindingsOf(chat: ChatCore): string[] {
  const state = pairState(chat.identity.publicKey, chat.peer);
  return state && isFirstPairing(state) ? [bindingOf(chat), `${chat.mode}:`] : [bindingOf(chat)];
}

function parsePendingMessage({ identity, peer }: ChatCore, row: PendingText['row']): ChatMessage {
  try {
    const { from, status, time } = row as Partial<ChatMessage>;
    const content = parseTextMessage(row, [identity.publicKey, peer]);
    validateSpecialContent(content, 'text');
    if (from !== 'me' || status !== 'pending' || !isIntegerWithin(time, 1)) throw new Error('No pending text.');
    if (content.statusStory || content.profileCover) throw new Error('No text of a composer.');
    return { id: row.id, ...content, from, time, status };
  } catch {
    throw new Error('Не удалось прочитать черновик. Сохранённые данные не удалены.');
  }
}
