import { type RefObject, useEffect, useRef } from 'react';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { type GroupMessage, groupMessageKey, type MessageRef, type QuotedRef } from '@/model/messages/message-records';
import { rowKeyOf } from '@/screens/chat/timeline/chat-rows';
import type { TimelineListHandle } from '@/screens/chat/timeline/timeline-list';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import type { GroupRow } from './group-rows';

const MOST_PAGES = 40;

/** Gets older messages from the server. Whoever was away has had many of them already: it goes on until one is new. */
export async function loadOlder(chat: GroupConversation): Promise<void> {
  const oldest = () => chat.messages[0]?.id;
  const before = oldest();
  for (let page = 0; page < MOST_PAGES && chat.archive.hasOlder && oldest() === before; page++)
    await chat.archive.loadOlder();
}

type FindOptions = {
  chat: GroupConversation | undefined;
  list: RefObject<TimelineListHandle | null>;
  rows: readonly GroupRow[];
  /** Opens the tool that alone shows a message; false for all others. */
  showHidden: (message: GroupMessage) => boolean;
  onFailure: (text: string) => void;
};

/** `isFetched`: it wasn't here. Of all others the tools have been asked before. Each search is a record of its own. */
type Search = { readonly ref: MessageRef; readonly isFetched: boolean };

/** Leads to messages, also to those that the server still has. Whoever scrolls meanwhile stays where they are. */
export function useFindMessage({ chat, list, rows, showHidden, onFailure }: FindOptions) {
  /** What waits for its row, fetched or not. */
  const wanted = useRef<Search>(undefined);
  const show = useSteadyHandler((key: string) => !!list.current?.showRow(rowKeyOf(rows, key)));
  const showWanted = useSteadyHandler(({ ref, isFetched }: Search) => {
    const message = isFetched && chat && findGroupMessage(chat.messages, ref);
    return (message && showHidden(message)) || show(groupMessageKey(ref));
  });
  const stop = useSteadyHandler(() => {
    wanted.current = undefined;
  });
  useEffect(() => stop, [stop]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the message may be among the new rows
  useEffect(() => {
    const search = wanted.current;
    if (!search) return;
    const frame = requestAnimationFrame(() => {
      if (wanted.current === search && showWanted(search)) stop();
    });
    return () => cancelAnimationFrame(frame);
  }, [rows, showWanted, stop]);

  return {
    show,
    stop,
    open: useSteadyHandler(async ({ deleted, ...ref }: QuotedRef) => {
      stop();
      if (show(groupMessageKey(ref)) || !chat) return;
      const search = { ref, isFetched: !isHeld(chat, ref) };
      wanted.current = search;
      // The server has nothing of a deleted one, whoever still knows of it.
      const mayCome = () => !deleted && chat.archive.hasOlder && !findGroupMessage(chat.messages, ref);
      try {
        for (let page = 0; page < MOST_PAGES && mayCome(); page++) {
          await chat.archive.loadOlder();
          if (wanted.current !== search) return;
        }
        if (!isHeld(chat, ref)) throw new Error('Исходное сообщение удалено или недоступно.');
      } catch (failure) {
        if (wanted.current !== search) return;
        stop();
        onFailure(t(failureText(failure)));
      }
    }),
  };
}

function isHeld({ messages }: GroupConversation, ref: MessageRef): boolean {
  const message = findGroupMessage(messages, ref);
  return message !== undefined && !message.deleted;
}
