import { clearNativePeerNotifications } from '@/android/push/message-notices';
import { isRecord } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { assertPairWritable, isFirstPairing, pairState } from '@/core/storage/history/pair-state';
import type { Contact } from '@/model/contacts/contact-record';
import { reconcileContactRemovals, removeContact } from '@/model/contacts/contact-removal';
import { randomBytes } from '@/platform/random';
import type { Conversation } from '../conversation/conversation';
import type { Messenger } from './messenger';

const CALL_FIRST = 'Сначала завершите текущий звонок.';

export const contactRemovalOperations = {
  /**
   * Lets go at once of all that the hub holds of a removed contact. Resolves when the chat's running work has ended too,
   * so that none of it writes once the contact's data is being deleted.
   */
  dropRemovedPeer(this: Messenger, peer: string): Promise<void> {
    const running = this.dropped.get(peer);
    if (running) return running;
    const conversation = this.dialogs.get(peer)?.conversation;
    forgetPeer(this, peer);
    // The pairing is over. Under the same name the server would take the deletion of a later one for a repeat.
    this.deletionRequests.delete(peer);
    this.seen.forget(peer);
    this.alerts.forget(peer);
    this.callLog.forget(peer);
    this.toast.say('');
    this.timetable.askForPresence();
    const rest = finishDrop(this, conversation).finally(() => this.dropped.delete(peer));
    this.dropped.set(peer, rest);
    this.emit();
    return rest;
  },

  /** The other one has ended it: their chat goes, too. Who does so themselves knows. */
  tellOfGoneContact(this: Messenger, { publicKey: peer, name }: Contact): void {
    if (this.deleting.has(peer)) return;
    this.goneContacts.set(peer, name);
    this.saveLocal().catch(() => {});
    this.emit();
  },

  /**
   * Drops the chats whose contact was removed, or paired anew, since they were opened. The chat with somebody who was known
   * from a card alone and is a contact now is only closed, to be opened for their pairing.
   */
  dropEndedPairs(this: Messenger): void {
    const owner = this.identity!.publicKey;
    for (const { contact } of [...this.dialogs.values()]) {
      const { publicKey: peer, pairEpoch } = contact;
      try {
        assertPairWritable(owner, peer, pairEpoch);
      } catch {
        const state = pairState(owner, peer);
        const isNewlyMet = pairEpoch === undefined && state !== undefined && isFirstPairing(state);
        if (!isNewlyMet) this.dropRemovedPeer(peer).catch(() => {});
        else if (this.calls.active !== peer && this.removePeerState(peer)) this.emit();
      }
    }
    this.wake();
  },

  /** Deletes the contact for both sides. A repeated attempt is the same deletion for the server. */
  async deleteContact(this: Messenger, { publicKey: peer, testSlot, accountId }: Contact): Promise<void> {
    if (this.calls.isWith(peer)) throw new Error(CALL_FIRST);
    // Nobody else knows of a test contact.
    if (testSlot !== undefined && accountId === undefined) return removeHere(this, peer);
    if (!this.api) throw new Error('Для удаления у обоих участников подключитесь к серверу.');
    const request = this.deletionRequests.get(peer) ?? hex(randomBytes(16));
    this.deletionRequests.set(peer, request);
    this.deleting.add(peer);
    try {
      const removal = await this.api.removeContact(peer, request);
      if (hasEndedNothing(removal)) await removeHere(this, peer);
      else await reconcileContactRemovals([removal], removed => this.dropRemovedPeer(removed));
    } finally {
      this.deleting.delete(peer);
    }
    this.deletionRequests.delete(peer);
    this.wake();
  },

  /** Closes the chat of a contact who stays, with the marks and calls that are recorded. Whether there was anything. */
  removePeerState(this: Messenger, peer: string): boolean {
    if (this.calls.active === peer) throw new Error(CALL_FIRST);
    return forgetPeer(this, peer);
  },
};

/**
 * Whether the two were never contacts of each other, for the server either: the user knew them from a card alone. Noted as a
 * pairing that has ended, that would keep the two from becoming contacts by a link.
 */
function hasEndedNothing(removal: unknown): boolean {
  return isRecord(removal) && removal.active === false && removal.revision === 0;
}

async function removeHere(hub: Messenger, peer: string): Promise<void> {
  await hub.dropRemovedPeer(peer);
  await removeContact(peer);
}

async function finishDrop(hub: Messenger, conversation: Conversation | undefined): Promise<void> {
  await conversation?.closeAndWait();
  await hub.saveLocal();
}

/** Whether the hub held anything of the contact but marks and calls. */
function forgetPeer(hub: Messenger, peer: string): boolean {
  const dialog = hub.dialogs.get(peer);
  const isShown = hub.visiblePeer === peer;
  const isHeld = hub.presence.has(peer) || dialog !== undefined;

  clearNativePeerNotifications(peer);
  const isAwaited = hub.histories.forget(peer);
  const isCalled = hub.calls.forget(peer);
  hub.presence.delete(peer);
  if (dialog) {
    dialog.conversation.close();
    hub.dialogs.delete(peer);
  }
  if (isShown) hub.markRead();
  return isHeld || isAwaited || isShown || isCalled;
}
