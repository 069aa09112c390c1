import { createSerialQueue } from '@/basics/serial-queue';
import { sharedTime } from '@/basics/shared-time';
import { type Identity, validatePublicKey } from '@/core/crypto/identity';
import { decryptLocal, encryptLocalSerialized } from '@/core/crypto/local-sealing';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { createProfileReadCache, type ProfileReadCache } from '@/core/crypto/profile/profile-read-cache';
import { contactsKey } from '@/core/crypto/profile/stored-keys';
import { requireSealable } from '@/core/crypto/sealed-packets';
import { isMode } from '@/core/formats/connection-mode';
import { plainName } from '@/core/formats/plain-name';
import { t } from '@/core/i18n/language';
import { assertPairWritable, loadPairState, pairState } from '@/core/storage/history/pair-state';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { keyValueStore } from '@/platform/key-value-store';
import { accountChanged } from './account-listeners';
import {
  type Contact,
  checkContacts,
  hasValidDetails,
  INVALID_CONTACT,
  isContactName,
  TYPED_DETAILS,
  type TypingTimes,
  validBirthday,
} from './contact-record';
import { updatedContact } from './contact-update';
import { requireOpenProfile } from './open-profile';
import { rememberTestingContactKeys, TESTING_KEYS_AT_ONCE } from './unshareable-contacts';

/** A contact as the server, an invitation or a contact card names it. */
export type SharedContact = {
  publicKey: string;
  name: string;
  photo?: string;
  service?: string;
  testSlot?: number;
  pairEpoch?: string;
  accountId?: string;
};

const writes = createSerialQueue();
const opened = createContactReadCache();

export function createContactReadCache(): ProfileReadCache<Contact[]> {
  return createProfileReadCache(contacts => contacts.map(contact => ({ ...contact })));
}

/** Runs the operations on the list one after another. One that awaits another from inside never ends. */
export function queueContactWrite<Result>(write: () => Promise<Result>): Promise<Result> {
  return writes.run('', write);
}

/** All entries of a stored list, those of ended pairings too. */
export function openContacts(identity: Identity, stored: string | null): Contact[] {
  return stored ? opened(identity, stored, () => checkContacts(decryptLocal(stored, identity))) : [];
}

/**
 * Stores what `edit` makes of the list as it stands when the write takes its turn, so nothing written meanwhile is undone.
 * The very array that it was given back means that nothing changed: nothing is stored then.
 */
export async function changeContacts(identity: Identity, edit: (contacts: Contact[]) => Contact[]): Promise<void> {
  let written: { sealed: string; contacts: Contact[] } | undefined;
  await socialLetterStorage.change(contactsKey(identity.publicKey), stored => {
    // A list that came back after its account was deleted would keep the next person from registering here.
    requireOpenProfile(identity);
    const contacts = openContacts(identity, stored);
    const next = edit(contacts);
    written = undefined;
    if (next === contacts) return stored;
    const text = JSON.stringify(next);
    const sealed = encryptLocalSerialized(text, identity, random);
    written = { sealed, contacts: checkContacts(JSON.parse(text)) };
    return sealed;
  });
  if (!written) return;
  const { sealed, contacts } = written;
  // All who show the contacts read them next, and with its pictures the list takes long to open.
  opened(identity, sealed, () => contacts);
  accountChanged();
}

/**
 * `changeContacts` for an edit of the list as people see it. The hidden entries stay: of somebody whom another phone has met
 * anew the server may tell only later.
 */
export function changeShownContacts(identity: Identity, edit: (contacts: Contact[]) => Contact[]): Promise<void> {
  return changeContacts(identity, contacts => {
    const shown = shownContacts(identity, contacts);
    const next = edit(shown);
    if (next === shown) return contacts;
    const others = new Set([...shown, ...next].map(contact => contact.publicKey));
    return [...next, ...contacts.filter(({ publicKey }) => !others.has(publicKey))];
  });
}

/** Gives back `contacts` itself when `edit` gave back every entry as it was. */
export function mapContacts(contacts: Contact[], edit: (contact: Contact) => Contact): Contact[] {
  const next = contacts.map(edit);
  return next.some((contact, index) => contact !== contacts[index]) ? next : contacts;
}

