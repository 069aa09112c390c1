/*
 * Drives a profile store through sign-in, sign-out, registration, restore and deletion on a device
 * held in memory, and compares what is left in its secrets, disk and blobs. A test starts from an
 * emptied device, gets its store from `startApp`, and often writes entries straight to the device
 * to stand for data from elsewhere. Hooks and the share module are replaced where a test needs a
 * change to fail or to be overtaken midway. Refusals are checked together with what they must
 * leave untouched.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { provideNativeModule } from '@/native/find-module.memory';
import { device, mediaOf, resetDevice, SERVER, sealed, somebody, startApp } from './device.fixture';
import { provideProfileServices } from './native-profile';
import { emptyCallJournal } from './other-profile-guard';
import type { ProfileStore } from './session-store';

const ada = somebody('ada');
const boris = somebody('boris');
const owner = ada.identity.publicKey;
const peer = 'c'.repeat(64);
const id = '1'.repeat(32);
const OTHER = 'На устройстве уже есть другой профиль. Данные не заменены.';
const DAMAGED_BACKUP = 'Файл резервной копии повреждён или неполон. Данные не изменены.';

const signIn = (store: ProfileStore, { identity, login, url, values }: typeof ada) =>
  store.commit(identity, login, url, values);

// The expected messages below are the Russian ones.
beforeAll(() => applyLanguage('ru'));

beforeEach(() => {
  resetDevice();
  // Some tests bring hooks of their own, and these empty ones keep them from reaching the next
  // test.
  provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner: async () => {} });
});

test('signing out takes every key of the profile off the device, also those of its registration', async () => {
  const store = await startApp();
  await signIn(store, ada);
  await store.signOut();
  const identity = await store.registrationIdentity();
  // The identity is stored with the id of the closed profile, so a second request finds it instead
  // of making another.
  expect(await store.registrationIdentity()).toEqual(identity);
  await expect(store.commitRegistration(boris.identity, 'new', SERVER, [])).rejects.toThrow('Войдите в тот же аккаунт');
  await store.commitRegistration(identity, 'new', SERVER, []);
  await store.signOut();
  // The whole store is searched as one text, so a key counts wherever it is left. The public key
  // may stay, since a returning profile is known by it.
  const secrets = JSON.stringify([...device.secrets]);
  for (const each of [ada.identity, identity]) {
    expect(secrets).not.toContain(each.secretKey);
    expect(secrets).not.toContain(each.historyKey);
  }
  expect(store.signedOutProfile()).toMatchObject({ login: 'new', publicKey: identity.publicKey });
  await expect(store.getIdentity()).rejects.toThrow('Войдите в аккаунт');
});

test('signing out takes the keys of a profile that the device once used before any, and a deletion its login', async () => {
  const store = await startApp();
  const draft = await store.getIdentity();
  // An empty list is an entry of the draft identity but nothing that somebody made, so the sign-in
  // that follows is not refused.
  device.disk.set(`roda.contacts.v1:${draft.publicKey}`, sealed([], draft));
  await signIn(store, ada);
  await store.signOut();
  await store.commitRegistration(await store.registrationIdentity(), 'new', SERVER, []);
  await store.signOut();
  await signIn(store, ada);
  await store.signOut(true);
  await store.finishDeletedProfile();
  // What is kept of a signed-out profile includes its login, here in JSON quotes; a deletion has
  // to take that too.
  expect([...device.secrets.values()].filter(({ value }) => value.includes('"ada"'))).toEqual([]);

  // The draft identity now comes back as a profile, and its sign-out must remove the key that the
  // device had held from the start.
  await store.commit(draft, 'draft', SERVER, []);
  await store.signOut();
  expect(JSON.stringify([...device.secrets])).not.toContain(draft.secretKey);
});

test('two accounts take turns on a device: who returns keeps what it holds of them, and takes only a new access', async () => {
  const store = await startApp();
  await signIn(store, ada);
  const contacts = sealed([{ name: 'Новое имя' }], ada.identity);
  // Differs from what the sign-in brings, so the check after the return shows which of the two was
  // kept.
  device.disk.set(`roda.contacts.v1:${owner}`, contacts);
  await store.signOut();
  // The account entry goes with the sign-out while the contacts stay, and the next sign-in writes
  // it again.
  expect(device.disk.has(`roda.account.v1:${owner}`)).toBe(false);
  await signIn(store, boris);
  expect(await store.getIdentity()).toEqual(boris.identity);
  await store.signOut();
  await signIn(store, ada);
  expect(device.disk.get(`roda.contacts.v1:${owner}`)).toBe(contacts);
  expect(device.disk.has(`roda.account.v1:${owner}`)).toBe(true);
  expect(await store.getIdentity()).toEqual(ada.identity);
});

test('a sign-in never replaces what somebody made on this device', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const store = await startApp();
  const draft = await store.getIdentity();
  const own = (area: string, value: unknown) => device.disk.set(`${area}:${draft.publicKey}`, sealed(value, draft));

  own('roda.contacts.v1', [{ name: 'Ада' }]);
  own('roda.calls.v1', { logs: [] });
  await expect(signIn(store, ada)).rejects.toThrow(`${OTHER} [N3-DC]`);
  // The warning names areas and counts only, never a contact's name or a key.
  expect(warn).toHaveBeenCalledWith(
    'RIVU_PROFILE_GUARD',
    '{"reason":"draft-data","categories":{"roda.contacts.v1":1,"roda.calls.v1":1}}',
  );
  // Only the contacts are emptied. The calls entry without logs stays, and the sign-in succeeds,
  // so the contact alone had stood in the way.
  own('roda.contacts.v1', []);
  await signIn(store, ada);
  await expect(signIn(store, boris)).rejects.toThrow(/\[N2-UACS\]$/);
  // The same identity at another server is refused like another profile.
  await expect(signIn(store, { ...ada, url: 'https://other.test' })).rejects.toThrow(`${OTHER} [N1]`);
  expect(store.ready()).toBe(true);
  warn.mockRestore();
});

// A journal is empty only if everything in it is understood: a missing list of logs, a negative
// time or an unknown field each make it count as data.
test.each([
  [{ logs: [], reads: {}, homeAlertsSeenAt: 5 }, true],
  [{ logs: [{}] }, false],
  [{ reads: {} }, false],
  [{ logs: [], reads: { a: 1 } }, false],
  [{ logs: [], homeAlertsSeenAt: -1 }, false],
  [{ logs: [], unknown: {} }, false],
])('the calls %j are empty: %s', (calls, empty) => {
  expect(emptyCallJournal(calls)).toBe(empty);
});

/**
 * The number at the end of the key has to agree with the `index` inside the sealed text, both 0
 * here; the case that turns the key's 0 into a 1 breaks just that.
 */
