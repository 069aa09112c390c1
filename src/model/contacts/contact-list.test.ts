/*
 * Runs the operations on the stored contact list against a store in memory and pins down what they
 * show, merge, refuse and leave untouched. Entries are put in place through `storeContacts` or raw
 * store keys, changed by the functions under test, and read back with `listContacts`, which hides
 * those whose pairing does not match. The table of merges calls `updatedContact` directly, without
 * storage. Where writes are counted, `watchAccountChanges` does it, since `changeContacts` signals
 * after a stored change and stays silent when the edit gives its array back.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Identity } from '@/core/crypto/identity';
import { contactsKey } from '@/core/crypto/profile/stored-keys';
import { pairStateKey, setPairState } from '@/core/storage/history/pair-state';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { watchAccountChanges } from './account-listeners';
import {
  changeContact,
  changeContacts,
  listContacts,
  saveContact,
  saveSharedContact,
  setContactFavorite,
  setContactSound,
} from './contact-list';
import { reorderContacts } from './contact-order';
import type { Contact } from './contact-record';
import { updatedContact } from './contact-update';
import { openProfile, person, storeContacts } from './contacts.fixture';
import { fillTestContacts } from './test-contacts';
import { assertShareableContact, isTestingContactKey, rememberTestingContactKeys } from './unshareable-contacts';

const epoch = 'e'.repeat(32);
const pair = (active: boolean, cleaned: boolean) => ({ epoch, active, cleaned });

let me: Identity;
beforeEach(async () => {
  // The store is emptied before the profile is opened: a list left under another profile's key
  // would make `listContacts` refuse to answer.
  keyValueStore.entries.clear();
  me = await openProfile();
});

const names = async () => (await listContacts()).map(contact => contact.name);

test('the list shows whom the user is paired with', async () => {
  expect(await listContacts()).toEqual([]);
  const paired = ['1', '2', '3', '4'].map(letter => person(letter, { pairEpoch: epoch }));
  await storeContacts(me, [...paired, person('5')]);
  // Contact 1 has an active, cleaned pairing of its own epoch and is shown. Contact 2 is neither
  // active nor cleaned, and the state of contact 3 names another epoch, so both are hidden.
  // Contacts 4 and 5 have no state at all, which hides nobody.
  await setPairState(me.publicKey, paired[0]!.publicKey, pair(true, true));
  await setPairState(me.publicKey, paired[1]!.publicKey, pair(false, false));
  await setPairState(me.publicKey, paired[2]!.publicKey, { ...pair(true, true), epoch: 'f'.repeat(32) });
  expect(await names()).toEqual(['1', '4', '5']);

  // The read cache hands out a copy of each contact, so a reader who writes to one does not alter
  // what the next reader gets.
  const [first] = await listContacts();
  first!.name = 'changed by a reader';
  expect(await names()).toEqual(['1', '4', '5']);
});

test('the contacts of another profile are no empty list', async () => {
  keyValueStore.entries.set(contactsKey('f'.repeat(64)), 'sealed');
  const refusal = 'Найдены контакты другого сохранённого профиля.';
  await expect(listContacts()).rejects.toThrow(refusal);
  // Both ways of adding read the list before they write. Otherwise they would create a list under
  // the own key, and from then on the other profile's list would go unnoticed, because
  // `readContacts` looks for other lists only when its own is absent.
  await expect(saveSharedContact(person('a'))).rejects.toThrow(refusal);
  await expect(fillTestContacts()).rejects.toThrow(refusal);
  expect(keyValueStore.entries.has(contactsKey(me.publicKey))).toBe(false);
});

test('a pasted key is stored in its one form, and a bad contact not at all', async () => {
  await saveContact(person('a', { publicKey: ` ${'A'.repeat(64)}\n` }));
  expect((await listContacts())[0]!.publicKey).toBe('a'.repeat(64));
  for (const bad of [{ name: ' ' }, { mode: 'relay' }, { birthday: '9999-01-01' }, { phone: 'no' }]) {
    await expect(saveContact({ ...person('b'), ...bad } as Contact)).rejects.toThrow('Неверные данные контакта.');
  }
  // The contact names an epoch for which no pair state is known. `assertPairWritable` throws
  // inside the edit, before anything is sealed, so the list keeps its one entry.
  await expect(saveContact(person('b', { pairEpoch: epoch }))).rejects.toThrow('Обновите список контактов');
  expect(await names()).toEqual(['a']);
});

test('a contact can be edited before the server was asked for the pairings', async () => {
  const contact = person('7', { pairEpoch: epoch });
  await storeContacts(me, [contact]);
  // Written straight to the store, past `setPairState`, as it is after a start without the server.
  // `saveContact` has to load this state itself before `assertPairWritable` asks for it.
  keyValueStore.entries.set(pairStateKey(me.publicKey, contact.publicKey), JSON.stringify(pair(true, true)));
  await saveContact({ ...contact, name: 'Mum' });
  expect(await names()).toEqual(['Mum']);
});

const photo = (name: string) => `data:image/png;base64,${name}`;
/**
 * The revisions decide between two copies: 7 stands for what the peer published last, 5 for a copy
 * from before that.
 */
