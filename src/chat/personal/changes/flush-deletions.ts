import { tryAll } from '@/chat/try-all';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { loadHistoryDeletions, type PersonalDeletionCommand } from '@/model/messages/deletion-marks';
import { markPendingPersonalWithdrawal } from '@/model/messages/withdrawal-markers';
import { type PendingWithdrawal, parsePendingWithdrawal } from '@/model/messages/withdrawals';
import { keyValueStore } from '@/platform/key-value-store';
import { isLegacyRecoveryCancelled } from '@/secure/lifecycle/cancellations';
import type { Conversation } from '../conversation/conversation';
import { canConfirm, chooseRoad } from '../conversation/secure-road';
import {
  changeMessageDeletion,
  cleanMessageDeletion,
  keepMessageDeletion,
  messageDeletionKey,
  openCommand,
} from './delete-for-all';
import { sendKept } from './kept-packets';
import { removeContent } from './message-content';

export const flushDeletionsOperations = {
  /** Carries out what deleted messages still ask of the server and of the peer. */
  async flushMessageDeletions(this: Conversation): Promise<void> {
    if (this.closed || !this.server) return;
    const steps = [() => wipeDeleted(this), () => this.messageDeletions.workOff(key => finishDeletion(this, key))];
    await this.changeRuns('message deletions', () => tryAll(steps, step => step()));
  },

  wakeMessageDeletions(this: Conversation): void {
    this.flushMessageDeletions().catch(() => {});
  },
};

/** Once after a start, for the app may have been killed while it was deleting; then for what others have deleted. */
async function wipeDeleted(chat: Conversation): Promise<void> {
  const messages = chat.deletedMessages.list();
  if (chat.isWiped && !messages.length) return;
  await removeContent(chat, messages);
  await chat.serialize(() => chat.commit([]));
  chat.deletedMessages.forget(messages);
  chat.isWiped = true;
}

async function finishDeletion(chat: Conversation, key: string): Promise<boolean> {
  chat.assertOpen();
  const stored = await keyValueStore.getItem(key);
  if (stored === null) return true;
  const id = key.slice(key.lastIndexOf(':') + 1);
  return key === messageDeletionKey(chat, id)
    ? finishDeletionForAll(chat, key, openCommand(stored, id, chat.identity))
    : finishWithdrawal(chat, key, parsePendingWithdrawal(decryptLocal(stored, chat.identity), id));
}

/** Does what is left to do, and is finished when the next look finds nothing. The command stays: it keeps the message deleted. */
async function finishDeletionForAll(
  chat: Conversation,
  key: string,
  command: PersonalDeletionCommand,
): Promise<boolean> {
  const { id, pendingWithdrawal, revoked, sent, cleaned } = command;
  if (revoked && sent && cleaned) return true;
  if (await isLegacyRecoveryCancelled(chat.identity.publicKey, key)) return true;
  const clean = async () => {
    if (!cleaned) await cleanMessageDeletion(chat, { id, from: 'me', attachment: true, voice: true });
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

async function finishWithdrawal(chat: Conversation, key: string, withdrawal: PendingWithdrawal): Promise<boolean> {
  const { id } = withdrawal;
  const isDeleted = await loadHistoryDeletions(keyValueStore, chat.historyKey, chat.identity, [{ id, from: 'me' }]);
  // Else the app was killed as the user deleted the message: it is still there, and the peer is to have it.
  if (isDeleted.length) {
    await withdraw(chat, withdrawal);
    if (chat.departures.attempts.has(id)) return false;
    await removeContent(chat, [{ id, from: 'me', attachment: true, voice: true }]);
  }
  await keyValueStore.removeItem(key);
  return true;
}

/** The server drops the message, if the peer hasn't fetched it yet, and takes it no more. */
async function withdraw(chat: Conversation, { id, room, device }: PendingWithdrawal): Promise<void> {
  await markPendingPersonalWithdrawal(chat.identity, chat.peer, id);
  chat.assertOpen();
  await chat.server!.revokePendingPersonal(chat.peer, id, room, device);
}
