import { waveFile } from '@/basics/wave-file';
import {
  parseHit,
  RHYTHM_DURATION_MS,
  RHYTHM_MAX_HITS,
  RHYTHM_MAX_PARTS,
  RHYTHM_STEP_MS,
  type RhythmHit,
} from './packet';

const SAMPLE_RATE = 16_000;
const SAMPLES = (RHYTHM_DURATION_MS * SAMPLE_RATE) / 1000;
const ATTACK_SECONDS = 0.003;
const LOUDEST = 0.5;

type Sound = { seconds: number; play(time: number, noise: () => number): number };

const wave = (frequency: number, time: number) => Math.sin(2 * Math.PI * frequency * time);
const sounds: readonly Sound[] = [
  // Bass: falls from 128 Hz towards 48 Hz.
  {
    seconds: 0.22,
    play: time => Math.sin(2 * Math.PI * (48 * time + 4 * (1 - Math.exp(-20 * time)))) * Math.exp(-18 * time) * 0.55,
  },
  // Clap.
  { seconds: 0.12, play: (time, noise) => noise() * Math.exp(-35 * time) * 0.24 },
  // Tick.
  { seconds: 0.055, play: time => wave(1250, time) * Math.exp(-85 * time) * 0.25 },
  // Bell.
  { seconds: 0.32, play: time => (wave(523.25, time) + 0.3 * wave(1046.5, time)) * Math.exp(-12 * time) * 0.28 },
];

/** The hits of all parts that are to be heard, as a WAV file. Hits that come twice sound twice as loud. */
export function renderSharedRhythmWav(hits: readonly RhythmHit[]): Uint8Array {
  if (!Array.isArray(hits) || hits.length < 1 || hits.length > RHYTHM_MAX_HITS * RHYTHM_MAX_PARTS) {
    throw new Error('Invalid rhythm mix');
  }
  const samples = new Float32Array(SAMPLES);
  for (const hit of hits.map(parseHit)) addHit(samples, hit);
  return writeWav(samples);
}

function addHit(samples: Float32Array, { step, pad }: RhythmHit): void {
  const { seconds, play } = sounds[pad]!;
  const first = (step * RHYTHM_STEP_MS * SAMPLE_RATE) / 1000;
  const length = Math.min(Math.round(seconds * SAMPLE_RATE), samples.length - first);
  // Every clap sounds the same.
  const noise = createNoise(73_129 + pad);
  for (let index = 0; index < length; index++) {
    const time = index / SAMPLE_RATE;
    samples[first + index]! += Math.min(1, time / ATTACK_SECONDS) * play(time, noise);
  }
}

function createNoise(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) | 0;
    return state / 2 ** 31;
  };
}

/** Turns a loud mix down; a quiet one stays as it is. */
function writeWav(samples: Float32Array): Uint8Array {
  const peak = samples.reduce((highest, sample) => Math.max(highest, Math.abs(sample)), LOUDEST);
  const gain = (LOUDEST / peak) * 32_767;
  return waveFile(
    Int16Array.from(samples, sample => Math.round(sample * gain)),
    SAMPLE_RATE,
  );
}
