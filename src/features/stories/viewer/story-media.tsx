import { useState } from 'react';
import type { Attachment } from '@/core/formats/attachment';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { fitOf, type Size } from './fit';
import { StoryVideo } from './story-video';

type StoryMediaProps = {
  uri: string;
  attachment: Attachment;
  isOwn: boolean;
  stage: Size;
  isPaused: boolean;
  isMuted: boolean;
  onShown: (isShown: boolean) => void;
  /** Of a video, from 0 to 1. */
  onProgress: (fraction: number) => void;
  onEnd: () => void;
  onFailure: () => void;
};

/** The photo or video itself. Authors see the whole of their photos, everybody else has the screen full of them. */
export function StoryMedia({ uri, attachment, isOwn, stage, onShown, ...video }: StoryMediaProps) {
  const [ratio, setRatio] = useState<number>();
  if (attachment.kind === 'video') {
    return <StoryVideo uri={uri} fitOf={ratio => fitOf(ratio, stage)} onReady={onShown} {...video} />;
  }
  return (
    <LocalPicture
      uri={uri}
      label={attachment.name}
      resizeMode={isOwn ? 'contain' : fitOf(ratio, stage)}
      onRatio={setRatio}
      onShown={() => onShown(true)}
      onFailure={video.onFailure}
    />
  );
}
