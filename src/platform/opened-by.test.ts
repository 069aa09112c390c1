import { afterEach, expect, test, vi } from 'vitest';
import { takeOpening } from './opened-by';

const HOUR = 3_600_000;
const taken = vi.fn(async () => {});

afterEach(() => {
  taken.mockReset();
  vi.useRealTimers();
});

test('what opened the app is taken in once, however often people come back to it', async () => {
  taken.mockRejectedValueOnce(new Error('No space left on device'));
  await expect(takeOpening('link', 'rivu://invite#1', taken)).rejects.toThrow('No space');
  const opened = ['rivu://invite#1', 'rivu://invite#1', 'rivu://invite#2', 'rivu://invite#2', 'rivu://invite#1'];
  const answers: boolean[] = [];
  for (const link of opened) answers.push(await takeOpening('link', link, taken));
  expect(answers).toEqual([true, false, true, false, true]);
  expect(taken).toHaveBeenCalledTimes(4);
});

test('who shares the same thing another day is asked to whom', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const answers: boolean[] = [];
  for (const hours of [0, 20, 20, 25]) {
    vi.setSystemTime(Date.now() + hours * HOUR);
    answers.push(await takeOpening('share', 'photo.jpg 12', taken, 24 * HOUR));
  }
  expect(answers).toEqual([true, false, false, true]);
});
