import { expect, test, vi } from 'vitest';
import { createAudioPlayer, prepareHiddenSounds } from './audio-player.web';

test('what sounds by itself does so in an element that a tap has loaded', async () => {
  const loadedInTap = new Set<unknown>();
  let isTap = false;
  vi.spyOn(HTMLMediaElement.prototype, 'load').mockImplementation(function (this: HTMLMediaElement) {
    if (isTap) loadedInTap.add(this);
  });
  // As Safari has it.
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(async function (this: HTMLMediaElement) {
    if (!isTap && !loadedInTap.has(this)) throw new DOMException('', 'NotAllowedError');
  });
  prepareHiddenSounds();
  await expect(createAudioPlayer('ring.mp3').play()).rejects.toThrow();
  isTap = true;
  document.body.click();
  isTap = false;
  for (let time = 0; time < 5; time++) {
    const player = createAudioPlayer('ring.mp3');
    await player.play();
    player.release();
  }
  vi.restoreAllMocks();
});
