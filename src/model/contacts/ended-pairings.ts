import { createListeners } from '@/basics/listeners';
import { isIdentifier, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import { wrongReply } from '@/basics/wrong-reply';
import { type Identity, validatePublicKey } from '@/core/crypto/identity';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { contactsKey } from '@/core/crypto/profile/stored-keys';
import {
  isFirstPairing,
  loadPairState,
  type PairState,
  pairState,
  setPairState,
} from '@/core/storage/history/pair-state';
import { keyValueStore } from '@/platform/key-value-store';
import { accountChanged, watchAccountChanges } from './account-listeners';
import { changeContacts, mapContacts, openContacts, queueContactWrite } from './contact-list';
import type { Contact } from './contact-record';
import { requireOpenProfile } from './open-profile';
import { purgePeer } from './peer-purge';

/** What the server says of one pairing: whether it is in force, and the count of its changes. */
type Pairing = { peer: string; epoch: string; active: boolean; revision: number };

type EntrySearch = { find(peer: string): Promise<Contact | undefined>; close(): void };

const removals = createSerialQueue();
const gone = createListeners<[contact: Contact]>();

/** Tells of everybody who is a contact no longer, before all that the device holds of them is deleted. */
export const watchGoneContacts = gone.add;

/**
 * Brings the device in line with the server's list of pairings. What is left of an ended or replaced pairing is deleted
 * before anything of a new one can be written. `onRemoved` lets go of the contact's chat, and is awaited before its data
 * goes. An interrupted purge is taken up again by the next call with the same list.
 */
export async function reconcileContactRemovals(
  items: unknown,
  onRemoved: (peer: string) => Promise<void> = async () => {},
): Promise<void> {
  const identity = await getIdentity();
  await removals.run('', async () => {
    if (!Array.isArray(items)) throw wrongReply();
    const contacts = openEntrySearch(identity);
    try {
      for (const item of items) {
        // Another profile that was opened meanwhile would lose its chats with the same people.
        requireOpenProfile(identity);
        await reconcile(identity, parsePairing(item), contacts, onRemoved);
      }
    } finally {
      contacts.close();
    }
  });
}

/** Deletes a contact on this device alone, such as a test contact. `beforePurge` must not await another write of the list. */
export function removeContact(peer: string, beforePurge: () => Promise<void> = async () => {}): Promise<void> {
  return queueContactWrite(async () => {
    const key = validatePublicKey(peer);
    const identity = await getIdentity();
    await beforePurge();
    await purgePeer(identity, key);
  });
}

async function reconcile(
  identity: Identity,
  pairing: Pairing,
  contacts: EntrySearch,
  onRemoved: (peer: string) => Promise<void>,
): Promise<void> {
  const owner = identity.publicKey;
  const { peer, epoch, active, revision } = pairing;
  const known = await loadPairState(owner, peer);
  if (known && revisionOf(known) > revision) return;
  const entry = await contacts.find(peer);
  if (entry && isOfPairing(known, pairing, entry)) return connectEntry(identity, pairing, entry);
  const isNews = !known || known.active !== active || revisionOf(known) !== revision;

  const purges = mustPurge(known, pairing, entry);
  if (purges) {
    if (entry && !active) gone.notify(entry);
    await setPairState(owner, peer, { epoch, active: false, cleaned: false, revision });
    // A newer state takes over, whenever it comes: what is to be deleted then is for its own purge to say.
    const isDue = () => {
      const state = pairState(owner, peer);
      return state?.epoch === epoch && !state.active && !state.cleaned && revisionOf(state) === revision;
    };
    if (!isDue()) return;
    accountChanged();
    await onRemoved(peer);
    await purgePeer(identity, peer, isDue, active ? epoch : undefined);
    if (!isDue()) return;
  }
  if (purges || isNews) {
    await setPairState(owner, peer, { epoch, active, cleaned: true, revision });
    accountChanged();
  }
}

/**
 * Whether an entry that names no pairing, or another one, is of this one all the same. The user knew somebody from a card alone
 * until the first pairing of the two; or the chat here is of this pairing, and a sign-in has brought the entry of a phone that
 * had yet to hear of it.
 */
function isOfPairing(known: PairState | undefined, pairing: Pairing, { pairEpoch }: Contact): boolean {
  if (pairEpoch === pairing.epoch || !pairing.active) return false;
  if (!known) return pairEpoch === undefined && isFirstPairing(pairing);
  // The state is stored before the entry: what broke off between the two goes on here, too.
  return known.epoch === pairing.epoch && known.active && known.cleaned;
}

/** All that the user wrote to them and noted of them belongs to the pairing now. */
async function connectEntry(identity: Identity, { peer, ...state }: Pairing, { pairEpoch }: Contact): Promise<void> {
  // The state first: a chat that is opened for the entry takes its epoch from there.
  await setPairState(identity.publicKey, peer, { ...state, cleaned: true });
  await changeContacts(identity, contacts =>
    mapContacts(contacts, contact =>
      contact.publicKey === peer && contact.pairEpoch === pairEpoch ? { ...contact, pairEpoch: state.epoch } : contact,
    ),
  );
}

/** Whether the device may hold anything of another pairing than the one in force. */
function mustPurge(known: PairState | undefined, pairing: Pairing, entry: Contact | undefined): boolean {
  const { epoch, active, revision } = pairing;
  // The contact was saved for this very pairing before the device heard of its state.
  if (!known && active && entry?.pairEpoch === epoch) return false;
  if (!known || known.epoch !== epoch || !known.cleaned) return true;
  if (entry && entry.pairEpoch !== epoch) return true;
  return !active && (known.active || revisionOf(known) !== revision || entry !== undefined);
}

function revisionOf(state: PairState): number {
  return state.revision ?? 0;
}

/** Finds entries in the stored list. With its pictures it is large, so it is read again only after a change was signalled. */
function openEntrySearch(identity: Identity): EntrySearch {
  let isCurrent = false;
  let entries: ReadonlyMap<string, Contact> = new Map();
  const close = watchAccountChanges(() => {
    isCurrent = false;
  });
  async function find(peer: string): Promise<Contact | undefined> {
    if (!isCurrent) {
      // Set before the reading: a change that comes during it must count.
      isCurrent = true;
      const stored = await keyValueStore.getItem(contactsKey(identity.publicKey));
      entries = new Map(openContacts(identity, stored).map(contact => [contact.publicKey, contact]));
    }
    return entries.get(peer);
  }
  return { find, close };
}

function parsePairing(item: unknown): Pairing {
  if (!isRecord(item)) throw wrongReply();
  const peer = validatePublicKey(item.peer as string);
  const { epoch, active, revision = 0 } = item;
  if (!isIdentifier(epoch, 32) || typeof active !== 'boolean' || !isIntegerWithin(revision, 0)) throw wrongReply();
  return { peer, epoch, active, revision };
}
