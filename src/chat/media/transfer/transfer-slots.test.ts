/*
 * Checks the receive lane of withMediaTransfer, which has two places, with downloads that end only
 * when the test settles their promises.
 */
import { expect, test } from 'vitest';
import { isAbortError } from '@/basics/abort';
import { withMediaTransfer } from './transfer-slots';

test('two downloads run at a time, in their order, whatever becomes of the others', async () => {
  const started: string[] = [];
  const end = new Map<string, () => void>();
  const begin = (name: string, signal?: AbortSignal) =>
    withMediaTransfer('receive', signal, () => {
      started.push(name);
      return new Promise<void>((resolve, reject) => end.set(name, name === 'a' ? reject : resolve));
    });
  const control = new AbortController();
  const a = begin('a');
  const b = begin('b');
  const c = begin('c', control.signal).catch(isAbortError);
  const d = begin('d');
  const e = begin('e', control.signal).catch(isAbortError);
  // A timer turn lets the promise steps that are due run first, so the lane has started what it
  // can.
  await new Promise(resolve => setTimeout(resolve));
  expect(started).toEqual(['a', 'b']);
  // For "a" the stored function is `reject`, so this download fails; its place must be passed on
  // all the same.
  end.get('a')!();
  // "c" has its place already, and gives it back.
  control.abort();
  await expect(a).rejects.toBeUndefined();
  expect([await c, await e]).toEqual([true, true]);
  await new Promise(resolve => setTimeout(resolve));
  expect(started).toEqual(['a', 'b', 'd']);
  for (const name of ['b', 'd']) end.get(name)!();
  await Promise.all([b, d]);
});