const file = `file:${owner}:${peer}:peer:${id}:part:0`;
const sound = sealed({ index: 0, base64: 'AAAA' }, ada.identity);

// The first case has a key that `backupMediaKey` accepts, so it is the proof of the text that must
// refuse it. The second names the owner only as the peer and already fails on its key.
test.each([
  { what: 'media that no blob store takes', items: [[`roda.history.v1:${owner}:${peer}:vps-relay`, 'x']] },
  { what: 'media of another profile', items: [[`file:${peer}:${owner}:me:${id}:part:0`, sound]] },
  {
    what: 'a part under the number of another',
    items: [[file.replace(/0$/, '1'), sound]],
    text: 'Повреждённый фрагмент файла.',
  },
  {
    what: 'a record of the profile store',
    values: [['roda.native-session.v1', '{}']],
    text: 'Не удалось прочитать аккаунт.',
  },
  {
    what: 'a damaged history',
    values: [[`roda.history.v1:${owner}:${peer}:vps-relay`, '{"kind":"rivu-local-history-plain"}']],
    text: 'Не удалось прочитать локальную историю. Данные сохранены.',
  },
] as { what: string; items?: [string, string][]; values?: [string, string][]; text?: string }[])(
  'a backup with $what is refused before anything changes',
  async ({ items = [], values = [], text = DAMAGED_BACKUP }) => {
    const store = await startApp();
    const restore = (more: typeof items) =>
      store.restoreBackup(ada.identity, 'ada', SERVER, values, mediaOf([[file, sound], ...more]));
    await expect(restore(items)).rejects.toThrow(text);
    expect(store.ready()).toBe(true);
    // A blob entry without a value counts as removed.
    expect([...device.secrets, ...device.disk, ...[...device.blobs.values()].filter(Boolean)]).toEqual([]);
  },
);

