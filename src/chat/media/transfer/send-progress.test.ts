/*
 * Follows the progress of sent messages through observers and checks which values they see across
 * bad updates, retries and runs that were dropped. Each test has its own `owner`, so no progress
 * is shared between them.
 */
import { expect, test, vi } from 'vitest';
import {
  beginReelSendProgress,
  observeReelSendProgress,
  readReelSendProgress,
  watchReelSendProgress,
} from './send-progress';

function follow(owner: object, key = 'a') {
  const shown: string[] = [];
  const stop = observeReelSendProgress(owner, key, ({ phase, percent }) => shown.push(`${phase} ${percent}`));
  return { shown, stop };
}

test('progress never goes back, and is complete only at its end', () => {
  const owner = {};
  const run = beginReelSendProgress(owner, 'a', 300);
  // Joins first and throws on each value; the follower after it must still get them all.
  observeReelSendProgress(owner, 'a', () => {
    throw new Error('broken screen');
  });
  const { shown, stop } = follow(owner);
  // Of 300 bytes, 100 gives 33 percent. 50 goes back, 1.5 isn't whole and 301 is too much, so they
  // are ignored; 300 is held at 99 until `finish`.
  for (const acknowledged of [100, 50, 1.5, 301, 300]) run.update(acknowledged);
  run.publishing();
  run.finish();
  run.fail();
  expect(shown).toEqual(['preparing 0', 'uploading 33', 'uploading 99', 'publishing 99', 'complete 100']);
  stop();
  // An unusable size becomes a total of 0, and then updates have no effect.
  beginReelSendProgress(owner, 'a', Number.NaN).update(1);
  expect(shown).toHaveLength(5);
  expect(readReelSendProgress(owner, 'a')).toEqual({ phase: 'preparing', acknowledged: 0, total: 0, percent: 0 });
});

test('a retry goes on where the last attempt was shown, and that one can not disturb it', () => {
  const owner = {};
  const first = beginReelSendProgress(owner, 'a', 100);
  const { shown } = follow(owner);
  first.update(50);
  const second = beginReelSendProgress(owner, 'a', 100);
  // The second run has taken over the key, so this is not shown.
  first.fail();
  second.update(60);
  second.fail();
  expect(shown).toEqual(['preparing 0', 'uploading 50', 'preparing 0', 'uploading 60', 'failed 60']);
});

test('of many messages the last ones are remembered, and who watches an older one hears of it', () => {
  const owner = {};
  const oldest = beginReelSendProgress(owner, '0', 100);
  const changed = vi.fn();
  watchReelSendProgress(owner, '0', changed);
  const { shown } = follow(owner, '0');
  // With "0" that makes 33 runs, one more than the 32 kept, so the last round drops the oldest.
  for (let key = 1; key <= 32; key++) beginReelSendProgress(owner, `${key}`, 100);
  expect(readReelSendProgress(owner, '0')).toBeUndefined();
  expect(changed).toHaveBeenCalledOnce();
  // No newer run has this key, so the dropped one still reaches the follower tied to it.
  oldest.finish();
  expect(shown).toEqual(['preparing 0', 'complete 100']);
});