function shownContacts({ publicKey: owner }: Identity, contacts: Contact[]): Contact[] {
  return contacts.filter(contact => {
    const pair = pairState(owner, contact.publicKey);
    return !pair || (pair.active && pair.cleaned && pair.epoch === contact.pairEpoch);
  });
}

/** The contacts of the signed-in profile, as copies. The order in which they are shown is `sortContacts`'. */
export async function listContacts(): Promise<Contact[]> {
  const identity = await getIdentity();
  const contacts = shownContacts(identity, await readContacts(identity));
  const testing = contacts.filter(contact => contact.testSlot !== undefined).map(contact => contact.publicKey);
  for (let start = 0; start < testing.length; start += TESTING_KEYS_AT_ONCE) {
    rememberTestingContactKeys(testing.slice(start, start + TESTING_KEYS_AT_ONCE));
  }
  return contacts;
}

/** All but those of ended pairings: also whom another phone has met anew, and of whom the server has yet to tell here. */
export async function listLastingContacts(): Promise<Contact[]> {
  const identity = await getIdentity();
  return lastingContacts(identity, await readContacts(identity));
}

/** What `listLastingContacts` gives of a list. */
export function lastingContacts({ publicKey: owner }: Identity, contacts: readonly Contact[]): Contact[] {
  return contacts.filter(({ publicKey, pairEpoch }) => {
    const pair = pairState(owner, publicKey);
    // While a pairing begins, too, what is left of the one before is cleaned away first.
    return !pair || pair.active || !pair.cleaned || pair.epoch !== pairEpoch;
  });
}

async function readContacts(identity: Identity): Promise<Contact[]> {
  const key = contactsKey(identity.publicKey);
  const stored = await keyValueStore.getItem(key);
  if (!stored) {
    const lists = await keyValueStore.getKeys(contactsKey(''));
    if (lists.some(other => other !== key)) {
      throw new Error('Найдены контакты другого сохранённого профиля. Они не удалены. Откройте проверку профиля.');
    }
    return [];
  }
  return openContacts(identity, stored);
}

/** Adds a contact, or updates the known one as `updatedContact` says. */
export function saveContact(contact: Contact): Promise<void> {
  return queueContactWrite(async () => {
    // Stored as a person pasted it, one key would make the whole list unreadable.
    const publicKey = validatePublicKey(contact.publicKey);
    const { name, mode, birthday = '' } = contact;
    if (!isContactName(name) || !isMode(mode) || !hasValidDetails(contact) || !validBirthday(birthday)) {
      throw new Error(INVALID_CONTACT);
    }
    const identity = await getIdentity();
    requireSealable(identity, publicKey);
    // Until the server was asked once, the state is only stored: without it nobody could be renamed offline.
    await loadPairState(identity.publicKey, publicKey);
    await changeContacts(identity, contacts => {
      assertPairWritable(identity.publicKey, publicKey, contact.pairEpoch);
      const known = contacts.find(entry => entry.publicKey === publicKey);
      const others = contacts.filter(entry => entry.publicKey !== publicKey);
      return [updatedContact(known, { ...contact, publicKey }), ...others];
    });
  });
}

/**
 * Adds somebody whom the server or another person named, unless they are known already. `isWanted` is asked until the
 * last moment before the write.
 */
export function saveSharedContact(
  shared: SharedContact,
  isWanted: () => boolean = () => true,
): Promise<'cancelled' | 'self' | 'exists' | 'added'> {
  return queueContactWrite(async () => {
    if (!isWanted()) return 'cancelled';
    const { publicKey, accountId } = shared;
    const added = sharedEntry(shared);
    const identity = await getIdentity();
    if (!isWanted()) return 'cancelled';
    const owner = identity.publicKey;
    if (publicKey === owner) return 'self';
    requireSealable(identity, publicKey);
    // Fails while the device holds another profile's list: a new one must not hide it.
    await listContacts();

    let result: 'cancelled' | 'exists' | 'added' = 'added';
    await changeShownContacts(identity, contacts => {
      const isKnown = (contact: Contact) =>
        contact.publicKey === publicKey || (Boolean(accountId) && contact.accountId === accountId);
      if (!isWanted()) {
        result = 'cancelled';
        return contacts;
      }
      assertPairWritable(owner, publicKey, shared.pairEpoch);
      if (contacts.some(isKnown)) {
        result = 'exists';
        return contacts;
      }
      if (!hasValidDetails(added)) throw new Error(INVALID_CONTACT);
      if (added.testSlot !== undefined) rememberTestingContactKeys([publicKey]);
      return [added, ...contacts];
    });
    return result;
  });
}

