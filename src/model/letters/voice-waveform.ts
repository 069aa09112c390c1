export const VOICE_WAVEFORM_BINS = 36;

/** How loud a recording gets in each of 36 equal stretches of its time, from 0 to 1. */
export type VoiceWaveform = number[];

const MOST_CHANNELS = 2;
const MOST_FRAMES = 8192;

export function emptyVoiceWaveform(): VoiceWaveform {
  return Array(VOICE_WAVEFORM_BINS).fill(0);
}

export function validVoiceWaveform(value: unknown): value is VoiceWaveform {
  return Array.isArray(value) && value.length === VOICE_WAVEFORM_BINS && value.every(isAmplitude);
}

/** How loud a batch of samples sounds, as the player hands it out. Nothing for a batch without sound data. */
export function voiceSampleAmplitude(channels: readonly { readonly frames: ArrayLike<number> }[]): number | undefined {
  let sum = 0;
  let count = 0;
  for (const { frames } of channels.slice(0, MOST_CHANNELS)) {
    for (let index = 0; index < Math.min(frames.length, MOST_FRAMES); index++) {
      const frame = frames[index]!;
      if (!Number.isFinite(frame)) continue;
      sum += Math.min(1, Math.abs(frame)) ** 2;
      count++;
    }
  }
  // The second root lifts quiet speech, which would hardly show.
  return count ? Math.sqrt(Math.sqrt(sum / count)) : undefined;
}

/** Raises the stretch in which `position` lies to `amplitude`. False when it stays as it was. */
export function addVoiceWaveformSample(
  waveform: VoiceWaveform,
  position: number,
  duration: number,
  amplitude: number,
): boolean {
  if (!(position >= 0 && position < Infinity && duration > 0 && duration < Infinity && isAmplitude(amplitude))) {
    return false;
  }
  const bin = Math.min(VOICE_WAVEFORM_BINS - 1, Math.floor((position / duration) * VOICE_WAVEFORM_BINS));
  if (amplitude <= waveform[bin]!) return false;
  waveform[bin] = amplitude;
  return true;
}

function isAmplitude(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= 1;
}
