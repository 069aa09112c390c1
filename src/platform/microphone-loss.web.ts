import { createListeners } from '@/basics/listeners';

const losses = createListeners();

/** Calls `listener` when a recording's microphone was taken away: by a call, another app or its owner. */
export const watchMicrophoneLoss = (listener: () => void): (() => void) => losses.add(listener);

/** Whoever opens a microphone for a recording reports it here. */
export function reportLossOf(stream: MediaStream): void {
  for (const track of stream.getAudioTracks()) {
    // Neither comes when the app itself stops the track.
    track.addEventListener('ended', () => losses.notify());
    track.addEventListener('mute', () => losses.notify());
  }
}
