/*
 * Warms the media quality settings for the hub's identity and asks the server in the background
 * for a support contact to save. What was asked, and when, is kept on the hub, so that frequent
 * calls end early.
 */
import { isRecord } from '@/basics/record-checks';
import { type SharedContact, saveSharedContact } from '@/model/contacts/contact-list';
import { warmMediaQualitySettings } from '../../media/quality/quality-settings';
import type { Messenger } from '../messenger/messenger';
import { inBackground } from './background-work';

const SUPPORT_PAUSE_MS = 900_000;

export const androidMetadataOperations = {
  /** Learns how photos are to be sent, and adds the contact of the support, where the server names one. */
  refreshAndroidMetadata(this: Messenger): void {
    if (this.api && this.identity) warmMediaQualitySettings(this.identity.publicKey, this.api);
    inBackground(this, 'support', async () => {
      const { api, supportDiscovery: last } = this;
      const name = (await this.readOwnProfile())?.name;
      // A changed name counts as a pause that is over, so it is asked at once. A negative age,
      // after the clock was set back, asks too.
      const age = last?.name === name ? Date.now() - (last?.at ?? 0) : SUPPORT_PAUSE_MS;
      if (!api || (age >= 0 && age < SUPPORT_PAUSE_MS)) return;
      const reply = await api.helpContact(name);
      const peer = isRecord(reply) && isRecord(reply.peer) ? (reply.peer as SharedContact) : undefined;
      // Saving it checks it.
      const result = peer && (await saveSharedContact(peer, () => !this.closed && !this.blocked.has(peer.publicKey)));
      // Noted after the reply and the saving: if either throws, the next call asks again without
      // the pause.
      this.supportDiscovery = { name, at: Date.now() };
      if (result === 'added') this.wake();
    });
  },
};
