import { isIntegerWithin, isOneOf, isRecord } from '@/basics/record-checks';

/** In kbit/s. */
export const VOICE_BITRATES: readonly number[] = [24, 32, 40, 48, 56, 64];

/** The voice quality of calls; `locked` when the user can't choose another one. */
export type VoicePolicy = { version: 1; revision: number; locked: boolean; bitrate: number };

export const DEFAULT_VOICE_POLICY: Readonly<VoicePolicy> = Object.freeze({
  version: 1,
  revision: 1,
  locked: false,
  bitrate: 48,
});

export function parseVoicePolicy(value: unknown): VoicePolicy {
  if (isRecord(value)) {
    const { version, revision, locked, bitrate } = value;
    if (
      version === 1 &&
      isIntegerWithin(revision, 1) &&
      typeof locked === 'boolean' &&
      isOneOf(bitrate, VOICE_BITRATES)
    ) {
      return { version, revision, locked, bitrate };
    }
  }
  throw new Error('Неверная настройка качества голоса.');
}
