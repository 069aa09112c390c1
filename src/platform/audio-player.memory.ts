import { createListeners } from '@/basics/listeners';
import type { AudioPlayer, AudioStatus } from './audio-player';

type MemoryPlayer = AudioPlayer & {
  address: string;
  volume: number;
  isPlaying: boolean;
  /** What the device would report next; "hasEnded" also stops it. */
  report(change: Partial<AudioStatus>): void;
};

/** The players that a test's app holds now, the newest last. */
export const audioPlayers: MemoryPlayer[] = [];

/** How the device behaves: whether files load by themselves, whether it plays them, and whether people silenced it. */
export const audioDevice = { loads: true, plays: true, isSilent: false };
let isWanted = true;

export function createAudioPlayer(address: string): AudioPlayer {
  const listeners = createListeners<[AudioStatus]>();
  const player: MemoryPlayer = {
    address,
    volume: 1,
    isPlaying: false,
    isLoaded: audioDevice.loads,
    async play() {
      if (!audioDevice.plays) throw new Error('Playback is not allowed');
      player.isPlaying = isWanted || !audioDevice.isSilent;
    },
    pause() {
      player.isPlaying = false;
    },
    setVolume(volume) {
      player.volume = volume;
    },
    release() {
      audioPlayers.splice(audioPlayers.indexOf(player), 1);
    },
    watch: listener => listeners.add(listener),
    report(change) {
      if (change.hasEnded) player.isPlaying = false;
      listeners.notify({ isLoaded: true, hasEnded: false, hasFailed: false, ...change });
    },
  };
  audioPlayers.push(player);
  return player;
}

export async function prepareShortSounds(kind = 'wanted'): Promise<void> {
  isWanted = kind === 'wanted';
}

export function prepareHiddenSounds(): void {}
