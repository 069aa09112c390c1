/*
 * Runs the collector on the made-up encoder. The first test records what persist is given and
 * joins the parts again to compare digests; the other two check that a bad source, a failing
 * persist or a false result makes the promise reject.
 */
import { expect, test } from 'vitest';
import { digestFile } from '@/core/crypto/codecs';
import { newEncoder, PART } from './encoder.fixture';
import { collectGroupVideo } from './part-collector';

// In the first case both parts wait in the batch until the encoder ends, so they go out once with
// more false. In the second, 7 * PART + 1 bytes make eight parts, the last of one byte: batches of
// 2, 4 and 2.
test.each([
  [2 * PART, 2 * PART, [[0, 2, false]]],
  [
    7 * PART + 1,
    100_000,
    [
      [0, 2, true],
      [2, 4, true],
      [6, 2, false],
    ],
  ],
])('a video of %i bytes is handed over in few batches', async (size, piece, batches) => {
  const { source } = newEncoder(size, piece);
  const given: unknown[] = [];
  const joined = new Uint8Array(size);
  let atOnce = 0;
  const whole = await collectGroupVideo(
    source,
    () => {},
    async (first, parts, more) => {
      expect(++atOnce).toBeLessThanOrEqual(2);
      given.push([first, parts.length, more]);
      // The pause keeps a call open while the next batch is cut, so that calls can overlap.
      await new Promise(resolve => setTimeout(resolve, 1));
      for (const [place, part] of parts.entries()) joined.set(part, (first + place) * PART);
      atOnce--;
    },
  );
  expect([whole.bytes, given]).toEqual([size, batches]);
  expect(await digestFile(joined)).toBe(whole.digest);
});

test.each<[what: string, change: object, persist: () => Promise<void>, failure: string]>([
  ['is larger than it may be', { maximum: 3 * PART - 1 }, async () => {}, 'превышает разрешённый лимит'],
  ['may be too large', { maximum: 104_857_601 }, async () => {}, 'Повреждённое вложение.'],
  ['can not be stored', {}, () => Promise.reject(new Error('The disk is full')), 'The disk is full'],
])('a video that %s is given up', async (_, change, persist, failure) => {
  const source = { ...newEncoder(3 * PART, PART).source, ...change };
  await expect(collectGroupVideo(source, () => {}, persist)).rejects.toThrow(failure);
});

test.each([{ bytes: 9 }, { digest: 'a'.repeat(64) }])(
  'an encoder that tells of another video is not believed: %o',
  async told => {
    // One part never fills the first batch of two, so persist is not reached before the result is
    // checked.
    const { source, isClosed } = newEncoder(PART, 50_000, told);
    let hasEnded = false;
    const persist = async () => {
      hasEnded = true;
    };
    await expect(collectGroupVideo(source, () => {}, persist)).rejects.toThrow('контрольная сумма');
    expect([isClosed(), hasEnded]).toEqual([true, false]);
  },
);
