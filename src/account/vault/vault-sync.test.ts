/*
 * Plays several phones of one person against a single test server and checks that their changes
 * are joined, with nobody lost or brought back. takePhone lays the current device aside and
 * returns its content; given such content, it puts that device back, so a test moves between
 * phones by passing these values around. What server.fate returns decides how the server replies.
 * The later tests run startBackgroundUpload with mocked functions and fake timers, to see when it
 * calls them and what status it shows.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { outage } from '@/basics/outage';
import { type DeviceContent, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { applyLanguage } from '@/core/i18n/language';
import { accountChanged } from '@/model/contacts/account-listeners';
import { changeContact, listContacts, saveContact, saveSharedContact } from '@/model/contacts/contact-list';
import { promoteContact } from '@/model/contacts/contact-order';
import { removeContact } from '@/model/contacts/ended-pairings';
import { loadSettings, saveSettings } from '@/model/contacts/own-profile/settings';
import { applyContactProfile } from '@/model/contacts/published-profile';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { appState } from '@/platform/app-state.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { accountServerBeforeEach, PASSWORD, register, takePhone } from '../account.fixture';
import { processAccountInvitations } from '../invitations/invitation-progress';
import { addLinkedContact } from '../invitations/link-invitation';
import { signIn } from '../session/sign-in';
import { signOutAccount } from '../session/sign-out';
import { readAccount } from './account-record';
import { backupStatus, isCopyOutdated, startBackgroundUpload } from './background-upload';
import { hearOtherDevices, syncAccount } from './vault-sync';

const server = accountServerBeforeEach();
afterEach(() => void vi.useRealTimers());
const person = (digit: string) => ({ publicKey: digit.repeat(64), name: digit, mode: 'vps-relay' }) as const;
/**
 * Counts requests, not copies taken: one without an answer counts, and so does a question from
 * hearOtherDevices, which uses the same operation.
 */
const uploads = () => server.operations.filter(operation => operation === 'backup').length;

test('an upload without an answer goes out again as it was, and what is newer follows it', async () => {
  await register(server);
  await syncAccount();
  expect(uploads()).toBe(0);

  await saveContact(person('b'));
  server.fate = () => 'unanswered';
  await expect(syncAccount()).rejects.toThrow('Нет ответа сервера.');
  // A copy, as the store goes on changing the original map. The repeat has to send the pending
  // upload without writing anything; a new seal would show up here as a difference.
  const stored = new Map(keyValueStore.entries);
  await expect(syncAccount()).rejects.toThrow('Нет ответа сервера.');
  expect(keyValueStore.entries).toEqual(stored);

  await saveContact(person('c'));
  server.fate = () => 'answered';
  // The pending upload goes first and holds only b, as it was sealed before c was saved. It
  // becomes revision 2 and leaves its own digest behind, so the next sync sees that c is still to
  // be sent and makes revision 3.
  expect(await syncAccount()).toBeGreaterThan(0);
  expect(await readAccount()).toMatchObject({ revision: 2 });
  await syncAccount();
  expect(await readAccount()).toMatchObject({ revision: 3 });
  expect((await readAccount())?.pending).toBeUndefined();
  await syncAccount();
  // Two without an answer, the repeat that got one, and the one with c. The last sync adds none,
  // because the digests match.
  expect(uploads()).toBe(4);
});

test('what two phones have changed is joined without the password', async () => {
  const { login } = await register(server);
  const first = await takePhone();
  await signIn(login, PASSWORD);
  await saveSettings({ displayName: 'Аня', mode: 'vps-relay' });
  await saveContact(person('b'));
  await syncAccount();

  // This phone still knows revision 1, while the other has made 2. Its upload is answered with the
  // newer copy, which is joined before everything goes up again as revision 3.
  const second = await takePhone(first);
  await saveContact(person('c'));
  await syncAccount();
  expect(await loadSettings()).toMatchObject({ displayName: 'Аня' });
  await takePhone(second);
  await saveContact(person('d'));
  await syncAccount();
  expect((await listContacts()).map(({ name }) => name).sort()).toEqual(['b', 'c', 'd']);
  expect(await readAccount()).toMatchObject({ revision: 4 });
});

