import type { TrackStream } from '@/platform/media-stream';

/** Runs `release` once, as soon as the last track of `stream` has ended or been stopped. Gives back the stream. */
export function nativeCaptureLease(stream: TrackStream, release: () => void): TrackStream {
  const live = new Set(stream.getTracks());
  const unwatch: (() => void)[] = [];

  function finish() {
    for (const remove of unwatch) remove();
    try {
      stream.release?.();
    } catch {
      // The system has taken the device back by itself.
    }
    release();
  }

  for (const track of live) {
    const stop = track.stop.bind(track);
    const end = () => {
      if (live.delete(track) && live.size === 0) finish();
    };
    track.stop = () => {
      if (!live.has(track)) return;
      stop();
      end();
    };
    track.addEventListener('ended', end);
    unwatch.push(() => track.removeEventListener('ended', end));
  }
  if (live.size === 0) finish();
  return stream;
}
