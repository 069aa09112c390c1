import { isHex, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { isReaction, type ReactionValue } from '@/model/messages/reactions';
import { isRefusal } from '@/net/api/client/request-errors';
import type { Messenger } from '../personal/messenger/messenger';
import { eachOnce, tryAll } from '../try-all';
import { feedOf, type ServerStoryEntry, storiesChanged } from './feed';
import { saveStoryView, storyViewKey } from './stored-marks';

/** Who has looked at a status, and what they think of it. Only its author gets to know. */
export type StoryEngagementReport = {
  viewCount: number;
  viewers: { publicKey: string; viewedAt: number; reaction: ReactionValue }[];
  myReaction: ReactionValue;
};

const MOST_VIEWERS = 1001;

/** The profile has looked at a status. Its author hears of it beside that. */
export async function markServerStoryViewed(hub: Messenger, { peer, id, story }: ServerStoryEntry): Promise<void> {
  const feed = feedOf(hub);
  const { expiresAt: expires } = story;
  if (feed.closed || expires <= sharedTime() || hub.blocked.has(peer)) return;
  const key = storyViewKey(peer, id);
  const view = { peer, id, expires };
  if (peer !== feed.owner && !feed.reported.has(key)) {
    feed.reported.add(key);
    feed.unreported.set(key, view);
    flushStoryViews(hub).catch(() => {});
  }
  if (feed.views.has(key)) return;
  feed.views.set(key, view);
  storiesChanged();
  try {
    await saveStoryView(feed.identity, view);
  } catch (failure) {
    feed.views.delete(key);
    storiesChanged();
    throw failure;
  }
}

/** Tells authors of the views that they haven't heard of, until the server has answered to each. */
export async function flushStoryViews(hub: Messenger): Promise<void> {
  const feed = feedOf(hub);
  await feed.runs('views', async () => {
    const client = await feed.open();
    const waiting = () => [...feed.unreported];
    await tryAll(
      eachOnce(waiting, ([key]) => key),
      async ([key, { peer, id }]) => {
        try {
          await client.storyRequest('/api/stories/view', { owner: peer, id }, feed.signal);
        } catch (failure) {
          // A status that is gone has nobody left to tell.
          if (!isRefusal(failure)) throw failure;
        }
        feed.unreported.delete(key);
      },
    );
  });
}

export async function storyEngagement(hub: Messenger, { peer, id }: ServerStoryEntry): Promise<StoryEngagementReport> {
  const feed = feedOf(hub);
  const client = await feed.open();
  const query = new URLSearchParams({ owner: peer, id });
  const reply = await client.storyRequest(`/api/stories/engagement?${query}`, undefined, feed.signal);
  if (!isReport(reply)) throw new Error('Неверные сведения об истории.');
  return reply;
}

/** The empty text takes the reaction back. */
export async function reactToStory(
  hub: Messenger,
  { peer, id }: ServerStoryEntry,
  emoji: ReactionValue,
): Promise<void> {
  const feed = feedOf(hub);
  const client = await feed.open();
  await client.storyRequest('/api/stories/reaction', { owner: peer, id, emoji }, feed.signal);
}

function isReport(value: unknown): value is StoryEngagementReport {
  return (
    isRecord(value) &&
    isIntegerWithin(value.viewCount, 0) &&
    Array.isArray(value.viewers) &&
    value.viewers.length <= MOST_VIEWERS &&
    value.viewers.every(
      viewer =>
        isRecord(viewer) &&
        isHex(viewer.publicKey, 64) &&
        Number.isFinite(viewer.viewedAt) &&
        isReaction(viewer.reaction),
    ) &&
    isReaction(value.myReaction)
  );
}
