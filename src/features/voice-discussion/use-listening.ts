/*
 * Connects the rules of listening with the real playback and gives a component the state of both.
 * `listening` decides which clip comes next and commands the playback; each change of the playback
 * is read by `follow` and reported back as progress or as an end. Times are milliseconds in
 * `listening` and seconds in the playback, so they are converted wherever the two meet.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import type { ToolEntry } from '@/model/activities/packet-text';
import { createConversationVoicePlayback } from '@/screens/media/playback/voice-playback';
import { useNativeMediaResource } from '@/screens/media/resource/media-resource';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import type { VoiceDiscussionThread } from './discussion-index';
import { createListening } from './listening';

type OpenedAt = { chat: OpenChat; thread: VoiceDiscussionThread; atMs: number; question: string | undefined };

/** Plays the voice message and what was said about its moments. */
export function useListening({ chat, thread, atMs, question }: OpenedAt) {
  // `listening` is created once, so it needs a function that gives the present thread and not the
  // first one.
  const now = useSteadyHandler(() => thread);
  const isCalling = useCallBusy();
  const isAllowed = useSteadyHandler(() => !isCalling);
  // Made on the first render and kept, so `atMs` and `question` count only as starting values.
  const [{ listening, playback, targetOf, follow }] = useState(() => {
    const playback = createConversationVoicePlayback(isAllowed);
    const targetOf = ({ message }: ToolEntry) => ({ source: chat, peerKey: chat.peer, message });
    const listening = createListening(
      now,
      {
        play(clip, fromMs) {
          const target = targetOf(clip);
          // Play is started with `toggle`, so whatever was playing is stopped first.
          playback.stop();
          playback.seek(target, fromMs / 1000);
          playback.toggle(target);
        },
        pause: playback.stop,
        isPlaying() {
          // A clip still loading counts as playing, so a second press pauses it instead of
          // starting it again.
          const { playing, pending } = playback.snapshot(targetOf(listening.current().clip));
          return playing || pending;
        },
        positionMs: clip => playback.snapshot(targetOf(clip)).position * 1000,
      },
      atMs,
      question,
    );
    // The clip last seen playing. An end counts only for that clip, and once.
    let heard: ToolEntry | undefined;
    const follow = () => {
      const { clip } = listening.current();
      const { playing, position, ended } = playback.snapshot(targetOf(clip));
      if (playing) {
        heard = clip;
        listening.progress(position * 1000);
      } else if (ended && heard === clip) {
        // It is told again with every change.
        heard = undefined;
        // This may start the next clip and so change the playback again, which is why the ended
        // one is forgotten beforehand.
        listening.ended();
      }
    };
    return { listening, playback, targetOf, follow };
  });
  useEffect(() => playback.watch(follow), [playback, follow]);
  // Returned as the cleanup, so the sound stops when the component goes.
  useEffect(() => playback.stop, [playback]);
  useEffect(() => {
    if (isCalling) playback.stop();
  }, [playback, isCalling]);

  const state = useSyncExternalStore(listening.watch, listening.current);
  const target = targetOf(state.clip);
  const read = () => playback.snapshot(target);
  const { playing, pending, position, error } = useSyncExternalStore(playback.watch, read);
  // Raised by `retry` to have the media requested again.
  const [attempt, setAttempt] = useState(0);
  const media = useNativeMediaResource(chat, state.clip.message, chat.peer, attempt);
  return {
    listening,
    ...state,
    isPlaying: playing || pending,
    isReady: media.resource !== undefined && !isCalling,
    isLoading: pending || (!media.resource && !media.error),
    /** What the voice message stands at. */
    shownMs: playing && state.clip.message.id === thread.root.message.id ? position * 1000 : state.atMs,
    error: error || media.error || '',
    retry() {
      playback.clearError(target);
      setAttempt(attempt + 1);
    },
  };
}