test('what is typed last stays, also when the other phone has a clock that runs days ahead', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { login } = await register(server);
  const { publicKey } = person('b');
  await saveContact(person('b'));
  await syncAccount();
  const first = await takePhone();
  await signIn(login, PASSWORD);
  const time = Date.now();
  vi.setSystemTime(time + 10 * 86_400_000);
  await changeContact(publicKey, { note: 'early' });
  await syncAccount();

  vi.setSystemTime(time);
  const second = await takePhone(first);
  await hearOtherDevices();
  // By the clock this change is ten days older than 'early', though it was made after that note
  // had been heard of here. Comparing bare times would let the wrong one win.
  await changeContact(publicKey, { note: 'late' });
  await syncAccount();
  await takePhone(second);
  await hearOtherDevices();
  expect(await listContacts()).toMatchObject([{ note: 'late' }]);
});

test('somebody removed on one phone stays so when the answer to the upload that had added them never reached the other', async () => {
  const { login } = await register(server);
  await saveContact(person('b'));
  server.fate = () => 'unanswered';
  await expect(syncAccount()).rejects.toThrow('Нет ответа сервера.');
  server.fate = () => 'answered';

  const first = await takePhone();
  await signIn(login, PASSWORD);
  await removeContact(person('b').publicKey);
  await saveContact(person('c'));
  // More rounds than the 30 ids that a copy keeps, each with a new note that changes the digest
  // and so forces an upload. Once the list is full, this phone's own previous id makes room, and
  // the id that the first phone waits for stays.
  for (let note = 0; note < 32; note++) {
    await changeContact(person('c').publicKey, { note: `${note}` });
    await syncAccount();
  }

  // It may hear of that in either way.
  for (const hear of [syncAccount, () => signIn(login, PASSWORD)]) {
    await takePhone(first);
    await hear();
    expect(await listContacts()).toMatchObject([{ name: 'c' }]);
  }
});

test('somebody removed on one phone stays so when the other was killed, at any write, while it took them in', async () => {
  const { login } = await register(server);
  const first = await takePhone();
  await signIn(login, PASSWORD);
  await saveContact(person('b'));
  await syncAccount();
  const second = await takePhone(first);
  const killed: DeviceContent[] = [];
  // Each round lets one more write through before the kill, from 0 upwards, until a run needs no
  // more than it is allowed and finishes. Three writes would thus give four phones, the last of
  // them with everything written.
  for (let isKilled = true; isKilled; ) {
    const landed = killed.length;
    isKilled = (await withFailingWrite(landed, 'killed', hearOtherDevices)) > landed;
    killed.push(await takePhone(first));
  }

  await takePhone(second);
  await removeContact(person('b').publicKey);
  await syncAccount();
  for (const phone of killed) {
    await takePhone(phone);
    await signOutAccount();
    await signIn(login, PASSWORD);
    expect(await listContacts()).toEqual([]);
  }
});

test('an earlier server, which knows only uploads, tells what another phone has changed, and keeps it', async () => {
  const { login } = await register(server);
  const first = await takePhone();
  await signIn(login, PASSWORD);
  await saveContact(person('b'));
  await syncAccount();
  await takePhone(first);
  for (let heard = 0; heard < 2; heard++) {
    const asked = uploads();
    // The bare question with a revision comes first and gets 400; the upload with revision 0 that
    // follows is answered with the server's copy. The count is read anew in each round because it
    // goes on growing.
    server.fate = () => (uploads() > asked + 1 ? 'answered' : { status: 400, reply: { error: 'Неверный запрос.' } });
    await hearOtherDevices();
    expect(await listContacts()).toMatchObject([{ name: 'b' }]);
    expect(await readAccount()).toMatchObject({ revision: 2 });
  }
});

test('a server that has lost its newest data takes nobody from the list', async () => {
  await register(server);
  await saveContact(person('b'));
  await syncAccount();
  const { vault } = server.bodies.get('backup')!;
  const { publicKey } = await getIdentity();
  await saveContact(person('c'));
  await syncAccount();
  // The phone has already settled revision 3, so takeCopy takes 2 for a set-back and puts an empty
  // list first among the common ones. Otherwise c, missing from this copy, would look removed
  // elsewhere.
  server.fate = () => ({ reply: { publicKey, revision: 2, updated: 1, vault } });
  await hearOtherDevices();
  expect(await listContacts()).toMatchObject([{ name: 'c' }, { name: 'b' }]);
});