// All four belong to somebody other than the profile being restored, and each is found by a
// different pattern: a known area, the archive, two keys in a row, and a file.
test.each([
  `roda.contacts.v1:${peer}`,
  `roda.secure-staged.v3:${peer}:index`,
  `${peer}:${owner}:me:${id}`,
  `file:${peer}:`,
])('a backup is refused while the device holds %s', async key => {
  const store = await startApp();
  device.disk.set(key, 'x');
  await expect(store.restoreBackup(ada.identity, 'ada', SERVER, [], mediaOf([]))).rejects.toThrow(OTHER);
});

test('a deleted profile can be erased although the pages of a history are damaged', async () => {
  const store = await startApp();
  await signIn(store, ada);
  const history = `roda.history.v1:${owner}:${peer}:vps-relay`;
  // These pages can't be read as a history, so the erasure must not depend on opening them.
  device.disk.set(history, '{"kind":"rivu-personal-history-pages","v":1,"rows":"?"}');
  device.disk.set(`${history}:history-page:${'d'.repeat(64)}`, 'x');
  await store.signOut(true);
  // Between the deletion and its end the profile can't come back, as its data would be erased
  // under it.
  await expect(signIn(store, ada)).rejects.toThrow('Аккаунт удалён');
  await store.finishDeletedProfile();
  expect([...device.disk]).toEqual([]);
  expect(store.isSignedOut()).toBe(false);
  expect((await store.getIdentity()).publicKey).not.toBe(owner);
});

test('what an interrupted restore staged is removed, one entry at a time', async () => {
  const store = await startApp();
  const staged = `roda.native-backup-stage:${id}:`;
  device.disk.set(`${staged}0`, 'x');
  device.blobs.set(`stage ${staged}1`, 'x').set(`stage ${staged}2`, 'x');
  const steps: boolean[] = [];
  while (!steps.at(-1)) steps.push((await store.cleanupOrphanStagesStep(() => {})).done);
  // The disk entry goes first, and that step is not the last because blobs may remain. The second
  // step removes one blob of two, the third the other, and only then is the work done.
  expect(steps).toEqual([false, false, true]);
  expect([...device.disk, ...[...device.blobs.values()].filter(Boolean)]).toEqual([]);
  const stop = () => {
    throw new Error('stopped');
  };
  // `check` is asked before anything is read, so it stops the work even with nothing left to
  // remove.
  await expect(store.cleanupOrphanStagesStep(stop)).rejects.toThrow('stopped');
});

test('a profile that came while the secure device of another was retired is not closed', async () => {
  const store = await startApp();
  await signIn(store, ada);
  let retired = false;
  const beforeClose = async () => {
    // The sign-out inside the hook calls the hook again; without this flag it would never end.
    if (retired) return;
    retired = true;
    // The hook uses the same store, so it would wait for itself if the outer sign-out kept its
    // place in the queue meanwhile.
    await store.signOut();
    await store.commitRegistration(await store.registrationIdentity(), 'new', SERVER, []);
  };
  provideProfileServices({ lifecycle: { beforeClose }, clearPreparedMediaOwner: async () => {} });
  await expect(store.signOut()).rejects.toThrow('Профиль изменился. Повторите выход.');
  // The newly registered profile is still open: the outer sign-out was meant for ada and must not
  // close it.
  expect(store.isSignedOut()).toBe(false);
});

