import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { createVideoPlayer, type VideoPlayer } from '@/platform/video-player';
import { NEW_VIDEO, type VideoStatus } from '@/platform/video-status';
import { createVideoControl, type VideoControl, type VideoHost } from './video-control';

export type OpenVideo = { player: VideoPlayer; control: VideoControl };

type Options = VideoHost & {
  autoPlay: boolean;
  /** Between two reports of its position, in seconds. */
  interval: number;
  /** There is nothing to be seen. */
  isSound?: boolean;
};

/** One video for the life of a component: its player, once there is one, and what that says. */
export function useVideo(uri: string, options: Options): [video: OpenVideo | undefined, status: VideoStatus] {
  const latest = useRef(options);
  useLayoutEffect(() => {
    latest.current = options;
  });
  const [video, setVideo] = useState<OpenVideo>();
  useEffect(() => {
    const { interval, autoPlay, isPreview, isSound } = latest.current;
    const player = createVideoPlayer(uri, interval, isSound);
    if (isPreview) player.setMuted(true);
    const control = createVideoControl(player, () => latest.current);
    setVideo({ player, control });
    if (autoPlay) control.play();
    return () => {
      control.end();
      player.release();
    };
  }, [uri]);
  const { isHeld } = options;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the control reads it
  useEffect(() => video?.control.follow(), [video, isHeld]);

  const status = video ? video.player.status : newVideo;
  return [video, useSyncExternalStore(video ? video.player.watch : watchNothing, status)];
}

const newVideo = () => NEW_VIDEO;
const watchNothing = () => () => {};
