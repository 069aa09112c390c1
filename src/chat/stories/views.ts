import { isHex, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { isReaction, type ReactionValue } from '@/model/messages/reactions';
import type { Messenger } from '../personal/messenger/messenger';
import { feedOf, type ServerStoryEntry, type StoryFeed, storiesChanged } from './feed';
import { saveStoryView, storyViewKey } from './stored-marks';

/** Who has looked at a status, and what they think of it. Only its author gets to know. */
export type StoryEngagementReport = {
  viewCount: number;
  viewers: { publicKey: string; viewedAt: number; reaction: ReactionValue }[];
  myReaction: ReactionValue;
};

const MOST_VIEWERS = 1001;
const RETRY_MS = 10_000;

/** The profile has looked at a status. Its author hears of it beside that. */
export async function markServerStoryViewed(hub: Messenger, { peer, id, story }: ServerStoryEntry): Promise<void> {
  const feed = feedOf(hub);
  const { expiresAt: expires } = story;
  if (feed.closed || expires <= sharedTime() || hub.blocked.has(peer)) return;
  const key = storyViewKey(peer, id);
  if (peer !== feed.owner) void report(feed, key, { owner: peer, id });
  if (feed.views.has(key)) return;
  const view = { peer, id, expires };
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

/** Once for each status, and after a failure again when it is shown some time later. */
async function report(feed: StoryFeed, key: string, view: { owner: string; id: string }): Promise<void> {
  if ((feed.reportAgainAt.get(key) ?? 0) > Date.now()) return;
  feed.reportAgainAt.set(key, Number.POSITIVE_INFINITY);
  try {
    const client = await feed.open();
    await client.storyRequest('/api/stories/view', view, feed.signal);
  } catch {
    feed.reportAgainAt.set(key, Date.now() + RETRY_MS);
  }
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
