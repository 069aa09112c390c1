import { createContext, type ReactNode, useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { type ResourceMessage, voiceMediaIdentity } from '@/core/storage/cache/media-resource-keys';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import type { VoicePlaybackSnapshot, VoicePlaybackTarget } from './voice-actor';
import { type ConversationVoicePlayback, createConversationVoicePlayback } from './voice-playback';

const Playback = createContext<ConversationVoicePlayback | undefined>(undefined);
const Recording = createContext(false);

type ProviderProps = {
  children: ReactNode;
  messages: readonly ResourceMessage[];
  /** False while nothing may be heard: the chat is covered, a call runs, a message is being recorded. */
  enabled: boolean;
  /** A message is being recorded: the others show that they can't be heard. */
  isRecording?: boolean;
};

/** What a chat plays goes on while its messages scroll out of sight, and ends with the chat. */
export function ConversationVoicePlaybackProvider({ children, messages, enabled, isRecording = false }: ProviderProps) {
  const playback = usePlayback(({ message }) => {
    const isSame = (other: ResourceMessage) =>
      other.id === message.id && !other.deleted && voiceMediaIdentity(other) === voiceMediaIdentity(message);
    return enabled && messages.some(isSame);
  });
  return (
    <Playback.Provider value={playback}>
      <Recording.Provider value={isRecording}>{children}</Recording.Provider>
    </Playback.Provider>
  );
}

/** How a voice message is heard: together with those of its chat, or by itself outside of one. */
export function useConversationVoicePlayback(target: VoicePlaybackTarget): {
  playback: ConversationVoicePlayback;
  snapshot: VoicePlaybackSnapshot;
  isRecording: boolean;
} {
  const own = usePlayback(({ message }) => !message.deleted);
  const playback = useContext(Playback) ?? own;
  const read = () => playback.snapshot(target);
  return { playback, snapshot: useSyncExternalStore(playback.watch, read), isRecording: useContext(Recording) };
}

function usePlayback(isAllowed: (target: VoicePlaybackTarget) => boolean): ConversationVoicePlayback {
  const allows = useSteadyHandler(isAllowed);
  const [playback] = useState(() => createConversationVoicePlayback(allows));
  useEffect(() => playback.reconcile());
  useEffect(() => playback.stop, [playback]);
  return playback;
}
