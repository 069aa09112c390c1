import { useEffect, useMemo, useState } from 'react';
import { useGrownList } from '@/basics/grown-list';
import { sharedTime } from '@/basics/shared-time';
import { t } from '@/core/i18n/language';
import { LOCATION_HIDE_DELAY_MS, locationWords } from '@/model/messages/live-location';
import { loadLocalChatMessages } from '@/model/messages/local/chat-loaders';
import { chatClearedAt } from '@/model/messages/local/clear-chat';
import type { ChatMessage } from '@/model/messages/message-records';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';

const nothing: readonly ChatMessage[] = [];

export type ChatSource = {
  messages: readonly ChatMessage[];
  /** The messages are there, from the live chat or from what was stored. */
  isReady: boolean;
  /** Why the stored messages can't be read, translated. */
  error: string;
};

/** The live messages of a chat; until those have come, the stored ones. */
export function useChatMessages(peer: string, live: readonly ChatMessage[] | undefined): ChatSource {
  const [saved, setSaved] = useState<readonly ChatMessage[]>();
  const [error, setError] = useState('');
  const isLive = live !== undefined;
  useEffect(() => {
    if (isLive) return;
    const reading = new AbortController();
    const read = () => loadLocalChatMessages(peer, reading.signal);
    // What the server tells of the contact meanwhile ends the reading; the next one goes by it.
    read()
      .catch(read)
      .then(
        messages => {
          if (reading.signal.aborted) return;
          setSaved(messages);
          setError('');
        },
        () => {
          if (!reading.signal.aborted) {
            setError(t('Не удалось прочитать сохранённую переписку. Данные не удалены.'));
          }
        },
      );
    return () => reading.abort();
  }, [peer, isLive]);
  return { messages: live ?? saved ?? nothing, isReady: isLive || saved !== undefined, error: isLive ? '' : error };
}

/** When a live location leaves the chat: some time after its end. A forwarded one is no more than a place. */
function endOf({ location, forwarded }: ChatMessage): number | undefined {
  if (!location || forwarded) return undefined;
  return (location.stoppedAt ?? location.expiresAt) + LOCATION_HIDE_DELAY_MS;
}

/** By their messages, what was written with places that have left. */
const wordsAlone = new WeakMap<ChatMessage, ChatMessage>();

/** What stays of a message whose location leaves the chat. */
function wordsOf(message: ChatMessage): ChatMessage[] {
  if (!locationWords(message.text)) return [];
  const { location: _, ...words } = message;
  const known = wordsAlone.get(message) ?? words;
  wordsAlone.set(message, known);
  return [known];
}

/** What the timeline shows of them. The same list as long as it holds the same. */
export function useVisibleChatMessages(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const [now, setNow] = useState(() => sharedTime());
  const ends = useGrownList(messages, endOf);
  const next = Math.min(...ends.filter(end => end > now));
  // While the device sleeps, its timers stand still.
  const isAppVisible = useAppVisible();
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever comes back sees how it is then
  useEffect(() => {
    if (next === Number.POSITIVE_INFINITY) return;
    const timer = setTimeout(() => setNow(Math.max(next, sharedTime())), Math.max(0, next - sharedTime()));
    return () => clearTimeout(timer);
  }, [next, isAppVisible]);
  const hasEnded = ends.some(end => end <= now);
  return useMemo(
    () =>
      hasEnded
        ? messages.flatMap(message => ((endOf(message) ?? Number.POSITIVE_INFINITY) > now ? message : wordsOf(message)))
        : messages,
    [messages, hasEnded, now],
  );
}

/** Up to when the calls and envelopes of a chat were cleared away with its messages. */
export function useClearedAt(peer: string): [number, (time: number) => void] {
  const [clearedAt, setClearedAt] = useState(0);
  useEffect(() => {
    let isOpen = true;
    chatClearedAt(peer).then(
      time => {
        if (isOpen) setClearedAt(known => Math.max(known, time));
      },
      () => {},
    );
    return () => {
      isOpen = false;
    };
  }, [peer]);
  return [clearedAt, setClearedAt];
}
