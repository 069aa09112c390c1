import { createListeners } from '@/basics/listeners';
import type { VideoViewerPlayback } from '../video/native-video';

/** What the video of a viewer says, for those parts of the viewer that show it: it changes four times a second. */
export type PlaybackStore = {
  read(): VideoViewerPlayback | undefined;
  watch(listener: () => void): () => void;
  report(playback: VideoViewerPlayback): void;
};

export function createPlaybackStore(): PlaybackStore {
  const changes = createListeners();
  let playback: VideoViewerPlayback | undefined;
  return {
    read: () => playback,
    watch: changes.add,
    report(news) {
      playback = news;
      changes.notify();
    },
  };
}
