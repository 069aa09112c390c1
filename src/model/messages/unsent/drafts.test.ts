/*
 * Drives the draft store against a device fixture whose disk can be inspected and whose writes can
 * be made to fail. A restart of the app is played by opening a second store on the same disk,
 * which shares nothing with the first but what was written. Sign-outs are played by a counter that
 * the leases compare with. The tests follow a draft through saving, sending, removal and a change
 * of profile, and ask after each what a fresh store would find.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Identity } from '@/core/crypto/identity';
import { device, resetDevice, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { keyValueStore } from '@/platform/key-value-store';
import {
  type ChatTargetKey,
  type ComposerDraft,
  composerDraftKey,
  composerDrafts,
  createComposerDraftStore,
} from './drafts';
import { pendingTextKey, preserveComposerText, readComposerTextRecovery, removeComposerText } from './pending-text';

const owner = 'a'.repeat(64);
const historyKey = 'd'.repeat(64);
const address = { owner, target: `personal:${'b'.repeat(64)}` as const };
const key = composerDraftKey(address);
/**
 * The stamp defaults to the text, so a checkpoint with the stamp 'Hello' means `draft('Hello')`
 * and not a later draft.
 */
const draft = (text: string, stamp = text): ComposerDraft => ({ v: 1, text, stamp });
const CHANGED = 'Профиль изменился. Откройте чат снова.';

let signedIn = owner;
let sessions = 0;
/**
 * A lease remembers the session it was taken in and fails for good once `sessions` moves on.
 * `signedIn` is read at each call instead, so a test can switch the owner without ending the
 * session.
 */
const lease = () => {
  const session = sessions;
  return {
    async identity() {
      if (session !== sessions) throw new Error(CHANGED);
      return { publicKey: signedIn, historyKey } as Identity;
    },
  };
};
const open = () => createComposerDraftStore(keyValueStore, lease);
let drafts = open();

// `sessions` is not reset: it may only grow, and a lease compares it with its own snapshot.
beforeEach(() => {
  resetDevice();
  signedIn = owner;
  drafts = open();
});

// A personal target needs 64 hex digits, a group 32 or 64. The line break after the owner must
// fail too, which a pattern ending in a bare `$` could let through in some regex dialects, but an
// exact check does not.
test.each([
  [owner, `personal:${'b'.repeat(64)}`, true],
  [owner, `group:${'b'.repeat(32)}`, true],
  [owner, `group:${'b'.repeat(64)}`, true],
  [owner, `group:${'b'.repeat(31)}`, false],
  [owner, `personal:${'b'.repeat(32)}`, false],
  [`${owner}\n`, `group:${'b'.repeat(32)}`, false],
])('%j with %j is the address of a draft: %s', (who, target, isValid) => {
  const wrong = { owner: who, target: target as ChatTargetKey };
  // At once, not through the promise.
  if (isValid) expect(() => drafts.peek(wrong)).not.toThrow();
  else expect(() => drafts.load(wrong)).toThrow('Неверный адрес черновика.');
});

test('a draft is stored until it is emptied, and a damaged one stays', async () => {
  await drafts.save(address, draft('Hello'));
  expect(await open().load(address)).toEqual(draft('Hello'));
  // Nobody else reads it, but what an earlier version has left there open is taken up.
  expect(device.disk.get(key)).not.toContain('Hello');
  device.disk.set(key, JSON.stringify(draft('Earlier')));
  expect(await open().load(address)).toEqual(draft('Earlier'));
  // Saving an empty text removes the entry altogether instead of storing an empty draft.
  await drafts.save(address, draft('', 's'));
  expect(device.disk.size).toBe(0);
  await expect(drafts.save(address, draft('a'.repeat(4001), 's'))).rejects.toThrow('Не удалось прочитать черновик.');
  // The longest text of the characters that take most room.
  await drafts.save(address, draft('\u0001'.repeat(4000), 's'));
  expect((await drafts.load(address))?.text).toHaveLength(4000);
  // A draft that can't be read is reported and left on the disk byte for byte; loading must not
  // clear it away.
  const damaged = JSON.stringify({ ...draft('Hello'), v: 2 });
  device.disk.set(key, damaged);
  await expect(drafts.load(address)).rejects.toThrow('Не удалось прочитать черновик.');
  expect(device.disk.get(key)).toBe(damaged);
});

