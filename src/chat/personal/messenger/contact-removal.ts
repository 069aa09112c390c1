import { clearNativePeerNotifications } from '@/android/push/message-notices';
import { isRecord } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { assertPairWritable, isFirstPairing, pairState } from '@/core/storage/history/pair-state';
import type { Contact } from '@/model/contacts/contact-record';
import { reconcileContactRemovals, removeContact } from '@/model/contacts/ended-pairings';
import { randomBytes } from '@/platform/random';
import type { Conversation } from '../conversation/conversation';
import type { HubCore } from './hub-core';
import type { LocalRecord } from './local-record-format';
import type { Messenger } from './messenger';

const CALL_FIRST = 'Сначала завершите текущий звонок.';

/** The parts that keep something of a contact, and what else has to hear of it. */
type RemovingHub = HubCore &
  Pick<Messenger, 'api' | 'dialogs' | 'presence' | 'visiblePeer' | 'histories' | 'alerts' | 'timetable' | 'toast'> & {
    wake(): void;
  };

/** Lets go of contacts: of whom the user deletes, who has ended the contact, and whose chat is closed alone. */
export class ContactRemoval {
  /** The names of those who have ended the contact, which took the chat along: until the user has seen it, or met them anew. */
  private gone = new Map<string, string>();
  /** Removals that are running. */
  private readonly dropped = new Map<string, Promise<void>>();
  /** The server's name for each deletion that it has not confirmed yet. */
  private readonly requests = new Map<string, string>();
  /** Whom the user is deleting now. */
  private readonly deleting = new Set<string>();

  constructor(private readonly hub: RemovingHub) {}

  load({ goneContacts }: Pick<LocalRecord, 'goneContacts'>): void {
    this.gone = goneContacts;
  }

  record(): Pick<LocalRecord, 'goneContacts'> {
    return { goneContacts: new Map(this.gone) };
  }

  /** Who has ended the contact, as far as the user hasn't seen that yet. */
  get goneNames(): readonly string[] {
    return [...this.gone.values()];
  }

  /** The other one has ended it: their chat goes, too. Who does so themselves knows. */
  tellOfGone({ publicKey: peer, name }: Contact): void {
    if (this.deleting.has(peer)) return;
    this.gone.set(peer, name);
    this.hub.saveLocal().catch(() => {});
    this.hub.emit();
  }

  /** The user has seen who has gone. */
  dismissGone(): void {
    this.gone.clear();
    this.hub.saveLocal().catch(() => {});
    this.hub.emit();
  }

  /** The two are contacts again. */
  welcome(peer: string): void {
    if (this.gone.delete(peer)) this.hub.saveLocal().catch(() => {});
  }

  /** Deletes the contact for both sides. A repeated attempt is the same deletion for the server. */
  async deleteContact({ publicKey: peer, testSlot, accountId }: Contact): Promise<void> {
    const { api, calls } = this.hub;
    if (calls.isWith(peer)) throw new Error(CALL_FIRST);
    // Nobody else knows of a test contact.
    if (testSlot !== undefined && accountId === undefined) return this.removeHere(peer);
    if (!api) throw new Error('Для удаления у обоих участников подключитесь к серверу.');
    const request = this.requests.get(peer) ?? hex(randomBytes(16));
    this.requests.set(peer, request);
    this.deleting.add(peer);
    try {
      const removal = await api.removeContact(peer, request);
      if (hasEndedNothing(removal)) await this.removeHere(peer);
      else await reconcileContactRemovals([removal], removed => this.dropRemovedPeer(removed));
    } finally {
      this.deleting.delete(peer);
    }
    this.requests.delete(peer);
    this.hub.wake();
  }

  /**
   * Lets go at once of all that the hub holds of a removed contact. Resolves when the chat's running work has ended too,
   * so that none of it writes once the contact's data is being deleted.
   */
  dropRemovedPeer(peer: string): Promise<void> {
    const running = this.dropped.get(peer);
    if (running !== undefined) return running;
    const { hub } = this;
    const conversation = hub.dialogs.get(peer)?.conversation;
    this.letGo(peer);
    for (const part of [hub.callLog, hub.seen, hub.alerts]) part.forget(peer);
    // The pairing is over. Under the same name the server would take the deletion of a later one for a repeat.
    this.requests.delete(peer);
    hub.toast.say('');
    hub.timetable.askForPresence();
    const rest = this.finishDrop(conversation).finally(() => this.dropped.delete(peer));
    this.dropped.set(peer, rest);
    hub.emit();
    return rest;
  }

  /**
   * Drops the chats whose contact was removed, or paired anew, since they were opened. The chat with somebody who was known
   * from a card alone and is a contact now is only closed, to be opened for their pairing.
   */
  dropEndedPairs(): void {
    const { hub } = this;
    const owner = hub.identity!.publicKey;
    for (const { contact } of [...hub.dialogs.values()]) {
      const { publicKey: peer, pairEpoch } = contact;
      try {
        assertPairWritable(owner, peer, pairEpoch);
      } catch {
        const state = pairState(owner, peer);
        const isNewlyMet = pairEpoch === undefined && state !== undefined && isFirstPairing(state);
        if (!isNewlyMet) this.dropRemovedPeer(peer).catch(() => {});
        else if (hub.calls.active !== peer && this.removePeerState(peer)) hub.emit();
      }
    }
    hub.wake();
  }

  /** Closes the chat of a contact who stays, with the marks and calls that are recorded. Whether there was anything. */
  removePeerState(peer: string): boolean {
    if (this.hub.calls.active === peer) throw new Error(CALL_FIRST);
    return this.letGo(peer);
  }

  private async removeHere(peer: string): Promise<void> {
    await this.dropRemovedPeer(peer);
    await removeContact(peer);
  }

  private async finishDrop(conversation: Conversation | undefined): Promise<void> {
    await conversation?.closeAndWait();
    await this.hub.saveLocal();
  }

  /** Whether the hub held anything of the contact but marks and calls. */
  private letGo(peer: string): boolean {
    const { hub } = this;
    const dialog = hub.dialogs.get(peer);
    const isShown = hub.visiblePeer === peer;
    clearNativePeerNotifications(peer);
    const isAwaited = hub.histories.forget(peer);
    const isCalled = hub.calls.forget(peer);
    const isKnown = hub.presence.delete(peer);
    dialog?.conversation.close();
    hub.dialogs.delete(peer);
    if (isShown) hub.visiblePeer = undefined;
    return dialog !== undefined || isKnown || isAwaited || isShown || isCalled;
  }
}

/**
 * Whether the two were never contacts of each other, for the server either: the user knew them from a card alone. Noted as a
 * pairing that has ended, that would keep the two from becoming contacts by a link.
 */
function hasEndedNothing(removal: unknown): boolean {
  return isRecord(removal) && removal.active === false && removal.revision === 0;
}
