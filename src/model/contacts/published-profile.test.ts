/*
 * Checks how a contact's published profile is validated, merged into the list entry and stored.
 * Two tables run on plain values: one sends variants of a valid profile through
 * `parseContactProfile`, the other compares an entry before and after `withProfile`. The last test
 * goes through storage, where the pairing, the open profile and the change signal come into play.
 */
import { expect, test } from 'vitest';
import { setPairState } from '@/core/storage/history/pair-state';
import { watchAccountChanges } from './account-listeners';
import { listContacts } from './contact-list';
import type { Contact } from './contact-record';
import { openProfile, person, storeContacts } from './contacts.fixture';
import { applyContactProfile, type ContactProfile, parseContactProfile, withProfile } from './published-profile';

const now = 1_700_000_000_000;
const profile: ContactProfile = { name: 'New', revision: 7, previousNames: ['Old'] };
const photo = (name: string) => `data:image/png;base64,${name}`;

/** The start of a PNG file, which tells its size. */
function pngOf(width: number, height: number): string {
  // A PNG starts with 8 bytes of signature, then the length and name of the header chunk, so width
  // lies at byte 16 and height at 20. No pixels follow: a verdict can rest on the header alone.
  const start = Buffer.from('89504e470d0a1a0a0000000d494844520000000000000000', 'hex');
  start.writeUInt32BE(width, 16);
  start.writeUInt32BE(height, 20);
  return photo(start.toString('base64'));
}

// The clock tolerance is inclusive: 300,000 ms ahead passes, one more fails. The 33 equal names
// fail although one would remain, because the length is checked before duplicates are dropped.
test.each([
  [{ revision: now + 300_000 }, true],
  [{ revision: now + 300_001 }, false],
  [{ revision: -1 }, false],
  [{ previousNames: Array(33).fill('Old') }, false],
  [{ previousNames: ['Old', ''] }, false],
  [{ name: 'New ' }, false],
  [{ name: 'Ne\tw' }, false],
  [{ name: 'N\u202eew' }, false],
  [{ photo: '' }, true],
  [{ photo: pngOf(2048, 2048) }, true],
  [{ photo: pngOf(22_000, 22_000) }, false],
  // A browser draws it under any name, and nobody has looked at its size.
  [{ photo: photo(Buffer.from('BM'.padEnd(64)).toString('base64')) }, false],
  [{ photo: 'https://example.org/a.png' }, false],
])('a profile with %o is accepted: %s', (change, isValid) => {
  // The extra member `more` has to be gone from the result, since the parser copies only the
  // members it knows.
  const value = { ...profile, ...change };
  if (isValid) expect(parseContactProfile({ ...value, more: 1 }, now)).toEqual(value);
  else expect(() => parseContactProfile(value, now)).toThrow('Неверные данные контакта.');
});

// Each row gives the entry held, what differs from `profile`, and the members expected afterwards;
// null means no change. With a picture held from revision 3 and a profile of revision 7 that names
// none, `profilePhotoRevision` becomes 3 before `profileRevision` moves to 7, so a picture of
// revision 5 arriving late would still count.
test.each<[string, Partial<Contact>, Partial<ContactProfile>, Partial<Contact> | null]>([
  ['a new name', { name: 'Old' }, {}, { name: 'New', nameIsCustom: false }],
  ['a name of the user’s own', { name: 'Mum' }, {}, { name: 'Mum', nameIsCustom: true, profileName: 'New' }],
  ['no news', { name: 'Old', profileRevision: 7 }, {}, null],
  [
    'a new picture',
    { photo: photo('a'), profilePhoto: photo('a'), profileRevision: 3 },
    { photo: photo('b') },
    { photo: photo('b'), photoIsCustom: false, profilePhoto: photo('b'), profilePhotoRevision: 7 },
  ],
  [
    'a picture of the user’s own',
    { photo: photo('mine'), profilePhoto: photo('a') },
    { photo: '' },
    { photo: photo('mine'), photoIsCustom: true, profilePhoto: '' },
  ],
  [
    'a picture that was lost',
    { photo: '', profilePhoto: photo('b'), profilePhotoRevision: 7, profileRevision: 7 },
    { photo: photo('b') },
    { photo: photo('b'), photoIsCustom: false },
  ],
  [
    'a removed picture stays removed by an older profile',
    { photo: '', profilePhoto: '', profileRevision: 9 },
    { photo: photo('b') },
    null,
  ],
  [
    'a profile that says nothing of a picture',
    { photo: photo('a'), profilePhoto: photo('a'), profileRevision: 3 },
    {},
    { photo: photo('a'), profilePhoto: photo('a'), profilePhotoRevision: 3, profileRevision: 7 },
  ],
])('%s', (_, contact, news, result) => {
  const known = person('a', contact);
  const next = withProfile(known, { ...profile, ...news });
  // No news must give back the same object, not an equal copy.
  if (result) expect(next).toMatchObject(result);
  else expect(next).toBe(known);
});

test('a profile counts for the pairing and the owner for whom it came', async () => {
  const me = await openProfile();
  const peer = 'a'.repeat(64);
  const pairEpoch = 'e'.repeat(32);
  await storeContacts(me, [person('a', { pairEpoch }), person('b')]);
  await setPairState(me.publicKey, peer, { epoch: pairEpoch, active: true, cleaned: true });
  let signals = 0;
  const stop = watchAccountChanges(() => signals++);
  await expect(applyContactProfile(peer, profile, undefined)).rejects.toThrow('Контакт удалён.');
  await expect(applyContactProfile(peer, profile, pairEpoch, () => false)).rejects.toThrow('Профиль изменился.');
  expect(signals).toBe(0);
  // The second call brings the same revision 7, so the entry stays as it is and one signal is all
  // that is heard.
  await applyContactProfile(peer, profile, pairEpoch);
  await applyContactProfile(peer, profile, pairEpoch);
  stop();
  expect(signals).toBe(1);
  expect((await listContacts()).map(contact => contact.profileName)).toEqual(['New', undefined]);
});
