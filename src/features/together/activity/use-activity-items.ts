import { useCallback } from 'react';
import { useGrownList } from '@/basics/grown-list';
import { usePart, type WatchedRecord } from '@/basics/use-part';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import type { OpenChat } from '@/chat/open-chat';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import { readTogetherSharedCard } from '@/model/activities/shared-cards/card-text';
import { type SeenActivity, useNewEntries } from '../seen/use-seen';
import { sharedActivities } from '../shared/shared-activities';
import type { ToolActivityItem } from './activity-strip';

/** One thing that people do together in a chat: the message that it began with, what it is called, and all that belongs to it. */
export type ChatActivity = { entry: ToolEntry; topic: () => string; entries: readonly ToolEntry[] };

/**
 * In what of one kind others have done something new: in the chat itself, and in the rooms that its cards lead to. What is on
 * screen, by `shown`, is left out.
 */
export function useActivityItems(
  activity: SeenActivity,
  chat: OpenChat,
  entries: readonly ToolEntry[],
  own: readonly ChatActivity[],
  shown: WatchedRecord<ReadonlySet<string>>,
): ToolActivityItem[] {
  const cards = useGrownList(
    entries,
    useCallback(entry => (readTogetherSharedCard(entry)?.tool === activity ? entry : undefined), [activity]),
  );
  const { hub } = useGroups();
  const threads = [
    ...own.map(each => ({ ...each, thread: { activity, chat, entries: each.entries } })),
    ...sharedActivities(cards, hub),
  ];
  const counts = useNewEntries(threads.map(({ thread }) => thread));
  // A chat may have hundreds of threads, and hardly any with news: only those are looked at any further.
  const news = threads
    .map(({ entry, topic }, place) => ({ entry, topic, unread: counts[place]! }))
    .filter(({ unread }) => unread > 0);
  // Another record for each row that passes would draw this again and again.
  const isShown = usePart(shown, keys =>
    Object.fromEntries(news.map(({ entry }) => [entryKey(entry), keys.has(entryKey(entry))])),
  );
  return news.filter(({ entry }) => !isShown[entryKey(entry)]);
}
