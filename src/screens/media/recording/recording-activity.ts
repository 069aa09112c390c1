import { createListeners } from '@/basics/listeners';

const recordings = new Set<symbol>();
const listeners = createListeners();

/** Tells players and work in the background that a recording runs, until the function that it gives back is called. */
export function beginRecordingActivity(): () => void {
  const recording = Symbol('recording');
  recordings.add(recording);
  listeners.notify();
  return () => {
    if (recordings.delete(recording)) listeners.notify();
  };
}

export function recordingIsActive(): boolean {
  return recordings.size > 0;
}

/** Calls `listener` whenever a recording begins or ends. */
export const watchRecordingActivity = listeners.add;
