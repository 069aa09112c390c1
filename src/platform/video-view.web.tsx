import { useEffect, useRef } from 'react';
import { claimVoicePlayback, type PlaybackClaim } from '@/basics/playback-claim';
import { openVideo } from '@/native/open-video';
import type { VideoViewProps } from './video-view';

export function VideoView({ uri, onFailure }: VideoViewProps) {
  const video = useRef<HTMLVideoElement>(null);
  const fail = useRef(onFailure);
  fail.current = onFailure;
  useEffect(() => {
    const element = video.current!;
    let isShown = true;
    let close = () => {};
    openVideo(uri).then(
      opened => {
        if (!isShown) return opened.release();
        close = opened.release;
        element.src = opened.url;
      },
      () => isShown && fail.current(),
    );
    return () => {
      isShown = false;
      // Else its decoder is held for as long as the browser likes, and a phone has few.
      element.removeAttribute('src');
      element.load();
      close();
    };
  }, [uri]);

  const claim = useRef<PlaybackClaim>(undefined);
  useEffect(() => () => claim.current?.release(), []);
  return (
    // biome-ignore lint/a11y/useMediaCaption: people send their videos without captions
    <video
      ref={video}
      autoPlay
      controls
      playsInline
      onPlay={({ currentTarget }) => {
        claim.current = claimVoicePlayback(() => currentTarget.pause());
      }}
      onError={({ currentTarget }) => currentTarget.getAttribute('src') && onFailure()}
      style={{ width: '100%', height: '100%', objectFit: 'contain' }}
    />
  );
}
