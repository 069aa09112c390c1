import { beginRecordingScreenAwake } from '../recording/recording-guards';

export const LONGEST_FILM_MS = 60_000;
const TICK_MS = 100;

export type Film = ReturnType<typeof beginFilm>;

/** What surrounds a film while the camera records it: the screen stays on, and `onTick` hears how long it is. */
export function beginFilm(releaseAudio: () => Promise<void>, onTick: (elapsed: number) => void) {
  const startedAt = Date.now();
  let stoppedAt: number | undefined;
  const elapsed = () => Math.min(LONGEST_FILM_MS, (stoppedAt ?? Date.now()) - startedAt);
  const ticks = setInterval(() => onTick(elapsed()), TICK_MS);
  const screen = beginRecordingScreenAwake();
  return {
    elapsed,
    /** The camera is asked to stop, and still writes. */
    stop(): void {
      stoppedAt = Date.now();
      screen.release();
    },
    end(): void {
      clearInterval(ticks);
      screen.release();
      releaseAudio().catch(() => {});
    },
  };
}
