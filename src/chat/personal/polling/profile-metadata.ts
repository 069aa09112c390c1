import { isRecord } from '@/basics/record-checks';
import { timePassed } from '@/basics/time-passed';
import type { PeerPresence } from '@/chat/presence-labels';
import type { Identity } from '@/core/crypto/identity';
import { type SharedContact, saveSharedContact } from '@/model/contacts/contact-list';
import type { Contact } from '@/model/contacts/contact-record';
import { loadOwnProfilePhoto } from '@/model/contacts/own-profile/photo';
import { loadSettings } from '@/model/contacts/own-profile/settings';
import {
  applyContactProfile,
  type ContactProfile,
  parseContactProfile,
  withProfile,
} from '@/model/contacts/published-profile';
import type { ServerClient } from '@/net/api/client/server-client';
import { warmMediaQualitySettings } from '../../media/quality/quality-settings';
import type { HubCore } from '../messenger/hub-core';
import { type BackgroundHub, inBackground } from './background-work';

type ProfileHub = HubCore &
  BackgroundHub & {
    readonly api?: ServerClient;
    readonly presence: ReadonlyMap<string, PeerPresence>;
    readonly visiblePeer?: string | undefined;
    wake(): void;
  };

/** So many contacts are asked about in one run, and in one request. */
const ASKED = { pause: 30_000, window: 60, batch: 20 };
/** So many chats hear of the own profile in one run, and at a time. */
const TOLD = { window: 12, atOnce: 3 };
const SUPPORT_PAUSE_MS = 900_000;

/** Names and photos, which travel beside the messages: of the contacts and of the user. Also adds the support's contact. */
export class ProfileMetadata {
  private recoveredAt = 0;
  /** Where the next contacts begin whose profiles are asked for, and those who are told of the own one. */
  private profileCursor = 0;
  private announcementCursor = 0;
  /** What contacts see of the user; nothing after a change. */
  private ownProfile: Promise<ContactProfile | undefined> | undefined;
  private supportDiscovery: { readonly name: string | undefined; readonly at: number } | undefined;

  constructor(private readonly hub: ProfileHub) {}

  /** The own name or photo may be another one now. */
  forgetOwnProfile(): void {
    this.ownProfile = undefined;
  }

  /** Looks for new names and photos of some contacts; the next run goes on with the others. */
  recoverContactProfiles(): void {
    const { hub } = this;
    const { api } = hub;
    if (hub.closed || !api || timePassed(this.recoveredAt) < ASKED.pause) return;
    inBackground(hub, 'profiles', async () => {
      this.recoveredAt = Date.now();
      const contacts = [...hub.dialogs.values()].map(({ contact }) => contact);
      const start = this.profileCursor < contacts.length ? this.profileCursor : 0;
      const asked = withShown(contacts, start, ASKED.window, ({ publicKey }) => publicKey === hub.visiblePeer);
      for (let at = 0; at < asked.length; at += ASKED.batch) {
        await recover(hub, api, asked.slice(at, at + ASKED.batch));
      }
      this.profileCursor = start + ASKED.window;
    });
  }

  /** Tells some contacts of the own name and photo; the next run goes on with the others. Each chat knows what it has sent. */
  announceProfileMetadata(): void {
    const { hub } = this;
    inBackground(hub, 'announcement', async () => {
      const profile = await this.readOwnProfile();
      const open = [...hub.dialogs.values()].filter(({ initialized }) => initialized);
      if (!profile || open.length === 0) return;
      const start = this.announcementCursor < open.length ? this.announcementCursor : 0;
      this.announcementCursor = start + TOLD.window;
      const chosen = withShown(open, start, TOLD.window, ({ contact }) => contact.publicKey === hub.visiblePeer);
      for (let at = 0; at < chosen.length; at += TOLD.atOnce) {
        const tellings = chosen.slice(at, at + TOLD.atOnce).map(async ({ conversation, contact }) => {
          // A chat that was closed meanwhile tells nobody.
          const isOnline = hub.presence.get(contact.publicKey)?.state === 'online';
          await conversation.announceProfile(profile, isOnline).catch(() => {});
        });
        await Promise.all(tellings);
      }
    });
  }

  /** Learns how photos are to be sent, and adds the contact of the support, where the server names one. */
  refreshAndroidMetadata(): void {
    const { hub } = this;
    if (hub.api && hub.identity) warmMediaQualitySettings(hub.identity.publicKey, hub.api);
    inBackground(hub, 'support', async () => {
      const { api } = hub;
      const last = this.supportDiscovery;
      const name = (await this.readOwnProfile())?.name;
      const age = last?.name === name ? Date.now() - (last?.at ?? 0) : SUPPORT_PAUSE_MS;
      if (!api || (age >= 0 && age < SUPPORT_PAUSE_MS)) return;
      const reply = await api.helpContact(name);
      const peer = isRecord(reply) && isRecord(reply.peer) ? (reply.peer as SharedContact) : undefined;
      // Saving it checks it.
      const result = peer && (await saveSharedContact(peer, () => !hub.closed && !hub.blocked.has(peer.publicKey)));
      this.supportDiscovery = { name, at: Date.now() };
      if (result === 'added') hub.wake();
    });
  }

  /** Nothing before there is a name. Read again only after a change. */
  private readOwnProfile(): Promise<ContactProfile | undefined> {
    this.ownProfile ??= readOwnProfile(this.hub.identity!).catch(failure => {
      this.ownProfile = undefined;
      throw failure;
    });
    return this.ownProfile;
  }
}

/** `size` of the items from `start` on, and the one on screen in any case. */
function withShown<Item>(
  items: readonly Item[],
  start: number,
  size: number,
  isShown: (item: Item) => boolean,
): readonly Item[] {
  const chosen = items.slice(start, start + size);
  const shown = items.find(isShown);
  return shown && !chosen.includes(shown) ? [shown, ...chosen] : chosen;
}

async function recover(hub: HubCore, api: ServerClient, contacts: readonly Contact[]): Promise<void> {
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

async function readOwnProfile(identity: Identity): Promise<ContactProfile | undefined> {
  const settings = await loadSettings();
  if (!settings) return undefined;
  const own = await loadOwnProfilePhoto(identity);
  return {
    name: settings.displayName,
    revision: Math.max(settings.profileRevision ?? 0, own?.revision ?? 0),
    previousNames: settings.profilePreviousNames ?? [],
    ...(own && { photo: own.photo }),
  };
}
