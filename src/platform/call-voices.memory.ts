import { createListeners } from '@/basics/listeners';
import type { IncomingSound } from './call-voices';
import type { TrackStream } from './media-stream';

const listeners = createListeners();
let isRefused = false;

/** `heard` is what plays now; `refuse` makes the device refuse sound, or allow it again. */
export const incomingSound = {
  heard: new Set<TrackStream>(),
  isAtEar: false,
  canBeAtEar: true,
  play(stream) {
    incomingSound.heard.add(stream);
    return () => incomingSound.heard.delete(stream);
  },
  setAtEar(isAtEar) {
    incomingSound.isAtEar = isAtEar;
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
} as IncomingSound & { heard: Set<TrackStream>; isAtEar: boolean; canBeAtEar: boolean; refuse(refuses: boolean): void };
