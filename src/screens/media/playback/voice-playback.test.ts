/*
 * Drives the playback of a chat against players kept in memory, and checks both sides: the
 * snapshot people would see and the player that would sound. A test plays the device's part by
 * calling `report` on a player. The list `voicePlayers` is shared by the tests, so each of them
 * has to begin with the former playback stopped.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { claimVoicePlayback } from '@/basics/playback-claim';
import type { VoiceMessage } from '@/core/formats/voice-message';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import { appState } from '@/platform/app-state.memory';
import { voicePlayers } from '@/platform/voice-player.memory';
import { beginRecordingActivity } from '../recording/recording-activity';
import { createConversationVoicePlayback } from './voice-playback';

const voice: VoiceMessage = { mime: 'audio/mp4', duration: 10_000, bytes: 3, base64: 'AQID' };
const source = { voiceData: async () => voice } as unknown as MediaSource;
/**
 * Two targets that differ in nothing but the message's id count as two recordings.
 */
const targetOf = (id: string) => ({ source, peerKey: 'b', message: { id, from: 'peer' as const, voice } });
const [first, second] = [targetOf('1'), targetOf('2')];

/**
 * The playback asks for this through a closure each time, so a test can forbid playing halfway.
 */
let isAllowed = true;
let playback = createConversationVoicePlayback(() => isAllowed);
beforeEach(() => {
  playback.stop();
  isAllowed = true;
  playback = createConversationVoicePlayback(() => isAllowed);
});

/**
 * Call it only for a target that isn't playing, as a toggle would pause it otherwise. Loading
 * takes a while, so it waits until nothing is pending before it picks the newest player.
 */
async function hear(target = first) {
  playback.toggle(target);
  await vi.waitFor(() => expect(playback.snapshot(target)).toMatchObject({ playing: true, pending: false }));
  return voicePlayers.at(-1)!;
}

test('goes on where it was paused or sent, and from the start after the end', async () => {
  const player = await hear();
  // Firefox may not know more of it yet.
  player.report({ position: 4, duration: 5 });
  playback.toggle(first);
  expect(playback.snapshot(first)).toMatchObject({ playing: false, position: 4 });
  // Seven is past the five seconds the player reported but within the ten of the message, so it
  // must not be cut to five.
  playback.seek(first, 7);
  playback.nextRate(first);
  await hear();
  expect(player).toMatchObject({ isPlaying: true, position: 7, rate: 1.5 });
  // The stop is told before the end, in two reports, and the snapshot must still come out as
  // ended.
  player.report({ isPlaying: false, position: 10 });
  player.report({ position: 10, hasEnded: true });
  expect(playback.snapshot(first)).toMatchObject({ playing: false, ended: true });
  await hear();
  expect(player.position).toBe(0);
});

test('a finger on the bars asks for few places, the last one among them, and an end told late moves nothing', async () => {
  const player = await hear();
  const seek = vi.spyOn(player, 'seek');
  vi.useFakeTimers();
  // Nine places, 20 ms apart, reach the player as four: the first at once, some on the way, and
  // the last when the timers have run out.
  for (let place = 1; place < 10; place++) {
    playback.seek(first, place);
    await vi.advanceTimersByTimeAsync(20);
  }
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  expect(seek.mock.calls.flat()).toEqual([1, 4, 8, 9]);

  // Pins the player to second 2, so that the report of an end at 10 contradicts it. The empty
  // setter keeps an assignment from throwing.
  Object.defineProperty(player, 'position', { get: () => 2, set: () => {} });
  player.report({ isPlaying: false, position: 10, hasEnded: true });
  expect(playback.snapshot(first)).toMatchObject({ playing: false, ended: false, position: 2 });
});

test('a second tap while it loads keeps it silent', async () => {
  playback.toggle(first);
  playback.toggle(first);
  // Gives the loading time to finish, as a player made too late would only show up then.
  await new Promise(resolve => setTimeout(resolve, 20));
  expect(voicePlayers).toEqual([]);
  expect(playback.snapshot(first)).toMatchObject({ playing: false, pending: false });
});

// The claim and the recording are given up at once: having begun is enough to end what was heard.
test.each<[string, () => unknown]>([
  ['another message', () => hear(second)],
  ['another sound', () => claimVoicePlayback(() => {}).release()],
  ['a recording', () => beginRecordingActivity()()],
  ['leaving the app', leaveApp],
  ['a call', startCall],
])('%s ends it and frees the player', async (_, happen) => {
  const player = await hear();
  await happen();
  expect(voicePlayers).not.toContain(player);
  expect(playback.snapshot(first).playing).toBe(false);
});

test('a recording that cannot be had says so, and can be tried again', async () => {
  // Has the message of `first` and so the same key. Playing `first` from the working source must
  // clear the error left here.
  const broken = { ...first, source: { voiceData: () => Promise.reject(new Error()) } as unknown as MediaSource };
  playback.toggle(broken);
  await vi.waitFor(() => expect(playback.snapshot(broken).error).not.toBe(''));
  await hear();
  expect(playback.snapshot(first).error).toBe('');
});

/**
 * Coming back at once shows that the return doesn't start the sound again.
 */
function leaveApp(): void {
  appState.change('background');
  appState.change('active');
}

/**
 * The permission has to change first, because `reconcile` asks for it.
 */
function startCall(): void {
  isAllowed = false;
  playback.reconcile();
}
