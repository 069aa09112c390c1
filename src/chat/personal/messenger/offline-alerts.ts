import { messagePresenceVisible } from '@/android/reception/reception-state';
import { assertPairWritable } from '@/core/storage/history/pair-state';
import { listContacts } from '@/model/contacts/contact-list';
import type { Contact } from '@/model/contacts/contact-record';
import { loadLocalChatMessages } from '@/model/messages/local/chat-loaders';
import type { Messenger } from './messenger';
import { latestReceipt } from './read-marks';

const READ_AGAIN_MS = 60_000;

export const offlineAlertsOperations = {
  /** Without a server no chat is opened: what is new in them is then counted from the disk, once. */
  restoreOfflineHomeAlerts(this: Messenger): Promise<void> {
    this.offlineAlertsWork ??= restoreAll(this)
      .catch(() => {})
      .finally(() => {
        this.offlineAlertsWork = undefined;
      });
    return this.offlineAlertsWork;
  },
};

async function restoreAll(hub: Messenger): Promise<void> {
  const { identity } = hub;
  const isCurrent = () =>
    !hub.closed &&
    hub.identity === identity &&
    (hub.server === 'offline' || hub.server === 'unconfigured') &&
    messagePresenceVisible() &&
    !hub.active &&
    !hub.upgrading;
  if (!identity || !isCurrent()) return;
  for (const contact of await listContacts()) {
    if (!isCurrent()) return;
    if (!isMissing(hub, contact) || hasJustFailed(hub, contact)) continue;
    try {
      await restore(hub, identity.publicKey, contact, isCurrent);
    } catch {
      if (isCurrent()) hub.failedHomeAlertsReadAt.set(contact.publicKey, Date.now());
    }
  }
  if (isCurrent() && hub.savedHomeAlertsRevision < hub.homeAlertsRevision) await hub.saveLocal();
}

function isMissing(hub: Messenger, { publicKey: peer }: Contact): boolean {
  return !hub.homeMessageAlerts.has(peer) && !hub.blocked.has(peer) && !hub.dialogs.get(peer)?.initialized;
}

function hasJustFailed(hub: Messenger, { publicKey: peer }: Contact): boolean {
  const age = Date.now() - (hub.failedHomeAlertsReadAt.get(peer) ?? Number.NEGATIVE_INFINITY);
  return age >= 0 && age < READ_AGAIN_MS;
}

async function restore(hub: Messenger, owner: string, contact: Contact, isCurrent: () => boolean): Promise<void> {
  const { publicKey: peer, pairEpoch: epoch } = contact;
  assertPairWritable(owner, peer, epoch);
  const messages = await loadLocalChatMessages(peer);
  if (!isCurrent()) return;
  hub.failedHomeAlertsReadAt.delete(peer);
  if (!isMissing(hub, contact)) return;
  assertPairWritable(owner, peer, epoch);
  if (!hub.reads.has(peer)) {
    const read = messages.filter(({ readAt, receivedAt }) => readAt || !receivedAt);
    hub.reads.set(peer, latestReceipt(read));
  }
  hub.homeMessageAlerts.set(peer, { ...hub.messageHomeAlerts(peer, messages, true), epoch });
  hub.homeAlertsRevision++;
  hub.emit();
}