// The last text is well formed, but its public key does not belong to its secret key.
test.each([
  ['{"v":2}', 'Не удалось прочитать состояние входа. Данные сохранены.'],
  ['no JSON', 'Не удалось прочитать состояние входа. Данные сохранены.'],
  [JSON.stringify({ v: 1, state: 'active', identity: ada.identity }), 'Не удалось прочитать аккаунт.'],
  [
    JSON.stringify({ v: 1, state: 'active', identity: { ...ada.identity, publicKey: peer } }),
    'Ключ устройства повреждён.',
  ],
])('a damaged session %s stays as it is, and nothing opens', async (text, failure) => {
  device.secrets.set('roda.native-session.v1', { value: text, access: 'after-first-unlock' });
  await expect(startApp()).rejects.toThrow(failure);
  // The text is not overwritten or removed, so a failed start loses nothing.
  expect(device.secrets.get('roda.native-session.v1')?.value).toBe(text);
});

test('an activation that fails is repeated as the same one, with the profile closed until then', async () => {
  const store = await startApp();
  const activations: unknown[][] = [];
  const beforeActivate = async (...activation: unknown[]) => {
    activations.push(activation);
    if (activations.length === 1) throw new Error('engine busy');
  };
  provideProfileServices({ lifecycle: { beforeActivate }, clearPreparedMediaOwner: async () => {} });
  const seen: boolean[] = [];
  store.watch(() => seen.push(store.ready()));
  await expect(signIn(store, ada)).rejects.toThrow('engine busy');
  // The first attempt has left an unfinished import. Another sign-in may not start over it; only
  // `initialize` takes it up.
  await expect(signIn(store, ada)).rejects.toThrow('Не удалось прочитать состояние входа.');
  await store.initialize();
  // The watchers hear once of the closed profile after the failure and once of the open one after
  // the repeat.
  expect(seen).toEqual([false, true]);
  // Both calls carry the same import id, by which a hook can tell a repeat from a new activation.
  expect(activations).toEqual([activations[0], activations[0]]);
  expect(activations[0]).toEqual([ada.identity, 'login', expect.stringMatching(/^[0-9a-f]{32}$/)]);
  expect(store.loadedIdentity()).toEqual(ada.identity);
});

test('the share sheet lets go of the profile before the session changes, and only then', async () => {
  const store = await startApp();
  let held: string | null = 'keys';
  let refuses = true;
  provideNativeModule('RivuSystemShare', {
    async setContext(context: string | null) {
      if (refuses) throw new Error('busy');
      held = context;
    },
  });
  try {
    await expect(signIn(store, ada)).rejects.toThrow('busy');
    // The refusal came before the session was written, so the share sheet can't hold the keys of
    // one profile while another is active.
    expect(device.secrets.has('roda.native-session.v1')).toBe(false);
    refuses = false;
    // No second sign-in is needed: the start finds the pending import and finishes it, which the
    // session below shows.
    await store.initialize();
    expect(held).toBeNull();
    expect(device.secrets.get('roda.native-session.v1')?.access).toBe('after-first-unlock');
    await store.signOut();
    await store.registrationIdentity();
    expect(device.secrets.get('roda.native-registration.v1')?.access).toBe('when-unlocked');
  } finally {
    // The module is shared by the tests, so it has to go even when an expectation fails.
    provideNativeModule('RivuSystemShare', null);
  }
});

test('starts share one run, and a start behind another change sees its outcome', async () => {
  const store = await startApp();
  const first = store.initialize();
  expect(store.initialize()).toBe(first);
  // An operation that enters the queue ends the sharing, since a start requested after it must see
  // what it did.
  const change = store.getIdentity();
  const second = store.initialize();
  expect(second).not.toBe(first);
  await Promise.all([first, change, second]);
  expect(store.loadedIdentity()).toEqual(await change);
});
