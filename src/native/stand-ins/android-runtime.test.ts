import { expect, test } from 'vitest';
import { claimVoicePlayback } from '@/basics/playback-claim';
import { microphoneLoss } from '@/platform/microphone-loss.memory';
import { androidRuntimeStandIn as runtime } from './android-runtime';

test('a recording silences what is heard, and learns once that its microphone is gone', async () => {
  const lost: string[] = [];
  runtime.addListener('recordingAudioLost', ({ owner }) => lost.push(owner));
  const heard: string[] = [];
  const music = claimVoicePlayback(() => heard.push(`stopped, ${music.current()}`));
  await runtime.beginRecordingAudio('first');
  await runtime.beginRecordingAudio('second');
  expect(heard).toEqual(['stopped, false']);
  await runtime.endRecordingAudio('first');
  microphoneLoss.notify();
  await runtime.endRecordingAudio('second');
  microphoneLoss.notify();
  expect(lost).toEqual(['second']);
});
