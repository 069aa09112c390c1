import { encodeBase64 } from '@/basics/base64';
import { waveFile } from '@/basics/wave-file';

const RATE = 8000;
const LEVEL = 0.25;
const EDGE_SECONDS = 0.01;

type CallTone = { notes: readonly (readonly [frequency: number, start: number, length: number])[]; silence: number };

const lineBusy: CallTone = { notes: [[425, 0, 0.35]], silence: 350 };
const tones: Readonly<Record<string, CallTone>> = {
  incoming: {
    notes: [
      [587.33, 0, 0.38],
      [739.99, 0.38, 0.38],
      [880, 0.76, 0.62],
    ],
    silence: 1800,
  },
  outgoing: { notes: [[425, 0, 1]], silence: 3000 },
  connecting: {
    notes: [
      [425, 0, 0.07],
      [425, 0.17, 0.07],
    ],
    silence: 1500,
  },
  connected: {
    notes: [
      [587.33, 0, 0.09],
      [880, 0.11, 0.14],
    ],
    silence: 0,
  },
  busy: lineBusy,
};

/** What a phone plays by itself while a call is in that state: a sound as a data address, and the milliseconds until it comes again. */
export function callTone(kind: string): { address: string; silence: number } {
  const { notes, silence } = (Object.hasOwn(tones, kind) && tones[kind]) || lineBusy;
  const seconds = Math.max(...notes.map(([, start, length]) => start + length));
  const samples = new Int16Array(Math.round(seconds * RATE));
  for (const [frequency, start, length] of notes) {
    for (let time = 0; time < length; time += 1 / RATE) {
      const edge = Math.min(1, time / EDGE_SECONDS, (length - time) / EDGE_SECONDS);
      const index = Math.round((start + time) * RATE);
      samples[index] = 32_767 * LEVEL * edge * Math.sin(2 * Math.PI * frequency * time);
    }
  }
  return { address: `data:audio/wav;base64,${encodeBase64(waveFile(samples, RATE))}`, silence };
}
