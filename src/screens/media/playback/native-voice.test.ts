/*
 * Exercises the claim on sound with mocked `play` and `pause`: a newcomer silences the one before
 * it, and a start that lost its turn during preparation never plays. Each case also looks at
 * whether alerts are held back, since they must be let through again whenever playback ends.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { claimVoicePlayback } from '@/basics/playback-claim';
import { nativeAlertsBlocked } from '@/ui/sounds/alert-gate';
import { createNativeVoicePlayback } from './native-voice';

const [pause, play] = [vi.fn(), vi.fn()];
const playback = createNativeVoicePlayback(pause);
beforeEach(() => {
  // Stops before clearing, because ending a leftover claim calls `pause` and would be counted in
  // the next test.
  playback.stop();
  vi.clearAllMocks();
});

test('one is heard at a time', async () => {
  await playback.start(async () => {}, play);
  expect(play).toHaveBeenCalledOnce();
  expect(nativeAlertsBlocked()).toBe(true);
  await createNativeVoicePlayback(() => {}).start(async () => {}, play);
  expect(pause).toHaveBeenCalledOnce();
});

test.each<[string, () => Promise<unknown>, boolean]>([
  ['another sound begins', async () => claimVoicePlayback(() => {}).release(), true],
  ['another sound begins and the file fails', () => Promise.reject(claimVoicePlayback(() => {}).release()), true],
  ['it may no longer be heard', async () => {}, false],
])('stays silent when %s meanwhile', async (_, prepare, isAllowed) => {
  // The first answer lets the start begin; the later ones decide whether it may play once
  // prepared. In the second row the rejection is swallowed, as the claim was already lost.
  const allowed = vi.fn().mockReturnValueOnce(true).mockReturnValue(isAllowed);
  await playback.start(prepare, play, allowed);
  expect(play).not.toHaveBeenCalled();
  expect(pause).toHaveBeenCalledOnce();
  expect([playback.pending(), nativeAlertsBlocked()]).toEqual([false, false]);
});

test('a failed preparation reaches the caller', async () => {
  await expect(playback.start(() => Promise.reject(new Error('broken')), play)).rejects.toThrow('broken');
  expect(nativeAlertsBlocked()).toBe(false);
});
