import { createAudioPlaylist } from 'expo-audio';
import { encodeBase64 } from '@/basics/base64';
import { waveFile } from '@/basics/wave-file';
import { prepareShortSounds, type ShortSound } from './audio-player';

export type RepeatedSound = { setVolume(volume: number): void; stop(): void };

const RATE = 8000;

/** Plays a file again and again, with that silence in milliseconds between. `failed`: it can't be played at all. */
export function repeatSound(
  address: string,
  kind: ShortSound,
  silence: number,
  failed: () => void = () => {},
): RepeatedSound {
  // The phone repeats it: out of sight, timers stand still.
  const pause = waveFile(new Int16Array((silence * RATE) / 1000), RATE);
  const player = createAudioPlaylist({
    sources: [address, `data:audio/wav;base64,${encodeBase64(pause)}`],
    loop: 'all',
  });
  let isStopped = false;
  function stop() {
    if (isStopped) return;
    isStopped = true;
    player.pause();
    player.destroy();
    player.release();
  }
  player.addListener('playlistStatusUpdate', status => {
    // Its types keep failures back.
    if (isStopped || !('error' in status)) return;
    stop();
    failed();
  });
  const play = () => isStopped || player.play();
  prepareShortSounds(kind).then(play, play);
  return {
    setVolume(volume) {
      player.volume = volume;
    },
    stop,
  };
}
