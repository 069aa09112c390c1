/*
 * Plays one video and translates the state of its player into callbacks. Effects pass on
 * readiness, failure, the fraction seen and the end, each when the value behind it changes. The
 * end is told last, after a full bar, since the page may be replaced in answer to it.
 */
import { useEffect } from 'react';
import { VideoView } from '@/platform/video-view';
import { useMissingFacts } from '@/screens/media/video/native-video';
import { useVideo } from '@/screens/media/video/use-video';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

type StoryVideoProps = {
  uri: string;
  isPaused: boolean;
  isMuted: boolean;
  /** By its width by height, once that is known. */
  fitOf: (ratio: number | undefined) => 'cover' | 'contain';
  onReady: (isReady: boolean) => void;
  /** From 0 to 1. */
  onProgress: (fraction: number) => void;
  onEnd: () => void;
  onFailure: () => void;
};

/** Plays the video of a status once, without any controls. */
export function StoryVideo({ uri, isPaused, isMuted, fitOf, ...tell }: StoryVideoProps) {
  const [video, status] = useVideo(uri, { isPreview: false, isHeld: isPaused, autoPlay: false, interval: 0.1 });
  const { isReady, hasFailed, hasEnded, position } = status;
  const facts = useMissingFacts(uri, status, true);
  // The player's own duration comes first, then the one from the facts. 0 means unknown, and no
  // fraction is told then.
  const duration = status.duration || facts?.duration || 0;
  // Runs again when the video arrives, so a choice made before that isn't lost.
  useEffect(() => video?.player.setMuted(isMuted), [video, isMuted]);
  useEffect(() => {
    if (!isPaused) video?.control.play();
  }, [video, isPaused]);

  const onReady = useSteadyHandler(tell.onReady);
  const onProgress = useSteadyHandler(tell.onProgress);
  const onEnd = useSteadyHandler(tell.onEnd);
  const onFailure = useSteadyHandler(tell.onFailure);
  useEffect(() => onReady(isReady), [onReady, isReady]);
  useEffect(() => {
    if (hasFailed) onFailure();
  }, [onFailure, hasFailed]);
  useEffect(() => {
    // Position 4 of 10 gives 0.4, and a position slightly past the duration is cut to 1. Nothing
    // is told after the end, so the full bar isn't moved back.
    if (duration > 0 && !hasEnded) onProgress(Math.min(1, position / duration));
  }, [onProgress, position, duration, hasEnded]);
  useEffect(() => {
    if (!hasEnded) return;
    onProgress(1);
    onEnd();
  }, [onProgress, onEnd, hasEnded]);
  return (
    video && <VideoView player={video.player} fit={fitOf(status.ratio ?? (facts && facts.width / facts.height))} />
  );
}
