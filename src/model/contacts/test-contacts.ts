import { makeIdentity, validatePublicKey } from '@/core/crypto/identity';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { t } from '@/core/i18n/language';
import { assertPairWritable } from '@/core/storage/history/pair-state';
import { changeContacts, changeShownContacts, listContacts, mapContacts, queueContactWrite } from './contact-list';
import { type Contact, checkContacts, TEST_CONTACTS } from './contact-record';
import { rememberTestingContactKeys } from './unshareable-contacts';

/** A test account of the server; peers without a slot are ordinary people. */
export type TestPeer = { publicKey: string; name: string; photo?: string; testSlot?: number; accountId?: string };

// untranslated: names of people
const NAMES = 'Анна Михаил Елена Дмитрий София Александр Ольга Николай Мария Сергей Наталья Алексей'.split(' ');
const FAVORITES = 4;

/** Fills the list with contacts that nobody stands behind, one for each free slot, or takes all test contacts out again. */
export function fillTestContacts(remove = false): Promise<void> {
  return queueContactWrite(async () => {
    const identity = await getIdentity();
    // Fails while the device holds another profile's list: a new one must not hide it.
    await listContacts();
    await changeShownContacts(identity, contacts => {
      if (remove) return contacts.filter(contact => contact.testSlot === undefined);
      const held = new Set(contacts.map(contact => contact.testSlot));
      const free = Array.from({ length: TEST_CONTACTS }, (_, slot) => slot).filter(slot => !held.has(slot));
      return [...contacts, ...free.map(testContact)];
    });
  });
}

function testContact(testSlot: number): Contact {
  return {
    publicKey: makeIdentity(random).publicKey,
    name: t('{0} · тест', [NAMES[testSlot]!]),
    mode: 'vps-relay',
    favorite: testSlot < FAVORITES,
    note: t('Тестовый контакт для оформления списка. Не отвечает.'),
    testSlot,
  };
}

/** Marks the contacts that are test accounts, and shows them as the server does until they publish a profile. */
export async function hydrateTestingContacts(
  peers: readonly TestPeer[],
  isWanted: () => boolean = () => true,
): Promise<void> {
  if (!peers.some(peer => peer.testSlot !== undefined)) return;
  await queueContactWrite(async () => {
    if (!isWanted()) return;
    const identity = await getIdentity();
    if (!isWanted()) return;
    const testing = peers.filter(peer => peer.testSlot !== undefined);
    const byKey = new Map(testing.map(peer => [validatePublicKey(peer.publicKey), peer]));
    rememberTestingContactKeys([...byKey.keys()]);
    await changeContacts(identity, contacts => {
      if (!isWanted()) return contacts;
      return mapContacts(contacts, contact => {
        const peer = byKey.get(contact.publicKey);
        if (!peer) return contact;
        assertPairWritable(identity.publicKey, contact.publicKey, contact.pairEpoch);
        const [next] = checkContacts([asTestContact(contact, peer)]);
        return JSON.stringify(next) === JSON.stringify(contact) ? contact : next!;
      });
    });
  });
}

function asTestContact(contact: Contact, { name, photo, testSlot, accountId }: TestPeer): Contact {
  const marked = { ...contact, testSlot, ...(accountId && { accountId }) };
  if (contact.profileRevision) return marked;
  return {
    ...marked,
    profileName: name,
    profilePhoto: photo,
    ...(!contact.nameIsCustom && { name }),
    ...(!contact.photoIsCustom && { photo, photoIsCustom: false }),
  };
}
