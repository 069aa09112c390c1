/*
 * Checks how long the retry helpers wait between attempts and which failures end them at once. An
 * operation that always fails notes the fake time of each call, and the gaps between calls are
 * compared with the expected waits.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { retryMediaV2Start, retryMediaV2Upload } from './retry';
import { settled } from './transfer.fixture';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const upload = (reason: string) => new Error(`Upload failed: RIVU_APP_MEDIA_V2_UPLOAD_V1:${reason}`);
const status = (code: number) => new ServerRequestError('Нет', code);
/**
 * Six waits mean seven attempts before the failure comes through.
 */
const LONG = [1000, 3000, 8000, 20_000, 35_000, 40_000];

/** How long each wait was until the last failure came through. */
async function waits(
  retry: (operation: () => Promise<unknown>, signal: AbortSignal) => Promise<unknown>,
  failures: readonly unknown[],
): Promise<number[]> {
  // The time is noted before the failure is chosen, so the first call throws the first failure.
  // Once the list runs out, its last entry repeats.
  const times: number[] = [];
  const failing = retry(async () => {
    times.push(Date.now());
    throw failures[Math.min(times.length, failures.length) - 1];
  }, new AbortController().signal);
  // `toBe` demands the very same error object, not a wrapped copy.
  await expect(settled(failing)).rejects.toBe(failures.at(-1));
  // Calls at 0, 150 and 650 ms give waits of 150 and 500.
  return times.slice(1).map((time, index) => time - times[index]!);
}

test.each<[unknown[], number[]]>([
  [[upload('http-404')], []],
  [[upload('local')], []],
  [[upload('http-408')], [150, 500]],
  [[upload('http-429')], LONG],
  [[status(429)], LONG],
  [[status(404)], [150, 500]],
  [[new TypeError('Network request failed')], LONG],
  [[new Error('RIVU_SHARE_REQUEST_V1:media-v2:timeout')], LONG],
  // Not the token: something follows it, or stands before it.
  [[upload('http-4290')], [150, 500]],
  [[new Error('xRIVU_APP_MEDIA_V2_UPLOAD_V1:local')], [150, 500]],
  [
    [upload('http-500'), upload('timeout'), upload('http-500'), upload('http-500')],
    [150, 1000, 500],
  ],
])('an upload is repeated as its failure allows (%#)', async (failures, expected) => {
  // In the mixed case the timeout takes 1000 from the long list without using up the quick one,
  // which goes on with 500.
  expect(await waits(retryMediaV2Upload, failures)).toEqual(expected);
});

test.each([
  [status(426), []],
  [status(503), [150, 500]],
  [new Error('lost'), [150, 500]],
])('a start is repeated while that can help (%#)', async (failure, expected) => {
  expect(await waits(retryMediaV2Start, [failure])).toEqual(expected);
});

test('a wait ends with the transfer', async () => {
  const control = new AbortController();
  const failing = retryMediaV2Upload(() => Promise.reject(status(429)), control.signal);
  // The first wait after a 429 is 1000 ms, so this abort lands in the middle of it.
  setTimeout(() => control.abort(), 10);
  await expect(settled(failing)).rejects.toMatchObject({ name: 'AbortError', message: 'Отправка отменена.' });
  // No timer may be left behind by the interrupted wait.
  expect(vi.getTimerCount()).toBe(0);
});
