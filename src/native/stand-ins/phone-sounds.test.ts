import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { audioDevice, audioPlayers } from '@/platform/audio-player.memory';
import { incomingSound } from '@/platform/call-voices.memory';
import { vibrations } from '@/platform/vibration.memory';
import { createPhoneSounds } from './phone-sounds';

const changed = vi.fn();
const phone = createPhoneSounds(changed);

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(async () => {
  await phone.stopRinging();
  vi.useRealTimers();
});

test('a ringtone comes again until somebody answers, also when the page could not be heard at first', async () => {
  audioDevice.plays = false;
  await phone.ring('incoming', 'ringtone.mp3', true, true, 'receiver');
  await vi.advanceTimersByTimeAsync(1000);
  const [player] = audioPlayers;
  expect(player).toMatchObject({ address: 'ringtone.mp3', isPlaying: false, volume: 1 });
  audioDevice.plays = true;
  await vi.advanceTimersByTimeAsync(1000);
  expect(player!.isPlaying).toBe(true);
  player!.report({ hasEnded: true });
  expect(player!.isPlaying).toBe(false);
  await vi.advanceTimersByTimeAsync(2000);
  expect(player!.isPlaying).toBe(true);

  await phone.stopRinging();
  await vi.advanceTimersByTimeAsync(5000);
  expect(audioPlayers).toEqual([]);
  expect(vibrations).toEqual([600, 600, 600, 'stop']);
});

test('a file that can not be played gives way to the own tone', async () => {
  await phone.ring('incoming', 'gone.mp3', true, false, 'receiver');
  audioPlayers[0]!.report({ hasFailed: true });
  expect(audioPlayers.map(({ address, isPlaying }) => [address.slice(0, 15), isPlaying])).toEqual([
    ['data:audio/wav;', true],
  ]);
});

test('the tones of a call follow the output that the user chooses', async () => {
  await phone.ring('outgoing', '', true, false, 'receiver');
  expect(audioPlayers[0]!.volume).toBeLessThan(1);
  await phone.beginAudio('receiver');
  expect(incomingSound.isAtEar).toBe(true);
  expect(await phone.select('speaker')).toMatchObject({ supported: true, selected: 'speaker' });
  expect(audioPlayers[0]!.volume).toBe(1);
  expect(incomingSound.isAtEar).toBe(false);
  await phone.beginAudio('receiver');
  await phone.endAudio();
  expect((await phone.outputs()).selected).toBe('speaker');
  await phone.endAudio();
  expect((await phone.outputs()).selected).toBe('');
  expect(changed).toHaveBeenCalledTimes(3);
  await expect(phone.select('headphones')).rejects.toThrow('Аудиоустройство недоступно.');
  await expect(phone.select('speaker')).rejects.toThrow('Дождитесь соединения');
});

test('an alert is not heard on a phone that people silenced', async () => {
  audioDevice.isSilent = true;
  await phone.playAlert('message.wav');
  expect(audioPlayers[0]!.isPlaying).toBe(false);
  audioDevice.isSilent = false;
  await phone.stopAlert();
});

test('one alert at a time, and the newest wins', async () => {
  expect(await Promise.all([phone.playAlert('one.wav'), phone.playAlert('two.wav')])).toEqual([false, true]);
  expect(audioPlayers.map(({ address }) => address)).toEqual(['two.wav']);
  audioPlayers[0]!.report({ hasEnded: true });
  expect(audioPlayers).toEqual([]);
});

test('a device that plays everything aloud offers nothing else', async () => {
  incomingSound.canBeAtEar = false;
  const other = createPhoneSounds(changed);
  incomingSound.canBeAtEar = true;
  await other.beginAudio('receiver');
  expect(await other.outputs()).toMatchObject({ selected: 'speaker', devices: [{ id: 'speaker' }] });
});
