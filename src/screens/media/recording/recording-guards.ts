import { hex } from '@/core/crypto/codecs';
import { androidRuntime } from '@/native/android-runtime';
import { mediaModule } from '@/native/media-module';
import { randomBytes } from '@/platform/random';
import { suppressNativeAlerts } from '@/ui/sounds/alert-gate';
import { beginRecordingActivity } from './recording-activity';

export const INTERRUPTED = 'Запись прервана другим звуком или звонком.';

/**
 * Silences the device for a recording, and gives back the function that ends this. `onLost` is called when another sound
 * or a call has taken the microphone away since.
 */
export async function acquireRecordingAudio(onLost: () => void): Promise<() => Promise<void>> {
  const runtime = androidRuntime();
  const owner = hex(randomBytes(16));
  let state: 'asked' | 'held' | 'lost' = 'asked';
  let ended: Promise<void> | undefined;
  const subscription = runtime.addListener('recordingAudioLost', event => {
    if (event.owner !== owner) return;
    const wasHeld = state === 'held';
    state = 'lost';
    if (wasHeld) onLost();
  });
  const release = () => {
    subscription.remove();
    ended ??= runtime.endRecordingAudio(owner);
    return ended;
  };
  try {
    await runtime.beginRecordingAudio(owner);
    if ((state as string) === 'lost') throw new Error(INTERRUPTED);
    state = 'held';
    return release;
  } catch (error) {
    await release().catch(() => {});
    throw error;
  }
}

export type RecordingScreenLease = {
  pause(): void;
  resume(): void;
  /** For good. */
  release(): void;
};

/** While the lease is neither paused nor released, the screen stays on, alerts are silent and the recording counts as active. */
export function beginRecordingScreenAwake(): RecordingScreenLease {
  const key = `recording-${hex(randomBytes(8))}`;
  let endActivity: (() => void) | undefined;
  let isReleased = false;
  const turn = async (on: boolean) => {
    try {
      await mediaModule().setRecordingScreenAwake?.(key, on);
    } catch {
      // The recording matters more than a screen that goes dark.
    }
  };
  const lease: RecordingScreenLease = {
    resume() {
      if (isReleased || endActivity) return;
      const ends = [beginRecordingActivity(), suppressNativeAlerts()];
      endActivity = () => ends.forEach(end => void end());
      // The device may be slower than the finger.
      void turn(true).then(() => (endActivity ? undefined : turn(false)));
    },
    pause() {
      if (!endActivity) return;
      endActivity();
      endActivity = undefined;
      void turn(false);
    },
    release() {
      isReleased = true;
      lease.pause();
    },
  };
  lease.resume();
  return lease;
}