test.each(['killed', 'one failure'] as const)('a sent text is there once, wherever the app ends: %s', async kind => {
  const pendingKey = pendingTextKey(key);
  const change = (update: (stored: string | null) => string | null) => socialLetterStorage.change(pendingKey, update);
  const row = { id: '1'.repeat(32) };
  const checkpoint = { ...address, stamp: 'Hello' };
  const store = () => keyValueStore.setItem('history', row.id);
  let tries = 0;
  // `tries` is read anew after each pass, so the first run decides how many follow: if it gives
  // back 4, `landed` goes from 0 to 4.
  for (let landed = 0; landed <= tries; landed++) {
    resetDevice();
    drafts = open();
    await drafts.save(address, draft('Hello'));
    tries = await withFailingWrite(landed, kind, async () => {
      drafts.accept(checkpoint, () => true);
      const undo = () => removeComposerText(change, ['now'], row.id);
      // The pending copy is written before the history and removed after it. A run that ends in
      // between leaves both, under the same row id, and not neither.
      await drafts.preserve(checkpoint, () => preserveComposerText(change, 'now', row, 'Hello'), undo);
      await store();
      await removeComposerText(change, ['now'], row.id);
      await drafts.sent(checkpoint);
    });

    drafts = open();
    const inComposer = (await drafts.load(address)) !== undefined;
    const isPending = readComposerTextRecovery(await keyValueStore.getItem(pendingKey)).length > 0;
    const isSent = device.disk.has('history');
    // Exactly one of the two may be true. Pending and sent count as one place, since sending again
    // writes the same row. `landed` stands on both sides so that a failure names its pass.
    expect([landed, [inComposer, isPending || isSent].filter(Boolean)]).toEqual([landed, [true]]);
    // What the next run would do with a pending text: store it again, drop the pending copy, and
    // find no draft left over in the composer.
    if (!isPending) continue;
    await store();
    await removeComposerText(change, ['now'], row.id);
    expect(await open().load(address)).toBeUndefined();
  }
  // Guards the loop itself: with too few writes counted, it would pass without having tried the
  // steps in between.
  expect(tries).toBeGreaterThan(3);
});

const quote = { id: '1'.repeat(32), author: owner, text: 'Tea?' };
/** All that the next run of the app finds in the field of the chat, and above it. */
const found = async () => {
  const next = open();
  const text = (await next.load(address))?.text;
  return { text: [text, ...next.takeWords(address)].filter(Boolean).join(), reply: next.reply(address) };
};

test('what a text answers and what was written beside it are there once, wherever the app ends', async () => {
  let tries = 0;
  for (let landed = 0; landed <= tries; landed++) {
    resetDevice();
    const before = open();
    before.answer(address, quote);
    await before.save(address, draft('No'));
    before.leaveWords(address, 'Lovely');
    // `leaveWords` gives back nothing to wait for, so the test waits for this load before it looks
    // at the disk.
    await before.load(address);
    expect(device.disk.get(key)).not.toContain('Tea');
    tries = await withFailingWrite(landed, 'killed', async () => {
      drafts = open();
      await drafts.load(address);
      drafts.answer(address, { ...quote });
      drafts.leaveWords(address, 'Where?');
      const words = drafts.takeWords(address);
      drafts.answer(address, quote);
      await drafts.save(address, draft(['No', ...words].join()));
    });
    const { text, reply } = await found();
    // 'Lovely' was on the disk before the run and must turn up once in each pass, in the text or
    // beside it. 'Where?' came during the run, so an early end may lose it, but it may not appear
    // twice.
    expect([landed, text, reply]).toEqual([landed, expect.stringMatching(/^No,Lovely(,Where\?)?$/), quote]);
  }
  expect(tries).toBeGreaterThan(2);
  // It leaves with its quote, and what waits beside it stays.
  drafts.leaveWords(address, 'Later');
  await drafts.sent({ ...address, stamp: 'No,Lovely,Where?' });
  expect(await found()).toEqual({ text: 'Later', reply: undefined });
});

// 'Lovely' moves from the waiting words into the draft, and 'Where?' arrives after both saves were
// called. Neither save may take 'Where?' along as if it were part of its text, nor leave 'Lovely'
// behind a second time.
test('of words that come one after the other none is lost while a text is stored twice', async () => {
  drafts.leaveWords(address, 'Lovely');
  const [text] = drafts.takeWords(address);
  const saves = [1, 2].map(() => drafts.save(address, draft(text!)));
  drafts.leaveWords(address, 'Where?');
  await Promise.all(saves);
  await drafts.load(address);
  expect([await found(), drafts.takeWords(address)]).toMatchObject([{ text: 'Lovely,Where?' }, ['Where?']]);
});

// Held words are kept from `takeWords` in the same run, because they still stand elsewhere. A
// fresh store does find them, and `release` takes them off the disk.
test('words that still have their place are found only if the app ends there', async () => {
  const release = drafts.holdWords(address, 'Picnic');
  await drafts.load(address);
  expect(drafts.takeWords(address)).toEqual([]);
  expect(await found()).toMatchObject({ text: 'Picnic' });
  release();
  await drafts.load(address);
  expect(device.disk.size).toBe(0);
});

