import { messagePresenceVisible } from '@/android/reception/reception-state';
import { assertPairWritable } from '@/core/storage/history/pair-state';
import { listContacts } from '@/model/contacts/contact-list';
import type { Contact } from '@/model/contacts/contact-record';
import { loadLocalChatMessages } from '@/model/messages/local/chat-loaders';
import type { HomeAlerts } from './home-alerts';
import type { HubCore } from './hub-core';
import { latestReceipt } from './read-marks';

const READ_AGAIN_MS = 60_000;

/** A profile without a server has no open chats: what is new in them is then counted from the disk, once. */
export class OfflineAlerts {
  /** When a history could last not be read. */
  private readonly failedReadAt = new Map<string, number>();
  private work: Promise<void> | undefined;

  constructor(private readonly hub: HubCore & { readonly alerts: HomeAlerts }) {}

  restoreOfflineHomeAlerts(): Promise<void> {
    this.work ??= this.restoreAll()
      .catch(() => {})
      .finally(() => {
        this.work = undefined;
      });
    return this.work;
  }

  private async restoreAll(): Promise<void> {
    const { hub } = this;
    const { identity } = hub;
    const isCurrent = () =>
      !hub.closed &&
      hub.identity === identity &&
      (hub.server === 'offline' || hub.server === 'unconfigured') &&
      messagePresenceVisible() &&
      !hub.calls.isCalling;
    if (!identity || !isCurrent()) return;
    for (const contact of await listContacts()) {
      if (!isCurrent()) return;
      if (!this.isMissing(contact) || this.hasJustFailed(contact)) continue;
      try {
        await this.restore(identity.publicKey, contact, isCurrent);
      } catch {
        if (isCurrent()) this.failedReadAt.set(contact.publicKey, Date.now());
      }
    }
    if (isCurrent() && hub.alerts.hasUnsaved) await hub.saveLocal();
  }

  private isMissing({ publicKey: peer }: Contact): boolean {
    const { alerts, blocked, dialogs } = this.hub;
    return !alerts.remembered(peer) && !blocked.has(peer) && !dialogs.has(peer);
  }

  private hasJustFailed({ publicKey: peer }: Contact): boolean {
    const age = Date.now() - (this.failedReadAt.get(peer) ?? Number.NEGATIVE_INFINITY);
    return age >= 0 && age < READ_AGAIN_MS;
  }

  private async restore(owner: string, contact: Contact, isCurrent: () => boolean): Promise<void> {
    const { alerts, seen } = this.hub;
    const { publicKey: peer, pairEpoch: epoch } = contact;
    assertPairWritable(owner, peer, epoch);
    const messages = await loadLocalChatMessages(peer);
    if (!isCurrent()) return;
    this.failedReadAt.delete(peer);
    if (!this.isMissing(contact)) return;
    assertPairWritable(owner, peer, epoch);
    if (seen.readAt(peer) === undefined) {
      const read = messages.filter(({ readAt, receivedAt }) => readAt || !receivedAt);
      seen.noteRead(peer, latestReceipt(read));
    }
    alerts.rememberStoredMessages(contact, messages);
    this.hub.emit();
  }
}
