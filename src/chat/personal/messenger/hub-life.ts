import { registerNativeReceptionWork } from '@/android/reception/reception-work';
import { closeQualityAccess } from '@/calls/quality/quality-access';
import { systemCalls } from '@/calls/state/system-calls';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { loadPairStates, watchPairChanges } from '@/core/storage/history/pair-state';
import { watchGoneContacts } from '@/model/contacts/ended-pairings';
import { chatsImported } from '@/model/messages/local/imported-chats';
import { watchMessengerLifecycle } from '@/net/events/messenger-lifecycle';
import { watchLeaving } from '@/platform/app-leaving';
import { closeSecureChats, synchronizeSecureChats } from '@/secure/protocol/chat/synchronizing';
import { readBlockedContacts } from './blocked-contacts';
import { readLocalRecord } from './local-record';
import type { Messenger } from './messenger';

export const hubLifeOperations = {
  /**
   * Reads what the home screen shows, which takes no history, and begins to receive. A hub that was closed meanwhile, or
   * that can't read what it knew, begins nothing.
   */
  async start(this: Messenger): Promise<void> {
    const identity = await getIdentity();
    const [blocked, record] = await Promise.all([
      readBlockedContacts(),
      readLocalRecord(identity),
      // Whatever is recorded or sent of a contact belongs to one pairing.
      loadPairStates(identity.publicKey),
    ]);
    if (this.closed) return;
    for (const part of [this.seen, this.alerts, this.callLog, this.removal, this.savedRecord]) part.load(record);
    this.replaceBlocklist(new Set(blocked.map(({ publicKey }) => publicKey)));
    this.identity = identity;
    this.system = systemCalls(this);
    this.watches.push(
      watchPairChanges(() => this.removal.dropEndedPairs()),
      watchGoneContacts(contact => this.removal.tellOfGone(contact)),
      chatsImported.add(() => {
        for (const { conversation, initialized } of this.dialogs.values()) {
          if (initialized) conversation.syncImportedHistory().catch(() => {});
        }
      }),
      registerNativeReceptionWork(context => this.receiveNativeWake(context), 'transport'),
      registerNativeReceptionWork(() => acknowledgeSignals(this), 'notification'),
      registerNativeReceptionWork(() => receiveMessages(this), 'message'),
      watchLeaving(() => {
        const { active } = this.calls;
        if (active !== undefined) this.dialogs.get(active)?.conversation.calls.leave();
      }),
      watchMessengerLifecycle({ wake: () => this.wake(), inbox: topic => this.wakeInbox(topic) }),
    );
    this.emit();
    void this.poll();
  },

  /** For good: the next profile, or the same one again, gets a new hub. */
  close(this: Messenger): void {
    // The secure chats of the profile may belong to the next hub already.
    if (this.closed) return;
    this.closed = true;
    this.calls.interrupt();
    if (this.identity) closeSecureChats(this.identity.publicKey);
    for (const end of this.watches) end();
    this.system?.close();
    this.endTimer();
    this.incoming.close();
    this.nextReception = undefined;
    this.histories.close();
    closeQualityAccess(this.api);
    this.api?.close();
    for (const { conversation } of this.dialogs.values()) conversation.close();
  },
};

async function acknowledgeSignals(hub: Messenger): Promise<'retry' | undefined> {
  await hub.drainCandidateAcks();
  return hub.incoming.hasSignalAcks() ? 'retry' : undefined;
}

/** Every message that waits for its history is delivered before the phone may sleep again. */
async function receiveMessages(hub: Messenger): Promise<void> {
  const histories = hub.histories.hydrateDialogs();
  if (histories !== undefined) {
    await histories;
    if (!hub.closed) await hub.receiveNativeWake();
  }
  await hub.incoming.drainMessages();
  if (hub.identity) await synchronizeSecureChats(hub.identity.publicKey);
}
