import type { ReactNode } from 'react';
import { peekMediaResource } from '@/core/storage/cache/media-resources';
import type { AnyMessage } from '@/model/messages/message-records';
import { type ChatMediaSource, useMediaSource } from '@/screens/media/resource/media-source';
import { WhenStill } from '@/ui/kit/light/when-still';
import { LoadedFile } from './loaded-file';
import { LoadedMedia } from './loaded-media';
import { MediaFrame } from './media-frame';
import type { LearnRatio } from './media-shape';
import { PendingFile, PendingMedia } from './pending-attachment';
import { ReelSendProgress } from './send-progress';
import { streamedVideoState, useIsPlayable } from './streamed-video';

type AttachmentMessageProps = {
  message: AnyMessage;
  /** The contact of a personal chat. */
  peerKey: string | undefined;
  /** Where a group's media are loaded from. */
  mediaSource: ChatMediaSource | undefined;
  /** Of the frame, width by height. */
  ratio: number;
  /** One of an album's photos, which are squares whatever they show. */
  isTile?: boolean;
  /** Reactions lie along its lower edge. */
  hasReactions?: boolean;
  onRatio?: LearnRatio;
  /** The time and what became of the message, on the picture. */
  overlay?: ReactNode;
};

/** The photo, video or file of a message, whether it is here, on its way, or can't be had. */
export function AttachmentMessage({
  message,
  peerKey,
  mediaSource,
  ratio,
  isTile = false,
  hasReactions = false,
  onRatio = ignore,
  overlay,
}: AttachmentMessageProps) {
  const source = useMediaSource(mediaSource, peerKey);
  const { from, status, attachment, mediaDownload } = message;
  const isPlayable = useIsPlayable(source, message);
  const isPending = streamedVideoState(message) === 'leaving' || (mediaDownload !== undefined && !isPlayable);
  if (attachment!.kind === 'file') {
    return mediaDownload ? (
      <PendingFile message={message} source={source} />
    ) : (
      <LoadedFile message={message} source={source} peerKey={peerKey} />
    );
  }
  const isLeaving = from === 'me' && (status === 'pending' || status === 'queued');
  return (
    <MediaFrame
      attachment={attachment!}
      ratio={ratio}
      isPending={isPending}
      overlay={overlay}
      hasReactions={hasReactions}
    >
      {isPending ? (
        <PendingMedia message={message} source={source} isTile={isTile} />
      ) : (
        <WhenStill isReady={!!peekMediaResource(source, message)}>
          <LoadedMedia message={message} source={source} peerKey={peerKey} isTile={isTile} onRatio={onRatio} />
        </WhenStill>
      )}
      {isLeaving && <ReelSendProgress source={source} message={message} isTile={isTile} />}
    </MediaFrame>
  );
}

const ignore = () => {};
