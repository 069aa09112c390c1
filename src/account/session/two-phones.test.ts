import { expect, test } from 'vitest';
import type { DeviceContent } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { setPairState } from '@/core/storage/history/pair-state';
import { listContacts, saveContact, saveSharedContact } from '@/model/contacts/contact-list';
import type { Contact } from '@/model/contacts/contact-record';
import { reconcileContactRemovals } from '@/model/contacts/contact-removal';
import { loadOwnProfilePhoto, saveOwnProfilePhoto } from '@/model/contacts/own-profile/photo';
import { loadSettings, saveSettings } from '@/model/contacts/own-profile/settings';
import { keyValueStore } from '@/platform/key-value-store';
import { accountServerBeforeEach, PASSWORD, register, takePhone } from '../account.fixture';
import { syncAccount } from '../vault/vault-sync';
import { deleteOwnAccount } from './deletion';
import { signIn } from './sign-in';
import { signOutAccount } from './sign-out';

const server = accountServerBeforeEach();

/** The same numbers for the same seed. */
function dice(seed: number): (sides: number) => number {
  let state = seed;
  return sides => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}

const photo = (text: string) => `data:image/png;base64,${Buffer.from(text).toString('base64')}`;

/** A person with two phones: what they see there, and what they have replaced by something newer. */
async function play(seed: number): Promise<void> {
  const roll = dice(seed);
  const { login } = await register(server);
  await saveSettings({ displayName: 'Анна', mode: 'vps-relay' });
  const others: DeviceContent[] = [await takePhone()];
  await signIn(login, PASSWORD);
  let phone = 0;
  let texts = 0;
  const replaced = new Set<unknown>();
  const people = new Set<string>();
  const pictures = [new Map<string, string>(), new Map<string, string>()];
  const isOut = () => nativeProfile.isSignedOut();

  const enter = async () => {
    await signIn(login, PASSWORD);
    const shown = await listContacts();
    for (const [publicKey, picture] of pictures[phone]!) {
      expect(shown.find(contact => contact.publicKey === publicKey)?.photo).toBe(picture);
    }
  };
  const edit = async (member: 'name' | 'note' | 'photo') => {
    const contacts = await listContacts();
    const contact = contacts[roll(contacts.length)];
    if (!contact) return;
    const text = `${member} ${++texts}`;
    const changes: Partial<Contact> =
      member === 'photo'
        ? { photo: photo(text), photoIsCustom: true }
        : { [member]: text, ...(member === 'name' && { nameIsCustom: true }) };
    if (member === 'photo') pictures[phone]!.set(contact.publicKey, photo(text));
    else if (contact[member]) replaced.add(contact[member]);
    await saveContact({ ...contact, ...changes });
  };
  const upload = async (fate: 'answered' | 'unanswered' | 'unsent') => {
    server.fate = operation => (operation === 'backup' ? fate : 'answered');
    await syncAccount().catch(() => {});
    server.fate = () => 'answered';
  };

  const moves: (() => Promise<unknown>)[] = [
    async () => {
      const publicKey = (people.size + 1).toString(16).padStart(64, 'a');
      people.add(publicKey);
      await saveContact({ publicKey, name: `name ${++texts}`, mode: 'vps-relay' });
    },
    () => edit('name'),
    () => edit('note'),
    () => edit('note'),
    () => edit('photo'),
    async () => {
      const displayName = `own ${++texts}`;
      replaced.add((await loadSettings())?.displayName);
      await saveSettings({ displayName, mode: 'vps-relay' });
    },
    () => upload('answered'),
    () => upload('answered'),
    () => upload('unanswered'),
    () => upload('unsent'),
    enter,
    async () => {
      await signOutAccount();
      await enter();
    },
    async () => {
      // Another account comes to this phone, and is deleted there.
      await signOutAccount();
      await register(server);
      await deleteOwnAccount(PASSWORD);
      await nativeProfile.finishDeletedProfile();
      await enter();
    },
    async () => {
      if (roll(2)) await signOutAccount();
      others[0] = await takePhone(others[0]);
      phone = 1 - phone;
      if (isOut()) await enter();
    },
  ];
  for (let turn = 0; turn < 60; turn++) await moves[roll(moves.length)]!();

  const seen: unknown[] = [];
  for (let turn = 0; turn < 3; turn++) {
    others[0] = await takePhone(others[0]);
    phone = 1 - phone;
    await enter();
    await syncAccount();
    await syncAccount();
    const contacts = (await listContacts()).map(({ publicKey, name, note }) => ({ publicKey, name, note }));
    seen.push([(await loadSettings())?.displayName, contacts.sort((a, b) => (a.publicKey < b.publicKey ? -1 : 1))]);
  }
  expect(seen[2]).toEqual(seen[1]);
  const [name, contacts] = seen[2] as [string, Contact[]];
  expect(contacts.map(contact => contact.publicKey)).toEqual([...people].sort());
  const shown = [name, ...contacts.flatMap(contact => [contact.name, contact.note])];
  expect(shown.filter(text => replaced.has(text))).toEqual([]);
}

