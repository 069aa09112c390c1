import { messagePresenceVisible } from '@/android/reception/reception-state';
import { maintainQualityAccess } from '@/calls/quality/quality-access';
import { liveCall } from '@/calls/state/call-state';
import { pairEpoch } from '@/core/storage/history/pair-state';
import { watchAccountChanges } from '@/model/contacts/account-listeners';
import { listContacts } from '@/model/contacts/contact-list';
import type { Contact } from '@/model/contacts/contact-record';
import { reconcileContactRemovals } from '@/model/contacts/ended-pairings';
import { sameRecord } from '@/model/messages/history-lists';
import { accessClient, loadAccess } from '@/net/api/access/access-client';
import type { ServerClient } from '@/net/api/client/server-client';
import { nativeReceptionTrace } from '@/net/events/reception-trace';
import type { ServerEvent } from '@/net/events/server-events';
import { mediaV2Runtime } from '../../media/runtime/native-runtime';
import { rememberBlockedContacts } from '../messenger/blocked-contacts';
import { createDialog } from '../messenger/conversation-events';
import type { Dialog } from '../messenger/dialog';
import type { Messenger } from '../messenger/messenger';
import { blockedPeers, type PrivacyLists, type PrivacyMarks, privacyMarks } from './privacy-lists';
import { type ReceptionSnapshot, ReceptionSuperseded, requireReception } from './reception-snapshot';
import { goOnAfterOutage, hasLists, setServer } from './server-state';
import { traced } from './traced-step';

export const refreshOperations = {
  /**
   * Brings the hub in line with the server's lists of removed and blocked people and with the stored contacts. Gives the
   * inbox revision for which that holds; nothing while the profile has no server. What is as it was is not read again.
   */
  async refresh(this: Messenger, snapshot?: ReceptionSnapshot): Promise<number | undefined> {
    const api = this.api ?? (await connect(this));
    if (!api) return undefined;
    // Until the server knows it, nobody can stream a video to this profile.
    if (mediaV2Runtime()) api.mediaV2Protocol().catch(() => {});
    maintainQualityAccess(api);
    const revision = snapshot?.revision ?? this.timetable.inboxRevision;
    // Out of sight the server is asked for news as seldom as for messages, as long as it tells of them by itself.
    if (!snapshot && !messagePresenceVisible() && !this.inboxDue()) return revision;
    const { blocked } = this;
    const isFirst = !hasLists(this);
    const lists = await (snapshot?.reads ?? readLists(api));
    requireReception(this, snapshot);
    const marks = privacyMarks(lists);
    await applyRemovals(this, lists, marks);
    requireReception(this, snapshot);
    // The user has changed the list meanwhile: what the server said before must not undo that.
    if (this.blocked !== blocked) throw new ReceptionSuperseded();
    const hasNewBlocks = await applyBlocks(this, lists, marks);
    requireReception(this, snapshot);
    this.profileMetadata.refreshAndroidMetadata();
    const contacts = await readContacts(this);
    requireReception(this, snapshot);
    nativeReceptionTrace('js-dialogs-start');
    const hasNewDialogs = keepDialogs(this, contacts);
    nativeReceptionTrace('js-dialogs-done');
    if (hasNewDialogs || hasNewBlocks) this.emit();
    if (isFirst) {
      this.listsApplied.notify();
      goOnAfterOutage(this);
    }
    return revision;
  },
};

/**
 * Whoever was a contact at the last start can be written to at once, also without a network. Of those whom a sign-in or a backup
 * has brought, the device has yet to hear in which pairing they are.
 */
async function openKnownChats(hub: Messenger): Promise<void> {
  const owner = hub.identity!.publicKey;
  const contacts = await readContacts(hub);
  requireReception(hub);
  const paired = contacts.filter(contact => contact.pairEpoch === pairEpoch(owner, contact.publicKey));
  if (keepDialogs(hub, paired)) hub.emit();
  hub.histories.loadRequested();
}

/** Opens the client that the hub keeps for its whole life, and the chats. */
async function connect(hub: Messenger): Promise<ServerClient | undefined> {
  const access = await traced('access', loadAccess);
  requireReception(hub);
  if (!access) {
    if (setServer(hub, 'unconfigured')) hub.emit();
    return undefined;
  }
  const api = await traced('client', () => accessClient(access.url, 'vps-relay', hub.instance));
  if (hub.closed) api.close();
  requireReception(hub);
  hub.api = api;
  hub.url = access.url;
  hub.watches.push(
    api.watchEvents(event => followEvent(hub, event)),
    watchAccountChanges(() => {
      hub.contacts = undefined;
      hub.profileMetadata.forgetOwnProfile();
      void greetNewcomers(hub).catch(() => {});
    }),
  );
  await openKnownChats(hub);
  return api;
}

