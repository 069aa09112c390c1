/*
 * Every change of the profile is cut off after each possible number of writes, and the device must
 * then hold the state before it or the state after it, nothing between. An entry of `changes`
 * prepares a device and names the operation. The test runs that operation once undisturbed, to
 * learn the outcome and the number of writes, and then repeats it from the same copy of the device
 * with fewer writes allowed. `found` reduces a device to what can be compared between runs, and
 * `settle` judges the result after each recovery.
 */
import { expect, test } from 'vitest';
import {
  copyOfDevice,
  type DeviceContent,
  device,
  mediaOf,
  resetDevice,
  SERVER,
  sealed,
  somebody,
  startApp,
  withFailingWrite,
} from './device.fixture';
import type { ProfileStore } from './session-store';

const ada = somebody('ada');
const boris = somebody('boris');
const peer = 'c'.repeat(64);
const id = '1'.repeat(32);
const history = `roda.history.v1:${ada.identity.publicKey}:${peer}:vps-relay`;
const part = `file:${ada.identity.publicKey}:${peer}:peer:${id}:part:0`;
const voice = `${ada.identity.publicKey}:${peer}:peer:${id}`;
const messages = sealed([{ id, from: 'me', text: 'Привет' }], ada.identity);
/**
 * The two keys stand for the two shapes of media that this backup brings: a part under `file:` and
 * an entry that starts with the owner's key itself.
 */
const media = [
  [part, sealed({ index: 0, base64: 'AAAA' }, ada.identity)],
  [voice, sealed({ mime: 'audio/ogg', duration: 10, bytes: 3, base64: 'AAAA' }, ada.identity)],
] as const;

const signIn = (store: ProfileStore, { identity, login, url, values }: typeof ada) =>
  store.commit(identity, login, url, values);

const restore = (store: ProfileStore) =>
  store.restoreBackup(ada.identity, 'ada', SERVER, [...ada.values, [history, messages]], mediaOf(media));

type Change = { name: string; before: () => Promise<unknown>; change: (store: ProfileStore) => Promise<unknown> };

/** What a person would find on the device: which profile is there, and every entry of it. */
function found({ secrets, disk, blobs }: DeviceContent) {
  // Every sign-out makes a new id for the closed profile, so two equal outcomes would differ in
  // it.
  const session = secrets.get('roda.native-session.v1')?.value.replace(/"id":"\w+"/, '');
  return {
    session,
    // Notes that the device makes of earlier profiles change nothing for anyone.
    secrets: [...secrets.keys()].filter(key => !/closed-profile|draft-archive/.test(key)).sort(),
    disk: [...disk].sort(),
    blobs: [...blobs].filter(([key, value]) => value !== null && !key.startsWith('stage ')).sort(),
  };
}

const changes: Change[] = [
  {
    name: 'the first sign-in, over the unused identity of a fresh device',
    // Asking for the identity makes and stores one before any profile is active, and the token is
    // an entry under its key that the sign-in has to cope with.
    before: async () => {
      const { publicKey } = await (await startApp()).getIdentity();
      device.disk.set(`roda.auth.v1:${publicKey}:${SERVER}`, 'token');
    },
    change: store => signIn(store, ada),
  },
  {
    name: 'the return to a signed-out profile',
    before: async () => {
      await restore(await startApp());
      await (await startApp()).signOut();
    },
    change: store => signIn(store, ada),
  },
  {
    name: 'the switch to a profile that was signed out earlier',
    // A second profile is signed out after ada, so the session names that one and ada is known
    // only from what was kept of earlier profiles.
    before: async () => {
      const store = await startApp();
      await signIn(store, ada);
      await store.signOut();
      const identity = await store.registrationIdentity();
      await store.commitRegistration(identity, 'new', SERVER, []);
      await store.signOut();
    },
    change: store => signIn(store, ada),
  },
  { name: 'a restore', before: async () => {}, change: restore },
  {
    name: 'the sign-out of a profile that was registered here',
    before: async () => {
      const store = await startApp();
      await signIn(store, ada);
      await store.signOut();
      const identity = await store.registrationIdentity();
      const access = `roda.auth.v1:${identity.publicKey}:${SERVER}`;
      await store.commitRegistration(identity, 'new', SERVER, [[access, 'token']]);
    },
    change: store => store.signOut(),
  },
  {
    name: 'the erasure of a deleted profile',
    before: async () => restore(await startApp()),
    change: store => store.signOut(true),
  },
  {
    name: 'the end of a deleted profile',
    // The deletion itself is part of the preparation; only the step that ends it is interrupted.
    before: async () => {
      const store = await startApp();
      await signIn(store, boris);
      await store.signOut(true);
    },
    change: store => store.finishDeletedProfile(),
  },
];

test.each(changes)('$name is whole or has not happened, whichever write is the last', async ({ before, change }) => {
  resetDevice();
  await before();
  const start = copyOfDevice();
  const undisturbed = await startApp();
  // With no limit every write lands, and the count gives the range of the loop below.
  const writes = await withFailingWrite(Number.POSITIVE_INFINITY, 'killed', () => change(undisturbed));
  const untouched = found(start);
  const whole = found(copyOfDevice());
  // Without these two checks a change that did nothing, or had no middle to stop in, would pass
  // unnoticed.
  expect(whole).not.toEqual(untouched);
  expect(writes).toBeGreaterThan(1);

  const settle = async (store: ProfileStore) => {
    const outcome = found(copyOfDevice());
    expect([untouched, whole]).toContainEqual(outcome);
    // A finished change is not repeated, as a second sign-out, for example, would find no open
    // profile.
    if (JSON.stringify(outcome) === JSON.stringify(whole)) return;
    // Nothing that the interrupted change left behind stands in the way of the next.
    await change(store);
    expect(found(copyOfDevice())).toEqual(whole);
  };

  // With 4 writes the loop lets 0, 1, 2 and 3 of them land; all 4 would be the undisturbed run.
  for (let landed = 0; landed < writes; landed++) {
    resetDevice(start);
    let store = await startApp();
    await withFailingWrite(landed, 'one failure', () => change(store));
    // After a single failure the same store lives on, with what it remembers, and must recover by
    // itself.
    await store.initialize();
    await settle(store);

    resetDevice(start);
    store = await startApp();
    await withFailingWrite(landed, 'killed', () => change(store));
    // Kept before any start repairs it, so that each pass below begins from the same interruption.
    const interrupted = copyOfDevice();
    await settle(await startApp());

    // The next start is killed as well.
    for (let again = 0; ; again++) {
      resetDevice(interrupted);
      const tries = await withFailingWrite(again, 'killed', startApp);
      await settle(await startApp());
      // Ends with the first start that made no more writes than it was allowed, which is at once
      // when a start writes nothing.
      if (tries <= again) break;
    }
  }
});
