/*
 * Checks how download progress reaches its watchers, using a fresh owner object in each test so
 * that no state is carried over. The tests drive a handle through parts, size changes and endings,
 * then compare the stored snapshot, or the texts that `watch` collected, with what a progress bar
 * should show.
 */
import { expect, test } from 'vitest';
import {
  beginMediaReceiveProgress,
  type MediaReceiveSnapshot,
  observeMediaReceiveProgress,
  readMediaReceiveProgress,
} from './receive-progress';

const reference = { from: 'peer', id: 'a' };

/** What a progress bar shows for the message, newest last. */
function watch(owner: object) {
  const shown: string[] = [];
  // Set by the snapshot callback, which runs before `changed`; that order makes the `last!` above
  // sound.
  let last: MediaReceiveSnapshot | undefined;
  const stop = observeMediaReceiveProgress(
    owner,
    reference,
    () => shown.push(`${last!.phase} ${last!.percent}`),
    value => {
      last = value;
    },
  );
  return { shown, stop, last: () => last };
}

test('a download counts each part once, and is complete only at its end', () => {
  const owner = {};
  const bar = watch(owner);
  observeMediaReceiveProgress(
    owner,
    reference,
    () => {
      // A watcher that throws must not keep the one registered after it from its values.
      throw new Error('broken screen');
    },
    () => {},
  );
  const second = watch(owner);
  const handle = beginMediaReceiveProgress(owner, reference, 400, 4);
  handle.waiting();
  // Only the first and last pairs count. The repeat of part 0 is ignored, 301 exceeds the 300
  // bytes still open, and index 4 lies outside 0 to 3. A refused size doesn't use up part 1, so
  // its later 100 bytes bring 50 percent.
  for (const [index, bytes] of [
    [0, 100],
    [0, 100],
    [1, 301],
    [4, 1],
    [1, 100],
  ])
    handle.part(index!, bytes!);
  // Ignored, since bytes have already come.
  handle.waiting();
  handle.part(2, 100);
  // The fourth part fills the total and switches to "verifying" by itself, so the explicit call
  // after it shows nothing new.
  handle.part(3, 100);
  handle.verifying();
  handle.finish();
  handle.fail();
  const expected = [
    'receiving 0',
    'waiting 0',
    'receiving 25',
    'receiving 50',
    'receiving 75',
    'verifying 99',
    'complete 100',
  ];
  expect(bar.shown).toEqual(expected);
  expect(second.shown).toEqual(expected);
  expect(readMediaReceiveProgress(owner, reference)).toEqual({
    phase: 'complete',
    received: 400,
    total: 400,
    percent: 100,
  });
});

test('the total may only go down, and not below what has come', () => {
  const owner = {};
  const handle = beginMediaReceiveProgress(owner, reference, 400, 4);
  handle.part(0, 100);
  // With 100 bytes received, a new total must lie between 100 and 399.
  for (const bytes of [400, 500, 99, 0, Number.NaN]) handle.setTotal(bytes);
  expect(readMediaReceiveProgress(owner, reference)).toMatchObject({ total: 400, percent: 25 });
  handle.setTotal(200);
  expect(readMediaReceiveProgress(owner, reference)).toMatchObject({ total: 200, percent: 50 });
});

test('without a size there is only a beginning and an end', () => {
  const owner = {};
  // Three parts can't share two bytes, so the size counts as unknown and the total stays 0.
  const handle = beginMediaReceiveProgress(owner, reference, 2, 3);
  handle.part(0, 1);
  handle.finish();
  expect(readMediaReceiveProgress(owner, reference)).toEqual({
    phase: 'complete',
    received: 0,
    total: 0,
    percent: 100,
  });
});

test('a retry takes over the progress bar', () => {
  const owner = {};
  const bar = watch(owner);
  const first = beginMediaReceiveProgress(owner, reference, 100, 1);
  first.fail();
  const second = beginMediaReceiveProgress(owner, reference, 100, 1);
  // The first handle ended with `fail`, so this can't complete the retry.
  first.finish();
  second.part(0, 100);
  expect(bar.shown).toEqual(['receiving 0', 'failed 0', 'receiving 0', 'verifying 99']);
  bar.stop();
  second.finish();
  expect(bar.shown.length).toBe(4);
});

test('the 65th download pushes out the first, whose progress bar goes on', () => {
  const owner = {};
  const bar = watch(owner);
  const handle = beginMediaReceiveProgress(owner, reference, 100, 1);
  // Together with the first download these make 65 entries, one more than the map keeps.
  for (let index = 0; index < 64; index++) beginMediaReceiveProgress(owner, { from: 'peer', id: `${index}` }, 1, 1);
  expect(readMediaReceiveProgress(owner, reference)).toBeUndefined();
  handle.part(0, 100);
  expect(bar.shown.at(-1)).toBe('verifying 99');
  // The map no longer has the entry; a new watcher finds it through the one that still follows it.
  expect(watch(owner).last()?.phase).toBe('verifying');
});