/** The picture of a person is left out: their published profile brings it. The support has a name that is translated. */
function sharedEntry({ publicKey, name, photo, service, testSlot, pairEpoch, accountId }: SharedContact): Contact {
  const trimmed = typeof name === 'string' ? plainName(service === 'support' ? t(name) : name) : '';
  if (validatePublicKey(publicKey) !== publicKey || !isContactName(trimmed)) throw new Error(INVALID_CONTACT);
  const published = { testSlot, profileName: trimmed, profilePhoto: photo, photo, photoIsCustom: false };
  return {
    publicKey,
    name: trimmed,
    nameIsCustom: false,
    ...(service === 'support' && { service }),
    ...(testSlot !== undefined && published),
    ...(pairEpoch && { pairEpoch }),
    ...(accountId && { accountId }),
    mode: 'vps-relay',
    favorite: false,
  };
}

export function setContactFavorite(publicKey: string, favorite: boolean): Promise<void> {
  return editContact(publicKey, 'Контакт уже удалён. Добавить его в избранное нельзя.', contact =>
    (contact.favorite ?? false) === favorite ? contact : { ...contact, favorite },
  );
}

/** From then on the contact no longer follows the app's own setting. */
export function setContactSound(publicKey: string, notificationSound: boolean): Promise<void> {
  return editContact(publicKey, 'Контакт уже удалён.', contact => ({ ...contact, notificationSound }));
}

/** What the user set about a contact, and nothing else: what the peer published meanwhile stays. */
export type ContactChanges = Pick<Contact, 'note' | 'phone' | 'birthday' | 'favorite'> & {
  name?: string;
  /** The empty text: as the peer publishes it. */
  photo?: string;
};

/** Once another profile than `owner` is open, nothing is stored. */
export function changeContact(publicKey: string, changes: ContactChanges, owner?: string): Promise<void> {
  const { name, photo, birthday = '' } = changes;
  return editContact(
    publicKey,
    'Контакт больше недоступен.',
    contact => {
      if ((name !== undefined && !isContactName(name)) || !hasValidDetails(changes) || !validBirthday(birthday)) {
        throw new Error(INVALID_CONTACT);
      }
      return {
        ...contact,
        ...changes,
        ...typingTimes(changes, contact),
        ...(name !== undefined && { nameIsCustom: true }),
        ...(photo !== undefined && { photo: photo || contact.profilePhoto || '', photoIsCustom: photo !== '' }),
      };
    },
    owner,
  );
}

/** Later than what the change replaces, which may come from a phone whose clock ran ahead. */
function typingTimes(changes: ContactChanges, known: TypingTimes): TypingTimes {
  const typed = TYPED_DETAILS.filter(detail => changes[detail] !== undefined);
  return Object.fromEntries(
    typed.map(detail => [`${detail}At`, Math.max(sharedTime(), (known[`${detail}At`] ?? 0) + 1)]),
  );
}

function editContact(
  publicKey: string,
  missing: string,
  edit: (contact: Contact) => Contact,
  owner?: string,
): Promise<void> {
  return queueContactWrite(async () => {
    const key = validatePublicKey(publicKey);
    const identity = await getIdentity();
    if (owner !== undefined && owner !== identity.publicKey) throw new Error(missing);
    await changeShownContacts(identity, contacts => {
      if (!contacts.some(contact => contact.publicKey === key)) throw new Error(missing);
      return mapContacts(contacts, contact => (contact.publicKey === key ? edit(contact) : contact));
    });
  });
}
