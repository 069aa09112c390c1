import { useEffect, useState } from 'react';
import type { AnyMessage } from '@/model/messages/message-records';
import type { ChatMediaSource } from '@/screens/media/resource/media-source';

const RETRY_MS = 200;

/** How a streamed video stands that isn't whole yet; nothing for all other media. */
export function streamedVideoState(message: AnyMessage) {
  if (!('mediaV2' in message) || message.mediaV2?.state !== 'open') return undefined;
  if (message.mediaV2SendCancelled) return 'cancelled';
  if (message.mediaV2Unavailable) return 'unavailable';
  if (message.from === 'me') return 'leaving';
  return message.mediaDownload === 'failed' ? 'interrupted' : 'arriving';
}

/** Whether a video that still comes in can be played from its beginning. */
export function useIsPlayable(source: ChatMediaSource | undefined, message: AnyMessage): boolean {
  const isArriving = streamedVideoState(message) === 'arriving';
  const { id, from } = message;
  const [playable, setPlayable] = useState<string>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the message changes more often than its video
  useEffect(() => {
    if (!isArriving || !source?.mediaV2Resource) return;
    const control = new AbortController();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const look = () => {
      source.mediaV2Resource!(message, control.signal).then(
        () => !control.signal.aborted && setPlayable(id),
        () => {
          if (!control.signal.aborted) timer = setTimeout(look, RETRY_MS);
        },
      );
    };
    look();
    return () => {
      control.abort();
      clearTimeout(timer);
      setPlayable(undefined);
    };
  }, [source, id, from, isArriving]);
  return isArriving && playable === id;
}
