/*
 * Checks that one text at a time passes the gate of the composer, and that waits for the field's
 * report end together or fail.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createEditingCommit } from './editing-commit';
import { createComposerSubmission } from './submission';

afterEach(() => void vi.useRealTimers());

test('a second tap sends nothing; after an early release the next text goes', async () => {
  const submit = createComposerSubmission();
  const sent: string[] = [];
  let store = () => {};
  const first = submit(
    () => 'one',
    (text, release) => {
      sent.push(text);
      // The gate opens here although the promise is still pending.
      release();
      return new Promise<void>(resolve => {
        store = resolve;
      });
    },
  );
  // Refused at once, since the first still awaits its text. Awaiting the refusal lets the first
  // send and release, so 'two' can enter.
  await submit(
    () => 'tapped twice',
    text => sent.push(text),
  );
  let isSecondHeld = true;
  const second = submit(
    () => 'two',
    text => {
      sent.push(text);
      return vi.waitFor(() => expect(isSecondHeld).toBe(false));
    },
  );
  // The first ends only now, and its second release must leave the gate shut for 'two'.
  store();
  await first;
  await submit(
    () => 'while the second runs',
    text => sent.push(text),
  );
  isSecondHeld = false;
  await second;
  await submit(
    async () => '  ',
    text => sent.push(text),
  );
  expect(sent).toEqual(['one', 'two']);
});

test('a field that reports nothing fails the wait', async () => {
  vi.useFakeTimers();
  const commit = createEditingCommit();
  const start = vi.fn();
  const failed = () => new Error('no report');
  const waits = [commit.wait(start, failed), commit.wait(start, failed)];
  // One report answers both waits, which share a single start.
  expect(commit.finish('text')).toBe(true);
  expect(await Promise.all(waits)).toEqual(['text', 'text']);
  expect(start).toHaveBeenCalledTimes(1);
  const late = expect(commit.wait(start, failed)).rejects.toThrow('no report');
  await vi.advanceTimersByTimeAsync(2000);
  await late;
  expect(commit.finish('text')).toBe(false);
});