test('an accepted text stays away while the chat holds it, and comes back when it does not', async () => {
  let isHeld = true;
  await drafts.save(address, draft('Hello'));
  drafts.remember(address, draft('Hello'));
  // The callback is asked again at each load, so the same accepted draft is hidden while it says
  // true and returns when it says false.
  drafts.accept({ ...address, stamp: 'Hello' }, () => isHeld);
  expect(drafts.peek(address)).toBeUndefined();
  expect(await drafts.load(address)).toBeUndefined();
  isHeld = false;
  expect(await drafts.load(address)).toEqual(draft('Hello'));

  drafts.accept({ ...address, stamp: 'Hello' }, () => true);
  drafts.remember(address, draft('More'));
  // Revoking lifts the hiding although the callback still says true. The remembered 'More' goes
  // with it, so the load falls back to the stored 'Hello'.
  drafts.revokeAccepted();
  expect(drafts.peek(address)).toBeUndefined();
  expect(await drafts.load(address)).toEqual(draft('Hello'));
});

test('what was typed after the sending survives it', async () => {
  const told: string[] = [];
  const stop = drafts.watchSent(address, stamp => told.push(stamp));
  await drafts.save(address, draft('More'));
  await drafts.preserve(
    { ...address, stamp: 'Hello' },
    async () => {},
    async () => {},
  );
  // The stored draft has the stamp 'More', so finishing 'Hello' leaves it alone, though the
  // watcher is still told.
  await drafts.sent({ ...address, stamp: 'Hello' });
  stop();
  await drafts.sent({ ...address, stamp: 'Other' });
  expect(told).toEqual(['Hello']);
  expect(await drafts.load(address)).toEqual(draft('More'));
});

test('a removed chat takes its draft along, and the saves that wait', async () => {
  device.disk.set(pendingTextKey(key), '[]');
  await drafts.save(address, draft('Hello'));
  let shown = 'Hello';
  // Watchers run within the call of `remove`, before anything is erased: both the draft and the
  // pending text are still on the disk here.
  drafts.watch(address, () => {
    shown = '';
    expect(device.disk.size).toBe(2);
  });
  const saving = drafts.save(address, draft('More'));
  const removing = drafts.remove(address);
  expect(shown).toBe('');
  await expect(saving).rejects.toThrow(CHANGED);
  await removing;
  expect(device.disk.size).toBe(0);
  await drafts.save(address, draft('New'));
  // A condition that says false calls the removal off, and the draft stays.
  await drafts.remove(address, () => false);
  expect(await drafts.load(address)).toEqual(draft('New'));
});

test('nothing is written for a profile that is gone', async () => {
  signedIn = 'c'.repeat(64);
  await expect(drafts.save(address, draft('Hello'))).rejects.toThrow(CHANGED);
  signedIn = owner;

  // The sign-out comes while the write is under way.
  const slow = createComposerDraftStore(
    {
      ...keyValueStore,
      // The write lands first and the session ends right after, so the save fails with its text
      // already on the disk. The empty disk at the end of the test shows that it was taken back.
      async setItem(name, text) {
        await keyValueStore.setItem(name, text);
        sessions += 1;
      },
    },
    lease,
  );
  await expect(slow.save(address, draft('Hello'))).rejects.toThrow(CHANGED);
  const steps: string[] = [];
  const preserving = drafts.preserve(
    { ...address, stamp: 's' },
    async () => {
      steps.push('written');
      sessions += 1;
    },
    async () => void steps.push('undone'),
  );
  // The session ended inside the write, so `preserve` runs the undo step before it rejects.
  await expect(preserving).rejects.toThrow(CHANGED);
  expect(steps).toEqual(['written', 'undone']);
  expect(device.disk.size).toBe(0);
});

test('the drafts of the app belong to the open profile', async () => {
  await nativeProfile.initialize();
  const own = { ...address, owner: (await getIdentity()).publicKey };
  await composerDrafts.save(own, draft('Hello'));
  composerDrafts.remember(own, draft('Hello'));
  await expect(composerDrafts.save(address, draft('Hello'))).rejects.toThrow(CHANGED);
  const loading = composerDrafts.load(own);
  // The change comes while the load is under way: that load fails and the remembered draft is
  // dropped, but the stored one can be loaded again by the same owner.
  nativeProfile.changed();
  await expect(loading).rejects.toThrow(CHANGED);
  expect(composerDrafts.peek(own)).toBeUndefined();
  expect(await composerDrafts.load(own)).toEqual(draft('Hello'));
});
