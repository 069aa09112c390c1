import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { surpriseEntries } from '@/model/activities/experiment/surprise';
import { refKey, type ToolEntry } from '@/model/activities/packet-text';
import { photoPointThreadEntries } from '@/model/activities/photo-point/presentation';
import type { SharedCardDiscussion } from '@/model/activities/shared-cards/card-room';
import { readTogetherSharedCard } from '@/model/activities/shared-cards/card-text';
import { photoPointSubject } from '../photo-point/thread-card';
import type { SeenThread } from '../seen/use-seen';
import { sharedRoom } from './shared-room';

/** What the cards among these messages lead to. Of several cards for one thing the first counts. */
export function sharedActivities(
  entries: readonly ToolEntry[],
  hub: GroupHub | undefined,
): { entry: ToolEntry; topic: () => string; thread: SeenThread }[] {
  const found = new Set<string>();
  return entries.flatMap(entry => {
    const card = readTogetherSharedCard(entry);
    const { chat, discussion } = card ? sharedRoom(card, hub) : {};
    if (!card || !chat || !discussion) return [];
    const key = `${card.roomId}:${refKey(card.root)}`;
    if (found.has(key)) return [];
    found.add(key);
    return [{ entry, topic: () => discussionTopic(discussion), thread: discussionThread(chat, discussion) }];
  });
}

/** What of it the user hasn't read yet, also on another device. */
export function discussionThread(
  chat: GroupConversation,
  { photoThread, surpriseThread }: SharedCardDiscussion,
): SeenThread {
  const entries = photoThread ? photoPointThreadEntries(photoThread) : surpriseEntries(surpriseThread);
  const unread = entries.filter(({ message }) => message.readAt === undefined && !message.deleted);
  return { activity: photoThread ? 'point' : 'surprise', chat, entries: unread };
}

function discussionTopic({ photoThread, surpriseThread }: SharedCardDiscussion): string {
  return photoThread ? photoPointSubject(photoThread) : surpriseThread.root.packet.title;
}