const published = { profileName: 'New', profileRevision: 7, profilePhoto: photo('new'), profilePhotoRevision: 7 };
const older = { profileName: 'Old', profileRevision: 5, profilePhoto: photo('old'), profilePhotoRevision: 5 };

// Each row gives the known entry, the entry to save and the result. Published fields follow the
// higher revision, so 5 saved over 7 leaves 7 standing, while a name or picture of the user's own
// is kept along with the newer published fields.
test.each<[string, Partial<Contact> | undefined, Partial<Contact>, Partial<Contact>]>([
  [
    'an older copy leaves what the peer published since',
    { name: 'New', photo: photo('new'), ...published },
    { name: 'Old', photo: photo('old'), photoIsCustom: false, ...older },
    { name: 'New', photo: photo('new'), photoIsCustom: false, ...published },
  ],
  [
    'a copy from before the first profile leaves the name alone, too',
    { name: 'New', nameIsCustom: false, ...published },
    { name: 'Invited', note: 'Met at sea' },
    { name: 'New', nameIsCustom: false, note: 'Met at sea', ...published },
  ],
  [
    'an older copy with a name of the user’s own',
    { name: 'New', ...published },
    { name: 'Mum', nameIsCustom: true, ...older },
    { name: 'Mum', nameIsCustom: true, ...published },
  ],
  [
    'another name is the user’s own, even without the mark',
    { name: 'New', ...published },
    { name: 'Mum', ...published },
    { name: 'Mum', nameIsCustom: true, ...published },
  ],
  [
    'a chosen picture',
    { name: 'New', photo: photo('new'), ...published },
    { name: 'New', photo: photo('mine'), photoIsCustom: true, ...published },
    { name: 'New', photo: photo('mine'), photoIsCustom: true, ...published },
  ],
  [
    'a cleared picture gives way to the published one',
    { name: 'New', photo: photo('mine'), photoIsCustom: true, ...published },
    { name: 'New', photo: '', photoIsCustom: false, ...published },
    { name: 'New', photo: photo('new'), photoIsCustom: false, ...published },
  ],
  [
    'what the caller leaves out stays, and a test slot always does',
    { name: 'New', note: 'kept', testSlot: 3 },
    { name: 'New', phone: '1', testSlot: 5 },
    { name: 'New', note: 'kept', phone: '1', testSlot: 3 },
  ],
  ['a new contact', undefined, { name: 'New', photo: photo('x') }, { name: 'New', photo: photo('x') }],
])('saving a contact: %s', (_, known, given, result) => {
  // `toMatchObject` compares the members that the row names and lets further ones pass, so a row
  // does not rule out additional fields in the result.
  expect(updatedContact(known && person('a', known), person('a', given))).toMatchObject(person('a', result));
});

