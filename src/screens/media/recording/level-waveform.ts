import { VOICE_MAX_MS } from '@/core/formats/voice-message';
import { VOICE_WAVEFORM_BINS } from '@/model/letters/voice-waveform';
import type { VoiceRecorderHandle } from './voice-recorder';

const SAMPLE_MS = 100;
/** A recording that is never louder is silent. */
const SILENCE = 0.0001;

/** The loudness of each of `bars` equal stretches; the loudest is 1, and quiet ones are lifted. */
export function voiceWaveform(samples: ArrayLike<number>, bars = VOICE_WAVEFORM_BINS): number[] {
  const start = (bar: number) => Math.floor((bar * samples.length) / bars);
  const loudness = Array.from({ length: bars }, (_, bar) => {
    const from = start(bar);
    const to = Math.max(from + 1, start(bar + 1));
    let sum = 0;
    for (let index = from; index < to; index++) sum += (samples[index] ?? 0) ** 2;
    return Math.sqrt(sum / (to - from));
  });
  const peak = Math.max(...loudness);
  return loudness.map(value => (peak < SILENCE ? 0 : Math.sqrt(value / peak)));
}

export type LevelSampler = {
  /** The last level that was measured. */
  level(): number | undefined;
  /** Nothing when the microphone told no level. */
  waveform(duration: number): number[] | undefined;
  end(): void;
};

/** Notes ten times a second how loud a recording is. */
export function sampleLevels(recording: VoiceRecorderHandle): LevelSampler {
  const samples = new Float32Array(VOICE_MAX_MS / SAMPLE_MS);
  let last: number | undefined;
  const sample = () => {
    const level = recording.level();
    if (level === undefined) return;
    last = level;
    samples[Math.min(samples.length - 1, Math.floor(recording.elapsed() / SAMPLE_MS))] = level;
  };
  sample();
  const timer = setInterval(sample, SAMPLE_MS);
  return {
    level: () => last,
    waveform: duration =>
      last === undefined ? undefined : voiceWaveform(samples.subarray(0, Math.ceil(duration / SAMPLE_MS))),
    end: () => clearInterval(timer),
  };
}
