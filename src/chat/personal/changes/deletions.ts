import { createSingleFlight } from '@/basics/single-flight';
import { tryAll } from '@/chat/try-all';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { loadHistoryDeletions, type PersonalDeletionCommand } from '@/model/messages/deletion-marks';
import type { ChatMessage } from '@/model/messages/message-records';
import { markPendingPersonalWithdrawal } from '@/model/messages/withdrawal-markers';
import { type PendingWithdrawal, parsePendingWithdrawal } from '@/model/messages/withdrawals';
import { keyValueStore } from '@/platform/key-value-store';
import { isLegacyRecoveryCancelled } from '@/secure/lifecycle/cancellations';
import type { Departures } from '../../departures';
import type { ChatCore } from '../conversation/chat-core';
import { canConfirm, chooseRoad } from '../conversation/secure-road';
import { changeMessageDeletion, keepMessageDeletion, messageDeletionKey, openCommand } from './deletion-commands';
import { sendKept } from './kept-packets';
import { type ContentOwner, type MessageContent, removeContent } from './message-content';
import { UnfinishedDeletions } from './unfinished-deletions';

/** What deleted messages still ask of the server and of the peer, and leave on this device. */
export class ConversationDeletions {
  private readonly unfinished = new UnfinishedDeletions(() =>
    ['withdraw', 'delete-all'].map(kind => `${this.chat.historyKey}:${kind}:`),
  );
  private readonly runs = createSingleFlight<void>();
  /** Nothing is left on the disk of what was deleted before this start. */
  private isWiped = false;

  constructor(
    private readonly chat: ContentOwner,
    private readonly departures: Departures<ChatMessage>,
  ) {}

  /** An own message was deleted for both sides, and that is stored. */
  noteForAll(id: string): void {
    this.unfinished.add(messageDeletionKey(this.chat, id));
  }

  /** An own message was deleted here before the server had all of it, and that is stored. */
  noteWithdrawal(id: string): void {
    this.unfinished.add(`${this.chat.historyKey}:withdraw:${id}`);
  }

  /** Carries out all that is left to do. */
  async flushMessageDeletions(): Promise<void> {
    const { chat, unfinished } = this;
    if (chat.closed || !chat.server) return;
    const steps = [() => this.wipe(), () => unfinished.workOff(key => this.finish(key))];
    await this.runs('flush', () => tryAll(steps, step => step()));
  }

  /** Removes what is stored of a message that was deleted for both sides. */
  cleanMessageDeletion(message: MessageContent): Promise<void> {
    const { chat, departures } = this;
    const { id } = message;
    return this.runs(`clean ${id}`, async () => {
      departures.queue.cancelPending(id);
      await removeContent(chat, [message]);
      // A send that still runs may leave something behind.
      if (!departures.attempts.has(id)) await changeMessageDeletion(chat, id, { cleaned: true });
    });
  }

  /** Once after a start, for the app may have been killed while it was deleting; then for what others have deleted. */
  private async wipe(): Promise<void> {
    const { chat } = this;
    const messages = chat.deletedMessages.list();
    if (this.isWiped && !messages.length) return;
    await removeContent(chat, messages);
    await chat.serial(() => chat.commit([]));
    chat.deletedMessages.forget(messages);
    this.isWiped = true;
  }

  private async finish(key: string): Promise<boolean> {
    const { chat } = this;
    chat.assertOpen();
    const stored = await keyValueStore.getItem(key);
    if (stored === null) return true;
    const id = key.slice(key.lastIndexOf(':') + 1);
    return key === messageDeletionKey(chat, id)
      ? this.finishForAll(key, openCommand(stored, id, chat.identity))
      : this.finishWithdrawal(key, parsePendingWithdrawal(decryptLocal(stored, chat.identity), id));
  }

  /** Does what is left to do, and is finished when the next look finds nothing. The command stays: it keeps the message deleted. */
  private async finishForAll(key: string, command: PersonalDeletionCommand): Promise<boolean> {
    const { chat } = this;
    const { id, pendingWithdrawal, revoked, sent, cleaned } = command;
    if (revoked && sent && cleaned) return true;
    if (await isLegacyRecoveryCancelled(chat.identity.publicKey, key)) return true;
    const clean = async () => {
      if (!cleaned) await this.cleanMessageDeletion({ id, from: 'me', attachment: true, voice: true });
    };
    const tell = async () => {
      if (!revoked) {
        if (pendingWithdrawal) await withdraw(chat, pendingWithdrawal);
        else await chat.server!.revokeFiles([id]);
        await changeMessageDeletion(chat, id, { revoked: true });
      }
      if (!sent && (await canConfirm(chat))) {
        // It was sealed for an ordinary chat, which is a secure one by now.
        const isOutdated = command.envelope && (await chooseRoad(chat)) === 'secure';
        await sendKept(chat, isOutdated ? keepMessageDeletion(chat, 'secure', id) : command);
        await changeMessageDeletion(chat, id, { sent: true });
      }
    };
    await tryAll([clean, tell], step => step());
    return false;
  }

  private async finishWithdrawal(key: string, withdrawal: PendingWithdrawal): Promise<boolean> {
    const { chat } = this;
    const { id } = withdrawal;
    const isDeleted = await loadHistoryDeletions(keyValueStore, chat.historyKey, chat.identity, [{ id, from: 'me' }]);
    // Else the app was killed as the user deleted the message: it is still there, and the peer is to have it.
    if (isDeleted.length) {
      await withdraw(chat, withdrawal);
      if (this.departures.attempts.has(id)) return false;
      await removeContent(chat, [{ id, from: 'me', attachment: true, voice: true }]);
    }
    await keyValueStore.removeItem(key);
    return true;
  }
}

/** The server drops the message, if the peer hasn't fetched it yet, and takes it no more. */
async function withdraw(chat: ChatCore, { id, room, device }: PendingWithdrawal): Promise<void> {
  await markPendingPersonalWithdrawal(chat.identity, chat.peer, id);
  chat.assertOpen();
  await chat.server!.revokePendingPersonal(chat.peer, id, room, device);
}
