/*
 * Holds composer texts in a recovery record until the history has them, and shows them again after
 * a restart. Keeping and discarding both go through `composerRecoveryChange`, so they work on the
 * stored value inside one storage change. Restoring takes the stored string, passes over texts of
 * another epoch, discards those already settled and gives the rest a place again. A restored text
 * is stored and sent only when the callbacks given to `recover` run.
 */
import { parseGroupMessages } from '@/model/messages/groups/group-messages';
import { parseTextMessage } from '@/model/messages/message-options';
import type { GroupMessage } from '@/model/messages/message-records';
import {
  openUnsent,
  type PendingText,
  preserveComposerText,
  readComposerTextRecovery,
  removeComposerText,
  sealedPendingTexts,
} from '@/model/messages/unsent/pending-text';
import { errorText } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import type { GroupWireReference } from '../conversation/history-record';
import { findOwnMessage } from './waiting-messages';

export const composerRecoveryOperations = {
  /** Changes the record that brings texts back that aren't in the history yet. */
  composerRecoveryChange(this: GroupConversation, change: (stored: string | null) => string | null): Promise<void> {
    return this.hub.storage.change(this.composerRecoveryKey, sealedPendingTexts(this.hub.identity, change));
  },
};

type AddressedText = GroupMessage & Required<Pick<GroupMessage, 'recipients' | 'recipientEpochs'>>;

/** Brings back the texts that were sent but not yet stored when the app ended. Never fails. */
export async function restoreComposerText(
  chat: GroupConversation,
  stored: string | null,
  hidden: readonly GroupWireReference[],
): Promise<void> {
  // Ids alone are not enough: an entry of another sender with the same id doesn't hide an own
  // text.
  const isHidden = (id: string) => hidden.some(entry => entry.id === id && entry.sender === chat.publicKey);
  try {
    for (const { binding, row } of readComposerTextRecovery(openUnsent(stored, chat.hub.identity))) {
      // The binding is the epoch under which `keepPendingText` stored the text. A text of another
      // epoch stays in the record untouched, and one that is already staged isn't shown twice.
      if (binding !== chat.epoch || chat.stagedText(row.id)) continue;
      const isSettled = findOwnMessage(chat, row.id) || isHidden(row.id);
      // A failed removal is ignored so that the remaining texts still come back; the entry left
      // behind is settled again on the next restore.
      if (isSettled) await discardPendingText(chat, row.id).catch(() => {});
      else showAgain(chat, parsePendingMessage(chat, row));
    }
  } catch (failure) {
    if (chat.closed) return;
    chat.say(errorText(failure));
  }
}

/** Keeps a text safe until the history has it. `check` fails for one that is not to be sent any more. */
export function keepPendingText(
  chat: GroupConversation,
  message: GroupMessage,
  stamp: string,
  check: () => void,
): Promise<void> {
  return preserveComposerText(
    update =>
      chat.composerRecoveryChange(stored => {
        // Runs inside the change, just before the update: a text given up while the change was
        // waiting is not written, because the throw comes first.
        check();
        return update(stored);
      }),
    chat.epoch,
    message,
    stamp,
  );
}

export function discardPendingText(chat: GroupConversation, id: string): Promise<void> {
  return removeComposerText(update => chat.composerRecoveryChange(update), chat.epoch, id);
}

function parsePendingMessage({ publicKey, epoch }: GroupCore, row: PendingText['row']): AddressedText {
  try {
    const [message] = parseGroupMessages([row], publicKey);
    // If parsing gives no message, this destructuring throws, and the catch below turns that into
    // the same readable error.
    const { id, author, authorName, authorColorIndex, senderEpoch, from, time, status } = message!;
    const { recipients, recipientEpochs, attachment, voice } = message!;
    const isText = !attachment && !voice && from === 'me' && status === 'pending' && senderEpoch === epoch;
    if (!isText || !recipients || !recipientEpochs) throw new Error('No text of a composer.');
    const name = {
      ...(authorName !== undefined && { authorName }),
      ...(authorColorIndex !== undefined && { authorColorIndex }),
    };
    // The later fields win over those of `parseTextMessage`, so the id, time and audience stay as
    // they were stored.
    return {
      ...parseTextMessage(message),
      ...{ id, author, senderEpoch, ...name, from, time, status, recipients, recipientEpochs },
    };
  } catch {
    throw new Error('Не удалось прочитать черновик. Сохранённые данные не удалены.');
  }
}

/** The text waits for the user, and holds up no other. */
function showAgain(chat: GroupConversation, message: AddressedText): void {
  // The message itself is the preset, which keeps its id, time and recipients instead of taking
  // new ones.
  const intent = chat.createOutgoing('text', message);
  intent.deferPreparationFailure();
  chat.departures.texts.recover(
    message,
    () => chat.persistOutgoing(message, intent, false),
    async () => {
      await discardPendingText(chat, message.id).catch(() => {});
      await chat.outbox.retry(message.id);
    },
    intent.cancel,
  );
}