test('two phones of one person lose nothing, whatever the order of changes, uploads and sign-ins', {
  timeout: 600_000,
}, async () => {
  for (let seed = 1; seed <= 12; seed++) {
    await takePhone();
    await play(seed).catch(error => {
      throw new Error(`seed ${seed}`, { cause: error });
    });
  }
});

test('a new name reaches contacts who got the earlier one with a photo that the other phone sent', async () => {
  const { login } = await register(server);
  const { publicKey } = await getIdentity();
  const other = await takePhone();
  await signIn(login, PASSWORD);
  await saveSettings({ displayName: 'Аня', mode: 'vps-relay' });
  await syncAccount();

  await takePhone(other);
  await saveOwnProfilePhoto(photo('own'), publicKey);
  await signIn(login, PASSWORD);
  const { displayName, profileRevision } = (await loadSettings())!;
  expect(displayName).toBe('Аня');
  expect(profileRevision).toBeGreaterThan((await loadOwnProfilePhoto(await getIdentity()))!.revision);
});

const boris = 'b'.repeat(64);
const [before, anew] = ['1', '2'].map(digit => digit.repeat(32)) as [string, string];
const met = (pairEpoch: string) => ({ publicKey: boris, name: 'Борис', pairEpoch });
const paired = (epoch: string, active: boolean, revision: number) =>
  reconcileContactRemovals([{ peer: boris, epoch, active, revision }]);

/** An account with one contact, whose owner has just signed in on the second phone. */
async function twoPhonesWithBoris() {
  const { login } = await register(server);
  await paired(before, true, 1);
  await saveSharedContact(met(before));
  await syncAccount();
  const first = await takePhone();
  await signIn(login, PASSWORD);
  return { login, first };
}

/** The contact was removed, and is one again. */
async function meetAnew(): Promise<void> {
  await paired(before, false, 2);
  await paired(anew, true, 3);
  await saveSharedContact(met(anew));
}

test('somebody who was removed on one phone and met anew on the other is still there after the next sign-in', async () => {
  const { login, first } = await twoPhonesWithBoris();
  await saveContact({ publicKey: 'c'.repeat(64), name: 'Вера', mode: 'vps-relay' });
  await syncAccount();

  // Without a network, this one can't save its own.
  const second = await takePhone(first);
  await saveContact({ publicKey: 'd'.repeat(64), name: 'Глеб', mode: 'vps-relay' });
  server.fate = () => 'unsent';
  await expect(syncAccount()).rejects.toThrow('Нет ответа сервера.');
  server.fate = () => 'answered';

  const waiting = await takePhone(second);
  await paired(before, false, 2);
  await syncAccount();

  await takePhone(waiting);
  await meetAnew();
  await signIn(login, PASSWORD);
  expect((await listContacts()).map(({ name }) => name).sort()).toEqual(['Борис', 'Вера', 'Глеб']);
});

test('somebody whom the other phone has met anew stays in the account while this one has yet to hear of that', async () => {
  const { login, first } = await twoPhonesWithBoris();
  await meetAnew();
  await syncAccount();

  const second = await takePhone(first);
  await setPairState((await getIdentity()).publicKey, boris, {
    epoch: before,
    active: true,
    cleaned: true,
    revision: 1,
  });
  await signIn(login, PASSWORD);
  expect(await listContacts()).toEqual([]);
  await syncAccount();
  await takePhone(second);
  await paired(anew, true, 3);
  await saveContact({ publicKey: 'c'.repeat(64), name: 'Вера', mode: 'vps-relay' });
  await syncAccount();
});

/** The other phone has saved the contact from before, and this one, where they were met anew, has joined that with its own. */
async function metAnewAfterOtherPhone() {
  const { login } = await register(server);
  const first = await takePhone();
  await signIn(login, PASSWORD);
  await paired(before, true, 1);
  await saveSharedContact(met(before));
  await syncAccount();

  const second = await takePhone(first);
  await meetAnew();
  await syncAccount();
  return { login, second };
}

test('somebody who was met anew stays with their chat when the other phone had saved them from before', async () => {
  await metAnewAfterOtherPhone();
  const history = `roda.history.v1:${(await getIdentity()).publicKey}:${boris}:vps-relay`;
  await keyValueStore.setItem(history, 'messages');
  await paired(anew, true, 3);
  expect((await listContacts()).map(({ name }) => name)).toEqual(['Борис']);
  expect(await keyValueStore.getItem(history)).toBe('messages');
});

test('somebody who was met anew stays although the other phone saves their removal before this one has asked the server', async () => {
  const { login, second } = await metAnewAfterOtherPhone();

  const third = await takePhone(second);
  await paired(before, false, 2);
  await syncAccount();

  await takePhone(third);
  await signIn(login, PASSWORD);
  await paired(anew, true, 3);
  expect((await listContacts()).map(({ name }) => name)).toEqual(['Борис']);
});
