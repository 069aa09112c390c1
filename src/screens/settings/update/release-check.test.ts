/*
 * Checks the comparison of releases, the strictness of the feed, the choice of download page and
 * the timing of the controller. The last test moves a clock by hand and counts the loads.
 */
import { expect, test, vi } from 'vitest';
import { NativeReleaseUpdateController } from './release-check';
import { androidRelease, androidReleasePage, type NativeRelease, nativeReleaseIsNewer } from './release-feed';

const installed = { version: 'v178', build: '196' };
const newer = { version: 'v178', build: '197' };

// The build must grow and the version must not fall: 200 is above 196, but v177 is below v178. The
// last row holds only when numbers are compared, as "v1000" sorts before "v178" as text.
test.each([
  [{ version: 'v178', build: '197' }, true],
  [{ version: 'v179', build: '196' }, false],
  [{ version: 'v177', build: '200' }, false],
  [{ version: 'v1000', build: '1000' }, true],
])('%j is newer: %s', (release, isNewer) => expect(nativeReleaseIsNewer(installed, release)).toBe(isNewer));

// Includes a broken `ios` beside a good `android`, a build that is a number and a version with a
// leading zero.
test.each([
  { v: 2, ios: newer, android: newer },
  { v: 1, ios: newer, android: newer, more: 1 },
  { v: 1, ios: {}, android: newer },
  { v: 1, ios: newer, android: { version: 'v178', build: 197 } },
  { v: 1, ios: newer, android: { version: 'v0178', build: '197' } },
  [],
])('%j is no feed', feed => expect(androidRelease(feed)).toBeUndefined());

test('the phone’s first processor type that has a download decides over the page', () => {
  expect(androidRelease({ v: 1, ios: installed, android: newer })).toEqual(newer);
  // "mips" has no download and is skipped; "x86_64" wins because the phone names it before
  // "arm64-v8a".
  expect(androidReleasePage(['mips', 'x86_64', 'arm64-v8a'])).toMatch(/\/android\?abi=x86_64$/);
  expect(androidReleasePage()).toMatch(/\/android$/);
});

test('an answer holds for a while, a failure for less, and what comes too late is dropped', async () => {
  let time = 0;
  const load = vi.fn<(signal: AbortSignal) => Promise<NativeRelease>>();
  const check = new NativeReleaseUpdateController(installed, load, () => time);
  // Hides and shows again, because a repeated `true` would be ignored and start no check.
  const look = async (minutes: number) => {
    time += minutes * 60_000;
    check.setVisible(false);
    check.setVisible(true);
    await vi.waitFor(() => expect(check.snapshot().phase).not.toBe('checking'));
    return [check.snapshot().phase, load.mock.calls.length];
  };
  load.mockRejectedValueOnce(new Error('offline')).mockResolvedValueOnce(installed).mockResolvedValueOnce(newer);
  expect(await look(0)).toEqual(['error', 1]);
  // After 0.9 minutes the failure still holds; 0.2 more make 1.1, past its one minute, and a
  // second load follows.
  expect(await look(0.9)).toEqual(['error', 1]);
  expect(await look(0.2)).toEqual(['current', 2]);
  expect(await look(9)).toEqual(['current', 2]);
  // A clock that was set back.
  expect(await look(-60)).toEqual(['available', 3]);

  let answer = (_: NativeRelease) => {};
  load.mockReturnValueOnce(new Promise(resolve => (answer = resolve)));
  // Forced, because the answer just received would otherwise still hold.
  void check.check(true);
  check.setVisible(false);
  expect(load.mock.lastCall![0].aborted).toBe(true);
  answer(installed);
  await Promise.resolve();
  // Hiding made the check outdated, so the late answer changes nothing.
  expect(check.snapshot()).toEqual({ phase: 'idle' });
});
