import { useEffect, useSyncExternalStore } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { seenEntries } from '../seen/seen-entries';

/** All events of one chat, by the keys of their first messages. */
type ChatEvents = { chat: OpenChat; keys: readonly string[] };

const scopeOf = ({ contextKey }: OpenChat) => `surprise-hidden:${contextKey}`;

/** Tells which events the user doesn't want in their own list any more. */
export function useHiddenEvents(chats: readonly ChatEvents[]): (chat: OpenChat, key: string) => boolean {
  const all = chats.map(({ chat, keys }) => `${chat.contextKey} ${keys.join()}`).join('\n');
  // biome-ignore lint/correctness/useExhaustiveDependencies: lists with the same events are the same
  useEffect(() => {
    for (const { chat, keys } of chats) void seenEntries.load(chat.publicKey, scopeOf(chat), keys);
  }, [all]);
  const isHidden = (chat: OpenChat, key: string) => seenEntries.isMarked(chat.publicKey, scopeOf(chat), key);
  useSyncExternalStore(seenEntries.watch, () =>
    chats.map(({ chat, keys }) => keys.filter(key => isHidden(chat, key)).length).join(),
  );
  return isHidden;
}

/** The event stays in the chat, and with everybody else. */
export const hideEvent = (chat: OpenChat, key: string): Promise<void> =>
  seenEntries.mark(chat.publicKey, scopeOf(chat), [key]);
