import { createListeners } from '@/basics/listeners';
import type { VideoPlayer } from './video-player';
import { NEW_VIDEO, type VideoStatus } from './video-status';

/** A test's player: `tell` says what the device would. */
export type TestVideo = VideoPlayer & { tell(news: Partial<VideoStatus>): void };

/** What was created, the newest last. */
export const videos: TestVideo[] = [];

export function createVideoPlayer(): TestVideo {
  const changes = createListeners();
  let status = NEW_VIDEO;
  const player: TestVideo = {
    status: () => status,
    watch: changes.add,
    tell(news) {
      status = { ...status, ...news };
      changes.notify();
    },
    play: () => player.tell({ isPlaying: true, hasEnded: false }),
    pause: () => player.tell({ isPlaying: false }),
    seek: position => player.tell({ position, hasEnded: false }),
    setMuted() {},
    setRate() {},
    mixWithOthers() {},
    release() {},
  };
  videos.push(player);
  return player;
}
