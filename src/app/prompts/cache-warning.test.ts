/*
 * Checks the rules for warning of a nearly full cache, then the controller that applies them.
 * Tables of cases go straight to the pure functions, with a fixed time and fixed ids. The last
 * test runs the controller against a fake io, whose arrays record what it sends and saves across
 * two controllers.
 */
import { expect, test } from 'vitest';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { openCacheWarnings } from './cache-warning-controller';
import { type CacheWarningState, evaluateCacheWarning, parseCacheWarningResponse } from './cache-warning-rules';

const GIB = 1024 ** 3;
const DAY = 86_400_000;
const owner = 'a'.repeat(64);
const id = (letter: string) => letter.repeat(32);
/**
 * Rounded up, as 85 percent of a GiB is 912680550.4 bytes: 912680551 reaches the threshold, while
 * 912680550 would miss it.
 */
const usageOf = (percent: number) => ({
  initialized: true,
  bytes: Math.ceil((GIB * percent) / 100),
  decodedBytes: 0,
  limitBytes: GIB,
});
const armed: CacheWarningState = { v: 1, deviceId: id('d'), armed: true, receipts: [] };
const now = 10 * DAY;

// A day counts from its last millisecond: `now - DAY + 1` is still too early, `now - DAY` is just
// enough.
test.each([
  ['nearly full', armed, 85, true],
  ['not full enough', armed, 84.9, false],
  ['told of already', { ...armed, armed: false }, 99, false],
  ['told of today, emptied and filled again', { ...armed, lastSentAt: now - DAY + 1 }, 90, false],
  ['told of yesterday', { ...armed, lastSentAt: now - DAY }, 90, true],
  ['to be told later', { ...armed, retryAt: now + 1 }, 90, false],
])('a cache that is %s', (_, state, percent, isSent) => {
  expect(evaluateCacheWarning(state, usageOf(percent), now, () => id('e')).send).toBe(isSent);
});

test('a cache that has been emptied may be warned of again', () => {
  const told = { ...armed, armed: false, episodeId: id('e'), retryAt: 1, lastSentAt: 5 };
  expect(evaluateCacheWarning(told, usageOf(69), now, () => '').state).toEqual({ ...armed, lastSentAt: 5 });
  // Between 70 and 85 percent nothing changes, and the very same object comes back; the controller
  // saves only when it differs.
  expect(evaluateCacheWarning(told, usageOf(71), now, () => '').state).toBe(told);
});

const support = { publicKey: 'b'.repeat(64), name: 'Служба поддержки', service: 'support' };
const sent = { owner, status: 'sent', peer: support, messageId: id('c'), time: 7 };

test.each([
  ['somebody else as the support', { ...sent, peer: { ...support, name: 'Boris' } }],
  ['a photo of the support', { ...sent, peer: { ...support, photo: '' } }],
  ['another profile', { ...sent, owner: support.publicKey }],
  ['an unknown status', { owner, status: 'read' }],
])('an answer with %s is refused', (_, answer) => {
  expect(() => parseCacheWarningResponse(answer, owner)).toThrow();
});

// The first controller draws id 1 for the device and id 2 for the episode, and the 500 makes it
// save a `retryAt` a minute ahead. The second starts from that saved state, as after a restart,
// with `retryAt` 0 so that it is due at once.
test('a failed report is repeated as the same one, and ends with a receipt', async () => {
  const answers = [() => Promise.reject(new ServerRequestError('', 500)), async () => sent];
  const reports: object[] = [];
  const saved: CacheWarningState[] = [];
  let ids = 0;
  const open = (state: CacheWarningState | undefined) =>
    openCacheWarnings(owner, {
      language: () => 'de',
      isCurrent: () => true,
      randomId: () => id(String(++ids)),
      load: async () => state,
      save: async next => void saved.push(next),
      send(report) {
        reports.push(report);
        return answers.shift()!();
      },
      addSupport: async () => 'added',
    });
  open(undefined).update(usageOf(90));
  await expect.poll(() => saved.at(-1)?.retryAt).toBeGreaterThan(Date.now());
  open({ ...saved.at(-1)!, retryAt: 0 }).update(usageOf(90));
  await expect
    .poll(() => saved.at(-1)?.receipts)
    .toEqual([{ owner, peer: support.publicKey, messageId: id('c'), time: 7 }]);
  expect(saved.at(-1)).toMatchObject({ armed: false, episodeId: id('2') });
  // Equal only because the episode was saved before the first sending and is reused.
  expect(reports[1]).toEqual(reports[0]);
});
