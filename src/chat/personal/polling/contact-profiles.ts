import { isRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import type { Contact } from '@/model/contacts/contact-record';
import { applyContactProfile, parseContactProfile, withProfile } from '@/model/contacts/published-profile';
import type { ServerClient } from '@/net/api/client/server-client';
import type { Messenger } from '../messenger/messenger';
import { inBackground } from './background-work';

const PAUSE_MS = 30_000;
/** So many contacts are asked about in one run, and in one request. */
const WINDOW = 60;
const BATCH = 20;

export const contactProfilesOperations = {
  /** Looks for new names and photos of some contacts; the next run goes on with the others. */
  recoverContactProfiles(this: Messenger): void {
    const { api } = this;
    if (this.closed || !api || Math.abs(Date.now() - this.profileRecoveryAt) < PAUSE_MS) return;
    inBackground(this, 'profiles', async () => {
      this.profileRecoveryAt = Date.now();
      const contacts = [...this.dialogs.values()].map(({ contact }) => contact);
      const start = this.profileCursor < contacts.length ? this.profileCursor : 0;
      const asked = withShown(contacts, start, WINDOW, ({ publicKey }) => publicKey === this.visiblePeer);
      for (let at = 0; at < asked.length; at += BATCH) await recover(this, api, asked.slice(at, at + BATCH));
      this.profileCursor = start + WINDOW;
    });
  },
};

/** `size` of the items from `start` on, and the one on screen in any case. */
export function withShown<Item>(
  items: readonly Item[],
  start: number,
  size: number,
  isShown: (item: Item) => boolean,
): readonly Item[] {
  const chosen = items.slice(start, start + size);
  const shown = items.find(isShown);
  return shown && !chosen.includes(shown) ? [shown, ...chosen] : chosen;
}

async function recover(hub: Messenger, api: ServerClient, contacts: readonly Contact[]): Promise<void> {
  const queries = contacts.map(contact => ({
    peer: contact.publicKey,
    pairEpoch: contact.pairEpoch,
    revision: heldRevision(contact),
  }));
  const reply = await api.contactProfiles(queries);
  const items = isRecord(reply) && Array.isArray(reply.items) ? reply.items : [];
  for (const contact of contacts) {
    const item = items.find(each => isRecord(each) && each.peer === contact.publicKey);
    if (hub.closed) return;
    if (item) await apply(hub.identity!, contact, item.profile);
  }
}

/** One profile that can't be used, perhaps for a clock that runs ahead, must not keep back those of the others. */
async function apply({ publicKey }: Identity, contact: Contact, profile: unknown): Promise<void> {
  try {
    const published = parseContactProfile(profile);
    if (withProfile(contact, published) === contact) return;
    await applyContactProfile(contact.publicKey, published, contact.pairEpoch, owner => owner === publicKey);
  } catch {}
}

/** -1 asks for the whole profile: the device lacks the photo, or has lost it. */
function heldRevision({ photo, profilePhoto, profilePhotoRevision, profileRevision }: Contact): number {
  const isWhole = profilePhoto !== undefined && (photo || profilePhoto === '');
  return isWhole ? (profilePhotoRevision ?? profileRevision ?? -1) : -1;
}
