/*
 * Runs the letter store against a fixture device whose disk the tests can read and spoil directly.
 * Each test opens a profile, stores letters through saveSocialLetter, makes one change and
 * compares the whole list, so that an unwanted effect on a neighbouring letter shows too. The
 * store remembers the list it read last, which is why copies, raw stored text and the count of
 * notifications are checked besides the letters themselves.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Identity } from '@/core/crypto/identity';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { setPairState } from '@/core/storage/history/pair-state';
import { loadVoice, saveVoice } from '@/core/storage/media/voice-store';
import { openProfile } from '../contacts/contacts.fixture';
import {
  failSocialDelivery,
  listSocialLettersFor,
  markSocialHomeSeen,
  markSocialOpened,
  recordSocialVisible,
  removePeerLetters,
  removeSocialLetter,
  saveSocialLetter,
  setMailboxFavorites,
  setSocialStatus,
  socialLettersKey,
  watchSocialLetters,
} from './letter-store';
import { letter, peer } from './letters.fixture';
import { type SocialLetter, socialLetterRef } from './social-letter';

const secure = { secureRoom: 'd'.repeat(64), secureSender: 'e'.repeat(32) };
/**
 * Matches letter 1 when that is stored with `secure`: failSocialDelivery compares room and device
 * with the letter's own before it notes the reason.
 */
const failure = { room: secure.secureRoom, device: secure.secureSender, id: letter('1').id, reason: 'closed' } as const;
let me: Identity;

/**
 * Saves one letter after another, so the order of the arguments is the order in the list.
 */
async function stored(...letters: SocialLetter[]): Promise<void> {
  for (const each of letters) await saveSocialLetter(me, each);
}

beforeEach(async () => {
  resetDevice();
  me = await openProfile();
});

test('letters stay in the order in which they came, and those who watch hear of each change once', async () => {
  // The listener throws on purpose: watchSocialLetters swallows that, so the saves below must
  // still succeed.
  const heard = vi.fn(() => {
    throw new Error('A broken screen');
  });
  const stop = watchSocialLetters(heard);
  // Both saves begin before either has ended. Each must work on the list the other left, or one of
  // the two letters would be lost.
  await Promise.all([stored(letter('2')), stored(letter('1', { from: 'peer' }))]);
  expect(await listSocialLettersFor(me)).toEqual([letter('2'), letter('1', { from: 'peer' })]);
  expect(heard).toHaveBeenCalledTimes(2);

  // Neither change makes a difference: the letter is pending already, and `favorite: false`
  // becomes undefined, which counts the same as a missing field. So the stored text stays as it is
  // and nobody is notified.
  const text = device.disk.get(socialLettersKey(me));
  await setSocialStatus(me, peer, [letter('2').id], 'pending');
  await setMailboxFavorites(me, new Set([socialLetterRef(letter('2'))]), false);
  expect(heard).toHaveBeenCalledTimes(2);
  expect(device.disk.get(socialLettersKey(me))).toBe(text);
  stop();
});

test('what a caller does to its copy changes nothing here', async () => {
  const voice = { mime: 'audio/mp4', duration: 900, bytes: 3 } as const;
  await stored(letter('1', { voice }));
  const [copy] = await listSocialLettersFor(me);
  // The nested recording is changed as well as the letter, because a shallow copy would still
  // share `voice` with the remembered list.
  Object.assign(copy!.voice!, { bytes: 4 });
  Object.assign(copy!, { title: 'Another' });
  expect(await listSocialLettersFor(me)).toEqual([letter('1', { voice })]);
});

test('nothing is written over a damaged list', async () => {
  // The list is opened before the change is applied, so a text that can't be read fails the save
  // and stays on the disk.
  device.disk.set(socialLettersKey(me), 'damaged');
  await expect(stored(letter('1'))).rejects.toThrow();
  expect(device.disk.get(socialLettersKey(me))).toBe('damaged');
});

test('a letter that was on its way when the contact was removed is not stored', async () => {
  const pair = { epoch: 'a'.repeat(32), active: true, cleaned: true, revision: 1 };
  await setPairState(me.publicKey, peer, pair);
  // Not awaited, so that the save starts while the removal is under way; the check inside the
  // queued change is what refuses the letter.
  const removal = setPairState(me.publicKey, peer, { ...pair, active: false, revision: 2 });
  await expect(stored(letter('1'))).rejects.toThrow('Контакт удалён.');
  await removal;
  expect(await listSocialLettersFor(me)).toEqual([]);
  await setPairState(me.publicKey, peer, { ...pair, revision: 3 });
});