test('a shared contact is added once, and only while the caller wants it', async () => {
  const shared = { publicKey: 'a'.repeat(64), name: ' Ada ', photo: photo('x'), accountId: '1'.repeat(32) };
  expect(await saveSharedContact({ ...shared, publicKey: me.publicKey })).toBe('self');
  // The guard ends at each question in turn: before, during and right before the write.
  for (let yes = 0; yes < 3; yes++) {
    // The count starts anew in each round. With `yes` at 0 the first question is refused, at 1 the
    // one after the identity was read, and at 2 the one inside the edit, where giving the array
    // back leaves the store as it was.
    let asked = 0;
    expect(await saveSharedContact(shared, () => asked++ < yes)).toBe('cancelled');
  }
  expect(await names()).toEqual([]);
  expect(await saveSharedContact(shared)).toBe('added');
  expect(await saveSharedContact(shared)).toBe('exists');
  // Another key with the same `accountId` counts as the same person.
  expect(await saveSharedContact({ ...shared, publicKey: 'b'.repeat(64) })).toBe('exists');
  expect(await listContacts()).toEqual([
    person('a', { name: 'Ada', nameIsCustom: false, accountId: '1'.repeat(32), favorite: false }),
  ]);
  // Unlike `saveContact`, which brings a pasted key into its one form, this way in refuses a key
  // that is not in that form already.
  await expect(saveSharedContact({ ...shared, publicKey: 'A'.repeat(64) })).rejects.toThrow(
    'Неверные данные контакта.',
  );
  await expect(saveSharedContact(person('c', { pairEpoch: epoch }))).rejects.toThrow('Обновите список контактов');
});

test('nobody becomes a contact for whom nothing can be sealed: a status is sealed for all of them', async () => {
  const contact = person('a', { publicKey: '01'.padEnd(64, '0') });
  // The two functions share no path before the write, so each has to call `requireSealable`
  // itself.
  for (const save of [saveContact, saveSharedContact]) await expect(save(contact)).rejects.toThrow('Ключ собеседника');
});

test('a favourite that is one already costs no write; a contact that is gone fails', async () => {
  await storeContacts(me, [person('a')]);
  let signals = 0;
  const stop = watchAccountChanges(() => signals++);
  // A missing favourite mark counts as false, so the edit gives the same object back,
  // `mapContacts` the same array, and nothing is stored or signalled.
  await setContactFavorite('a'.repeat(64), false);
  expect(signals).toBe(0);
  await setContactFavorite('a'.repeat(64), true);
  await setContactSound('a'.repeat(64), false);
  stop();
  expect(signals).toBe(2);
  expect(await listContacts()).toEqual([person('a', { favorite: true, notificationSound: false })]);
  await expect(setContactFavorite('b'.repeat(64), true)).rejects.toThrow('Добавить его в избранное нельзя.');
  await expect(setContactSound('b'.repeat(64), true)).rejects.toThrow('Контакт уже удалён.');
});

test('what the user sets about a contact changes nothing else', async () => {
  const key = 'a'.repeat(64);
  const published = { profileName: 'Anna', profilePhoto: photo('her'), photo: photo('her'), photoIsCustom: false };
  const known = person('a', { name: 'Anna', nameIsCustom: false, ...published });
  await storeContacts(me, [known]);
  await changeContact(key, { phone: '+7 900', birthday: '1990-03-12' });
  const typed = { phone: '+7 900', birthday: '1990-03-12' };
  // The times come from the clock, so any number will do. They are set for the typed details that
  // the change names.
  expect(await listContacts()).toEqual([
    { ...known, ...typed, phoneAt: expect.any(Number), birthdayAt: expect.any(Number) },
  ]);
  await changeContact(key, { name: 'Mum', photo: photo('mine') }, me.publicKey);
  expect(await listContacts()).toMatchObject([
    { name: 'Mum', nameIsCustom: true, photo: photo('mine'), photoIsCustom: true, profilePhoto: photo('her') },
  ]);
  // The empty text is no picture but a return to the published one: `photo` is taken from
  // `profilePhoto` again and the mark is cleared. The name, which this change does not mention,
  // stays the user's own.
  await changeContact(key, { photo: '' });
  expect(await listContacts()).toMatchObject([{ name: 'Mum', photo: photo('her'), photoIsCustom: false }]);

  const before = await listContacts();
  for (const wrong of [{ name: ' ' }, { phone: 'home' }, { birthday: '2999-01-01' }, { photo: 'https://a.b/c.png' }]) {
    await expect(changeContact(key, wrong)).rejects.toThrow('Неверные данные контакта.');
  }
  // First a known contact with an owner who is not signed in, then an unknown contact with no
  // owner given. Both fail with the same message.
  for (const [peer, owner] of [[key, 'f'.repeat(64)] as const, ['b'.repeat(64)] as const]) {
    await expect(changeContact(peer, { name: 'Eve' }, owner)).rejects.toThrow('Контакт больше недоступен.');
  }
  expect(await listContacts()).toEqual(before);
});

