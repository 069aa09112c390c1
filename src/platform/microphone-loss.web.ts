import { createListeners } from '@/basics/listeners';

const losses = createListeners();

/** Calls `listener` when a recording's microphone was taken away: by a call, another app or its owner. */
export const watchMicrophoneLoss = (listener: () => void): (() => void) => losses.add(listener);

/** Whoever opens a microphone for a recording reports it here. Safari itself mutes that of a recording that pauses. */
export function reportLossOf(stream: MediaStream, isPaused = () => false): void {
  for (const track of stream.getAudioTracks()) {
    // Neither comes when the app itself stops the track.
    track.addEventListener('ended', () => losses.notify());
    track.addEventListener('mute', () => isPaused() || losses.notify());
  }
}