// Each row gives the name, what letter 1 has before, the change, and what it must have gained. The
// changes are functions because `me` is assigned only in beforeEach, after this table is built.
test.each<[string, Partial<SocialLetter>, () => Promise<void>, Partial<SocialLetter>]>([
  ['delivered', {}, () => setSocialStatus(me, peer, [letter('1').id], 'delivered'), { status: 'delivered' }],
  ['opened before', { openedAt: 7 }, () => markSocialOpened(letter('1')), { openedAt: 7 }],
  ['a favourite', {}, () => setMailboxFavorites(me, new Set([socialLetterRef(letter('1'))]), true), { favorite: true }],
  [
    'seen while it was closed',
    { from: 'peer', mode: 'together' },
    () => recordSocialVisible(me, `${peer}:peer:${letter('1').id}`),
    { homeNoticeSeen: true, seenPending: true },
  ],
  [
    'seen after it was declined',
    { from: 'peer', mode: 'together', declinedAt: 5 },
    () => recordSocialVisible(me, `${peer}:peer:${letter('1').id}`),
    { homeNoticeSeen: true },
  ],
  ['noticed', { from: 'peer' }, () => markSocialHomeSeen(me, peer), { homeNoticeSeen: true }],
  ['one of another contact', { from: 'peer' }, () => markSocialHomeSeen(me, 'b'.repeat(64)), {}],
  ['never sent', secure, () => failSocialDelivery(me, peer, failure, () => {}), { secureFailure: 'closed' }],
])('a letter is %s', async (_, before, change, after) => {
  // Letter 2 stands by as a witness: no row may alter it.
  await stored(letter('1', before), letter('2'));
  await change();
  expect(await listSocialLettersFor(me)).toEqual([letter('1', { ...before, ...after }), letter('2')]);
});

test('a failure that does not fit its letter changes nothing', async () => {
  // Letter 1 is secure but has left already, and letter 2 could still fail, so each refusal below
  // has one cause.
  await stored(letter('1', { ...secure, status: 'queued' }), letter('2', secure));
  const fail = (more: object) => failSocialDelivery(me, peer, { ...failure, ...more }, () => {});
  await expect(fail({})).rejects.toThrow('Доставленный конверт нельзя пометить неотправленным.');
  await expect(fail({ id: letter('2').id, room: 'a'.repeat(64) })).rejects.toThrow(
    'Источник неотправленного конверта изменился.',
  );
  // A failure for an unknown letter is passed over in silence, while opening one is an error.
  await fail({ id: letter('3').id });
  await expect(markSocialOpened(letter('3'))).rejects.toThrow('Конверт уже отсутствует на устройстве.');
  expect((await listSocialLettersFor(me)).some(each => each.secureFailure)).toBe(false);
});

test('with a letter go its recording and what waits to be sent, even when the letter is gone already', async () => {
  const { id } = letter('1');
  // The key is written out rather than built with chatHistoryKey, so a change of the stored format
  // would be noticed here.
  const outbox = `roda.history.v1:${me.publicKey}:${peer}:vps-relay:outbox:${id}`;
  // The letter itself is never saved: the removal must clear the recording and the outbox though
  // the list is empty.
  await saveVoice(me, peer, 'me', id, { mime: 'audio/mp4', duration: 900, bytes: 3, base64: 'AAAA' });
  device.disk.set(outbox, 'packet');
  await removeSocialLetter(me, letter('1'));
  await expect(loadVoice(me, peer, 'me', id)).rejects.toThrow();
  expect(device.disk.has(outbox)).toBe(false);
});

test('the letters of a contact go while that is still wanted', async () => {
  await stored(letter('1'), letter('2', { peer: 'b'.repeat(64) }));
  // `isDue` is asked when the change runs; false hands back the same list.
  await removePeerLetters(me, peer, () => false);
  expect(await listSocialLettersFor(me)).toHaveLength(2);
  await removePeerLetters(me, peer);
  expect(await listSocialLettersFor(me)).toEqual([letter('2', { peer: 'b'.repeat(64) })]);
});
