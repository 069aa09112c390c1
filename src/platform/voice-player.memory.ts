import { createListeners } from '@/basics/listeners';
import type { VoicePlayer, VoiceStatus } from './voice-player';

type MemoryPlayer = VoicePlayer & {
  address: string;
  rate: number;
  isPlaying: boolean;
  position: number;
  duration: number;
  /** What the device would report next. */
  report(change: Partial<VoiceStatus>): void;
};

/** The players that a test's app holds now, the newest last. */
export const voicePlayers: MemoryPlayer[] = [];

export function createVoicePlayer(address: string): VoicePlayer {
  const listeners = createListeners<[VoiceStatus]>();
  const player: MemoryPlayer = {
    address,
    rate: 1,
    isPlaying: false,
    position: 0,
    duration: 10,
    async play() {
      player.report({ isPlaying: true });
    },
    pause() {
      player.report({ isPlaying: false });
    },
    async seek(seconds) {
      player.position = seconds;
    },
    setRate(rate) {
      player.rate = rate;
    },
    release() {
      voicePlayers.splice(voicePlayers.indexOf(player), 1);
    },
    watch: listener => listeners.add(listener),
    watchSound: () => false,
    report({ isPlaying = player.isPlaying, position = player.position, duration = player.duration, ...change }) {
      Object.assign(player, { isPlaying, position, duration });
      listeners.notify({ isPlaying, position, duration, hasEnded: false, hasFailed: false, ...change });
    },
  };
  voicePlayers.push(player);
  return player;
}

export async function prepareVoicePlayback(): Promise<void> {}
