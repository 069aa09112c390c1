import { createListeners } from '@/basics/listeners';
import type { IncomingSound } from './incoming-sound';
import type { TrackStream } from './media-stream';

const listeners = createListeners();
let isRefused = false;

/** `heard` is what plays now; `refuse` makes the device refuse sound, or allow it again. */
export const incomingSound = {
  heard: new Set<TrackStream>(),
  volume: 1,
  play(stream) {
    incomingSound.heard.add(stream);
    return () => incomingSound.heard.delete(stream);
  },
  setVolume(volume) {
    incomingSound.volume = volume;
  },
  get isRefused() {
    return isRefused;
  },
  retry: () => {},
  watch: listener => listeners.add(listener),
  refuse(refuses: boolean) {
    isRefused = refuses;
    listeners.notify();
  },
} as IncomingSound & { heard: Set<TrackStream>; volume: number; refuse(refuses: boolean): void };
