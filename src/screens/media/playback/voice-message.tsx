/*
 * Brings together the two halves of a voice message: its recording, loaded as a media resource,
 * and its playing, shared with the chat. The resource decides whether the buttons work, the
 * snapshot tells what the body draws, and the body's callbacks go back to the playback with the
 * same target.
 */
import { type ReactNode, useMemo, useReducer } from 'react';
import type { AnyMessage } from '@/model/messages/message-records';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { useNativeMediaResource } from '../resource/media-resource';
import { type ChatMediaSource, useMediaSource } from '../resource/media-source';
import { MediaReceiveProgress } from './receive-progress';
import { AndroidVoiceMessageBody } from './voice-body';
import { useConversationVoicePlayback } from './voice-provider';

type VoiceMessagePlayerProps = {
  message: AnyMessage;
  /** The contact of a personal chat. */
  peerKey: string | undefined;
  /** Where a group's media are loaded from. */
  mediaSource: ChatMediaSource | undefined;
  /** The time and what became of the message. */
  footer?: ReactNode;
};

/** The voice message of a chat. */
export function VoiceMessagePlayer({ message, peerKey, mediaSource, footer }: VoiceMessagePlayerProps) {
  const source = useMediaSource(mediaSource, peerKey);
  const isCalling = useCallBusy();
  // Playback finds its state by the contact and the voice, not by this object, so a new target
  // after a change of `message` doesn't by itself lose the place.
  const target = useMemo(() => ({ source, peerKey, message }), [source, peerKey, message]);
  const { playback, snapshot, isRecording } = useConversationVoicePlayback(target);
  const [attempt, tryAgain] = useReducer((count: number) => count + 1, 0);
  const { resource, error = '' } = useNativeMediaResource(source, message, peerKey, attempt);
  // Either error ends the progress, as the body shows the error instead.
  const isLoading = message.from === 'peer' && !resource && !error && !snapshot.error;
  return (
    <AndroidVoiceMessageBody
      playback={snapshot}
      disabled={!resource || isCalling || isRecording}
      error={snapshot.error || error}
      loading={isLoading && <MediaReceiveProgress source={source} message={message} />}
      footer={footer}
      onPlay={() => playback.toggle(target)}
      onSeek={seconds => playback.seek(target, seconds)}
      onSpeed={() => playback.nextRate(target)}
      onRetry={() => {
        // An error of the playback goes before one of the loading and also hides the progress, so
        // it has to be gone when the new attempt begins.
        playback.clearError(target);
        tryAgain();
      }}
    />
  );
}