/** Whoever was just added can be written to at once, not only after the next regular poll. */
async function greetNewcomers(hub: Messenger): Promise<void> {
  const contacts = await listContacts();
  if (contacts.some(({ publicKey }) => !hub.dialogs.has(publicKey) && !hub.blocked.has(publicKey))) hub.wake();
}

function followEvent(hub: Messenger, event: ServerEvent): void {
  const wasReady = hub.eventsReady;
  hub.eventsReady = event.type !== 'disconnected';
  if (event.type === 'changed') {
    if (event.topic === 'personal') hub.wakeInbox('personal');
    if (event.topic !== 'secure') return;
    hub.timetable.askForSecure();
    hub.wakeInbox();
  } else if (event.type === 'ready' && wasReady) hub.wakeInbox();
  else hub.wake();
}

async function readLists(api: ServerClient): Promise<PrivacyLists> {
  const { removals, blocks } = api.receptionPrivacy(nativeReceptionTrace);
  return { removals: await removals, blocks: await blocks };
}

/** What is left of ended pairings is deleted before anybody can write to a new one. */
async function applyRemovals(hub: Messenger, { removals }: PrivacyLists, marks: PrivacyMarks): Promise<void> {
  if (isApplied(hub, 'removals', marks)) return;
  await traced('reconcile', () => reconcileContactRemovals(removals.items, peer => hub.removal.dropRemovedPeer(peer)));
  hub.privacyApplied = { ...hub.privacyApplied, removals: marks.removals };
}

/** Closes the chats of blocked people, in a call with them too. Whether there is anything new to be seen. */
async function applyBlocks(hub: Messenger, { blocks }: PrivacyLists, marks: PrivacyMarks): Promise<boolean> {
  if (isApplied(hub, 'blocks', marks)) return false;
  const before = hub.blocked;
  const isSame = () => !hub.closed && hub.blocked === before;
  const stored = await traced('blocks-save', () => rememberBlockedContacts(blockedPeers(blocks), isSame));
  if (!isSame()) throw new ReceptionSuperseded();

  hub.privacyApplied = { ...hub.privacyApplied, blocks: marks.blocks };
  const peers = stored.map(({ publicKey }) => publicKey);
  let hasNews = hub.replaceBlocklist(new Set(peers));
  const { blocked } = hub;
  for (const peer of peers) {
    const dialog = hub.dialogs.get(peer);
    if (dialog && liveCall(dialog.call)) await dialog.conversation.calls.hangup('Общение завершено').catch(() => {});
    if (dialog?.initialized) await dialog.conversation.locations.stopAll().catch(() => {});
    if (hub.closed || hub.blocked !== blocked) throw new ReceptionSuperseded();
    if (hub.calls.active !== peer && hub.removal.removePeerState(peer)) hasNews = true;
  }
  return hasNews;
}

/** Whether this list was applied last, and no contact has changed since. */
function isApplied({ contacts, privacyApplied }: Messenger, list: keyof PrivacyMarks, marks: PrivacyMarks): boolean {
  return contacts !== undefined && privacyApplied[list] === marks[list];
}

/** The stored contacts, read again only after a change. One that is as it was stays the same object for the screens. */
async function readContacts(hub: Messenger): Promise<readonly Contact[]> {
  if (hub.contacts) return hub.contacts;
  let isCurrent = true;
  const endWatch = watchAccountChanges(() => {
    isCurrent = false;
  });
  try {
    const contacts = (await traced('contacts', listContacts)).map(contact => {
      const shown = hub.dialogs.get(contact.publicKey)?.contact;
      return shown && sameRecord(shown, contact) ? shown : contact;
    });
    if (isCurrent) hub.contacts = contacts;
    return contacts;
  } finally {
    endWatch();
  }
}

/** Gives each contact who isn't blocked one dialog, which serves one pairing. Whether anything has changed. */
function keepDialogs(hub: Messenger, contacts: readonly Contact[]): boolean {
  const kept = new Map<string, Contact>();
  for (const contact of contacts) if (!hub.blocked.has(contact.publicKey)) kept.set(contact.publicKey, contact);
  const isServed = ({ contact }: Dialog) => {
    const next = kept.get(contact.publicKey);
    return next !== undefined && next.pairEpoch === contact.pairEpoch;
  };
  let hasChanged = false;
  for (const [peer, dialog] of hub.dialogs) {
    // A call goes on until it is ended.
    if (isServed(dialog) || liveCall(dialog.call) || hub.calls.active === peer) continue;
    hub.removal.removePeerState(peer);
    hasChanged = true;
  }
  for (const [peer, contact] of kept) {
    const dialog = hub.dialogs.get(peer);
    if (dialog && (dialog.contact === contact || !isServed(dialog))) continue;
    if (dialog) dialog.contact = contact;
    else {
      hub.dialogs.set(peer, createDialog(hub, contact));
      hub.removal.welcome(peer);
    }
    hasChanged = true;
  }
  return hasChanged;
}
