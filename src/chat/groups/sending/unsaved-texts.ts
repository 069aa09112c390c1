/*
 * Keeps a recovery record of composer texts beside the history, so that a text survives the app
 * ending before the history has it. `keep` writes a text into the record and `forget` takes it
 * out. At the next start the result of `read` goes to `restoreComposerText`, which drops what is
 * settled and shows the rest again through the departures. From there a retry by the user puts the
 * text into the history and sends it.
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
import type { Departures } from '../../departures';
import { errorText } from '../conversation/errors';
import type { GroupCore } from '../conversation/group-core';
import type { GroupWireReference } from '../conversation/history-record';
import { membershipKeys } from '../conversation/membership-keys';
import type { GroupOutbox } from './outbox';
import type { OutgoingPlaces } from './outgoing-places';
import { findOwnMessage } from './waiting-messages';

type AddressedText = GroupMessage & Required<Pick<GroupMessage, 'recipients' | 'recipientEpochs'>>;

/** Keeps texts from the moment in which people have sent them until the history has them, for the next run of the app. */
export class UnsavedTexts {
  /**
   * Set after the first restore, even a failed one, so it isn't repeated in this run.
   */
  private isRestored = false;

  constructor(
    private readonly chat: GroupCore,
    private readonly departures: Departures<GroupMessage>,
    private readonly places: OutgoingPlaces,
    private readonly outbox: GroupOutbox,
  ) {}

  /** Where they are stored. */
  get composerRecoveryKey(): string {
    // The key depends on the epoch, so another membership in the same group has its own record.
    const { publicKey, summary, epoch } = this.chat;
    return membershipKeys(publicKey, summary.id, epoch).unsavedTexts;
  }

  /** `check` fails for a text that is not to be sent any more. */
  keep(message: GroupMessage, stamp: string, check: () => void): Promise<void> {
    return preserveComposerText(
      update =>
        this.composerRecoveryChange(stored => {
          // Runs inside the change, just before the update: a text withdrawn while the storage was
          // busy is not written.
          check();
          return update(stored);
        }),
      this.chat.epoch,
      message,
      stamp,
    );
  }

  /** All of them without `messageId`. */
  forget(messageId?: string): Promise<void> {
    return removeComposerText(update => this.composerRecoveryChange(update), [this.chat.epoch], messageId);
  }

  /** What `restoreComposerText` takes; nothing once it has, and where nothing can be sent. */
  async read(): Promise<string | null | undefined> {
    const { hub, readOnly } = this.chat;
    // `undefined` means that there is nothing to do, unlike a `null` from the storage, which
    // `restoreComposerText` accepts.
    return this.isRestored || readOnly ? undefined : hub.storage.get(this.composerRecoveryKey);
  }

  /** Brings back the texts that were sent but not yet stored when the app ended. Never fails. */
  async restoreComposerText(stored: string | null, hidden: readonly GroupWireReference[]): Promise<void> {
    const { chat } = this;
    const isHidden = (id: string) => hidden.some(entry => entry.id === id && entry.sender === chat.publicKey);
    try {
      for (const { binding, row } of readComposerTextRecovery(openUnsent(stored, chat.hub.identity))) {
        // Skips texts of another membership and those that are already on their way in this run.
        if (binding !== chat.epoch || this.departures.isStaged(row.id)) continue;
        // The app may have ended after the history took the text but before the record was
        // cleared. Showing it again would double it.
        const isSettled = findOwnMessage(chat, row.id) || isHidden(row.id);
        if (isSettled) await this.forget(row.id).catch(() => {});
        else this.showAgain(parsePendingMessage(chat, row));
      }
    } catch (failure) {
      if (!chat.closed) chat.say(errorText(failure));
    }
    this.isRestored = true;
  }

  /** The text waits for the user, and holds up no other. */
  private showAgain(message: AddressedText): void {
    const { places, outbox } = this;
    const intent = places.createOutgoing('text', message);
    // Must precede `recover`, as the text is only shown for now and nobody has asked to send it.
    intent.deferPreparationFailure();
    this.departures.texts.recover(
      message,
      () => places.persistOutgoing(message, intent, false),
      async () => {
        // A record that can't be removed doesn't stop the sending; the next start finds the
        // message in the history and tries the removal again.
        await this.forget(message.id).catch(() => {});
        await outbox.retry(message.id);
      },
      intent.cancel,
    );
  }

  private composerRecoveryChange(update: (texts: string | null) => string | null): Promise<void> {
    const { hub } = this.chat;
    // `update` works on what is stored at that moment, not on a copy read earlier.
    return hub.storage.change(this.composerRecoveryKey, sealedPendingTexts(hub.identity, update));
  }
}

function parsePendingMessage({ publicKey, epoch }: GroupCore, row: PendingText['row']): AddressedText {
  try {
    const [message] = parseGroupMessages([row], publicKey);
    // If parsing gives no message, this line throws, and the `catch` below turns it into the same
    // error as any other bad row.
    const { id, author, authorName, authorColorIndex, senderEpoch, from, time, status } = message!;
    const { recipients, recipientEpochs, attachment, voice } = message!;
    const isText = !attachment && !voice && from === 'me' && status === 'pending' && senderEpoch === epoch;
    // A row with a file or voice, from somebody else, not pending or of another epoch is refused.
    if (!isText || !recipients || !recipientEpochs) throw new Error('No text of a composer.');
    const name = {
      ...(authorName !== undefined && { authorName }),
      ...(authorColorIndex !== undefined && { authorColorIndex }),
    };
    // The checked fields come last and win over those of `parseTextMessage`.
    return {
      ...parseTextMessage(message),
      ...{ id, author, senderEpoch, ...name, from, time, status, recipients, recipientEpochs },
    };
  } catch {
    throw new Error('Не удалось прочитать черновик. Сохранённые данные не удалены.');
  }
}
