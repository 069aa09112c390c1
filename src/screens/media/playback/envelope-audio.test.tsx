/*
 * Follows one player through the component's life: play, change of speed, failure, retry,
 * suspension and unmounting. The in-memory list of players shows what would be heard and that each
 * replaced or unmounted player is released.
 */
import { act, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { t } from '@/core/i18n/language';
import { files } from '@/platform/files';
import { voicePlayers } from '@/platform/voice-player.memory';
import { EnvelopeAudio } from './envelope-audio';

test('a recording in a letter is heard, until nothing may be heard', async () => {
  const uri = `${files.cache}letter.m4a`;
  await files.write(uri, new Uint8Array(3));
  const { rerender, unmount } = render(<EnvelopeAudio uri={uri} duration={4000} />);
  const press = (name: string) => act(async () => screen.getByRole('button', { name: t(name) }).click());
  // Lets the promise of the opened file settle; until then there is no player and the controls are
  // disabled.
  await act(async () => {});
  await press('Воспроизвести');
  expect(voicePlayers).toMatchObject([{ isPlaying: true }]);
  await press('Скорость воспроизведения');
  expect(voicePlayers[0]!.rate).toBe(1.5);
  await act(async () => voicePlayers[0]!.report({ isPlaying: false, hasFailed: true }));
  await press('Повторить');
  // Still one player: the retry released the failed one, and the new one took over the chosen
  // speed.
  expect(voicePlayers).toMatchObject([{ isPlaying: true, rate: 1.5 }]);
  rerender(<EnvelopeAudio uri={uri} duration={4000} suspended />);
  expect(voicePlayers[0]!.isPlaying).toBe(false);
  unmount();
  expect(voicePlayers).toEqual([]);
});
