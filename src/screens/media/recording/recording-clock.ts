import { VOICE_MAX_MS } from '@/core/formats/voice-message';

export type RecordingClock = {
  /** Milliseconds, without the pauses; never more than a recording may last. */
  elapsed(): number;
  pause(): void;
  resume(): void;
  running(): boolean;
};

/** Runs from the start. */
export function recordingClock(now: () => number = Date.now): RecordingClock {
  let before = 0;
  let since: number | undefined = now();
  const elapsed = () => Math.min(VOICE_MAX_MS, before + (since === undefined ? 0 : Math.max(0, now() - since)));
  return {
    elapsed,
    pause() {
      before = elapsed();
      since = undefined;
    },
    resume() {
      since ??= now();
    },
    running: () => since !== undefined,
  };
}
