import { beforeEach, expect, test } from 'vitest';
import { claimVoicePlayback, silencePlayback } from '@/basics/playback-claim';
import { appState } from '@/platform/app-state.memory';
import { createVideoPlayer } from '@/platform/video-player.memory';
import { beginRecordingActivity } from '../recording/recording-activity';
import { createVideoControl, type VideoHost } from './video-control';

let events: string[] = [];
beforeEach(() => {
  silencePlayback();
  events = [];
  appState.change('active');
});

function openVideo(more: Partial<VideoHost> = {}) {
  const host: VideoHost = {
    isPreview: false,
    isHeld: false,
    onPlayingChange: isPlaying => events.push(isPlaying ? 'plays' : 'pauses'),
    onDeactivate: () => events.push('over'),
    ...more,
  };
  const player = createVideoPlayer();
  return { host, player, control: createVideoControl(player, () => host) };
}

test('only one video is heard, also while it is still loading', () => {
  const [first, second] = [openVideo(), openVideo()];
  first.player.tell({ isReady: true });
  first.control.play();
  second.control.play();
  expect(events).toEqual(['plays', 'pauses', 'over']);
  second.player.tell({ isReady: true });
  expect(second.player.status().isPlaying).toBe(true);
  // The device's own controls begin the first one again.
  first.player.play();
  expect([first, second].map(({ player }) => player.status().isPlaying)).toEqual([true, false]);
});

test('a device that says late that it plays is not believed', () => {
  const { player, control } = openVideo();
  const begin = player.play;
  player.play = () => {};
  player.tell({ isReady: true });
  control.play();
  claimVoicePlayback(() => events.push('silenced'));
  begin();
  expect(player.status().isPlaying).toBe(false);
  expect(events).toEqual(['over', 'plays', 'pauses']);
});

test('a video that was overtaken before it had a player never plays, until somebody wants it again', () => {
  const pendingOwner = claimVoicePlayback(() => {});
  claimVoicePlayback(() => {});
  const { player, control } = openVideo({ pendingOwner });
  player.tell({ isReady: true });
  control.play();
  expect(player.status().isPlaying).toBe(false);
  control.toggle();
  expect(player.status().isPlaying).toBe(true);
});

test.each([
  [
    'a call or a viewer',
    ({ host, control }: ReturnType<typeof openVideo>) => {
      host.isHeld = true;
      control.follow();
    },
  ],
  ['leaving the app', () => appState.change('background')],
])('%s pauses it, and it waits no longer for its picture', (_, interrupt) => {
  const [playing, waiting] = [openVideo(), openVideo()];
  waiting.control.play();
  interrupt(waiting);
  waiting.player.tell({ isReady: true });
  expect(waiting.player.status().isPlaying).toBe(false);
  appState.change('active');
  playing.player.tell({ isReady: true });
  playing.control.play();
  interrupt(playing);
  expect(playing.player.status().isPlaying).toBe(false);
});

test('no video is heard while somebody records, whatever began it', () => {
  const { player, control } = openVideo();
  player.tell({ isReady: true });
  const endRecording = beginRecordingActivity();
  for (const begin of [control.play, control.toggle, player.play]) {
    begin();
    expect(player.status().isPlaying).toBe(false);
  }
  endRecording();
  control.toggle();
  expect(player.status().isPlaying).toBe(true);
});

test('at its end it begins again, and it is never moved out of itself', () => {
  const { player, control } = openVideo();
  control.seek(3);
  expect(player.status().position).toBe(0);
  player.tell({ isReady: true, duration: 8 });
  control.play();
  player.tell({ isPlaying: false, hasEnded: true, position: 8 });
  expect(events).toEqual(['plays', 'pauses', 'over']);
  control.toggle();
  expect(player.status()).toMatchObject({ isPlaying: true, position: 0 });
  for (const [wanted, found] of [
    [-5, 0],
    [99, 8],
    [Number.NaN, 8],
  ] as const) {
    control.seek(wanted);
    expect(player.status().position).toBe(found);
  }
});
