import type { MediaTrack, MediaTrackEvent, TrackStream } from '@/platform/media-stream';
import type { MediaSender } from '@/platform/peer-connection';

const CHANGES: readonly MediaTrackEvent[] = ['mute', 'unmute', 'ended'];

/** Calls `changed` whenever a track begins or ceases to bring something, until the function given back is called. */
export function watchTrack(track: MediaTrack, changed: () => void): () => void {
  for (const event of CHANGES) track.addEventListener(event, changed);
  return () => {
    for (const event of CHANGES) track.removeEventListener(event, changed);
  };
}

export function stopTracks(stream: TrackStream | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

/** Sends another track, or none. Fails with `failure` also where the device reports no refusal. */
export async function replaceTrack(sender: MediaSender, track: MediaTrack | null, failure: string): Promise<void> {
  await sender.replaceTrack(track);
  if (sender.track !== track) throw new Error(failure);
}