test.each<[string, () => Promise<unknown>, (list: Contact[]) => boolean]>([
  ['a favourite', () => setContactFavorite('a'.repeat(64), true), ([a]) => a!.favorite === true],
  ['a sound', () => setContactSound('a'.repeat(64), false), ([a]) => a!.notificationSound === false],
  ['a note', () => changeContact('a'.repeat(64), { note: 'Near' }), ([a]) => a!.note === 'Near'],
  ['an order', () => reorderContacts('contacts', ['c'.repeat(64)]), ([a]) => a!.listOrder !== undefined],
  ['a shared contact', () => saveSharedContact(person('d')), list => list.some(contact => contact.name === 'd')],
  ['test contacts', () => fillTestContacts(), list => list.length === 14],
])('%s: nothing that is written in between is undone', async (_, write, isDone) => {
  // Each round lets the other write begin one microtask later than the round before, from 0 to 23,
  // so that it falls between different steps of the write under test. The list is stored afresh
  // each time, because the round before has removed b.
  for (let turns = 0; turns < 24; turns += 1) {
    await storeContacts(me, [person('a'), person('b'), person('c')]);
    const writing = write();
    for (let turn = 0; turn < turns; turn++) await Promise.resolve();
    // This write does not go through `queueContactWrite`, so it can land in the middle of a queued
    // one. An operation that stored a list it had read too early would bring b back or lose the
    // new picture of c.
    await changeContacts(me, contacts =>
      contacts
        .filter(contact => contact.name !== 'b')
        .map(contact => (contact.name === 'c' ? { ...contact, photo: photo('new') } : contact)),
    );
    await writing;
    const list = (await listContacts()).sort((one, other) => (one.publicKey < other.publicKey ? -1 : 1));
    const known = list.filter(contact => 'abc'.includes(contact.name));
    expect(known.map(contact => [contact.name, contact.photo])).toEqual([
      ['a', undefined],
      ['c', photo('new')],
    ]);
    // Contact a is put first because the checks look at the first entry, and keys of added
    // contacts may sort before it. For test contacts, 14 means a and c plus twelve new ones.
    expect(isDone([known[0]!, ...list.filter(contact => contact !== known[0])])).toBe(true);
  }
});

test('test contacts are never passed on', async () => {
  // Thirteen keys are more than one call accepts. The refused call remembers none of them, whereas
  // `listContacts` passes them on in slices, so the last key is known as well.
  const keys = Array.from({ length: 13 }, (_, index) => index.toString(16).padStart(64, 'd'));
  expect(() => rememberTestingContactKeys(keys)).toThrow('Неверные тестовые контакты.');
  expect(isTestingContactKey(keys[0]!)).toBe(false);
  await storeContacts(
    me,
    keys.map(publicKey => person('a', { publicKey, testSlot: 1 })),
  );
  await listContacts();
  expect(keys.every(isTestingContactKey)).toBe(true);
  expect(() => assertShareableContact(keys[12]!)).toThrow('Тестовые контакты нельзя');
  assertShareableContact('a'.repeat(64));
});