test('what all phones learn by themselves keeps none of them from saving what is new there', async () => {
  const { login } = await register(server);
  await saveSharedContact(person('b'));
  await saveSharedContact(person('c'));
  const linked = await addLinkedContact(person('e'));
  await syncAccount();
  const first = await takePhone();
  await signIn(login, PASSWORD);
  // Until the next sync this phone changes only what digestOf leaves out, such as published
  // profiles and invitation progress. Where nameIsCustom is false, the digest blanks the contact's
  // name as well.
  await promoteContact(person('c').publicKey);
  await applyContactProfile(person('b').publicKey, { name: 'Boris', revision: 1, previousNames: [] }, undefined);
  await applyContactProfile(linked.publicKey, { name: 'Emma', revision: 1, previousNames: [linked.name] }, undefined);
  const waitingPeer = { accountId: '1'.repeat(32), name: 'Clara' };
  await processAccountInvitations([
    { id: '2'.repeat(32), state: 'ready', outgoing: true, autoAccept: false, waitingPeer },
  ]);
  await syncAccount();
  expect(uploads()).toBe(1);

  await takePhone(first);
  await saveContact(person('d'));
  await syncAccount();
  // One request is enough, since the server still has the revision that this phone knows. Had the
  // other phone uploaded, this one would first have been answered with a newer copy and needed a
  // second.
  expect(uploads()).toBe(2);
});

test('changes close together make one upload, and one during an upload makes one more', async () => {
  vi.useFakeTimers();
  let finish = (_updated?: number) => {};
  const sync = vi.fn(
    (_signal?: AbortSignal) =>
      new Promise<number | undefined>(resolve => {
        finish = resolve;
      }),
  );
  const stop = startBackgroundUpload(sync);
  accountChanged();
  await vi.advanceTimersByTimeAsync(349);
  expect(sync).toHaveBeenCalledTimes(0);
  await vi.advanceTimersByTimeAsync(1);
  for (let changes = 0; changes < 3; changes++) {
    accountChanged();
    // Longer than the wait of 350 ms, so each change could have started an upload of its own if
    // the first were not still open.
    await vi.advanceTimersByTimeAsync(400);
  }
  expect(sync).toHaveBeenCalledTimes(1);
  finish(1);
  await vi.advanceTimersByTimeAsync(400);
  expect(sync).toHaveBeenCalledTimes(2);
  expect(backupStatus()).toBe('Contacts saved in your account');
  applyLanguage('de');
  expect(backupStatus()).toBe('Kontakte im Konto gesichert');
  stop();
  expect(sync.mock.lastCall?.[0]?.aborted).toBe(true);
  finish(1);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(sync).toHaveBeenCalledTimes(2);
});

test('the other devices are asked for news at the start and after each return to the app, until the server answers', async () => {
  vi.useFakeTimers();
  const hear = vi.fn(async () => {});
  // The first question fails and is asked again within the minute; the second succeeds and ends
  // the asking, hence two calls and no more.
  hear.mockRejectedValueOnce(outage(new Error('Нет ответа сервера.')));
  const stop = startBackgroundUpload(async () => 1, hear);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(hear).toHaveBeenCalledTimes(2);
  appState.change('background');
  appState.change('active');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(hear).toHaveBeenCalledTimes(3);
  stop();
});

// A message written for the person is shown, but the text of a browser error is left out, so the
// second status ends right after the space.
test.each([
  [new Error('Нет ответа сервера.'), 'Нет ответа сервера.'],
  [new DOMException('Connection to Indexed Database server lost.', 'UnknownError'), ''],
])('after an upload that fails with %s its status says %j', async (failure, shown) => {
  applyLanguage('ru');
  vi.useFakeTimers();
  const stop = startBackgroundUpload(() => Promise.reject(failure));
  await vi.advanceTimersByTimeAsync(350);
  expect(backupStatus()).toBe(`Копия пока не обновилась. ${shown}`);
  stop();
});

test('while another device has the newer copy, only a change or a return to the app asks for it again', async () => {
  vi.useFakeTimers();
  let failure: Error | undefined = new ServerRequestError('Копия аккаунта уже обновлена другим устройством.', 409);
  const sync = vi.fn(async () => {
    if (failure) throw failure;
    return 1;
  });
  const stop = startBackgroundUpload(sync);
  // The start alone sets off one upload, and after a 409 no timer repeats it.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([sync.mock.calls.length, isCopyOutdated()]).toEqual([1, true]);
  failure = undefined;
  accountChanged();
  await vi.advanceTimersByTimeAsync(400);
  expect([sync.mock.calls.length, isCopyOutdated()]).toEqual([2, false]);
  stop();
});
