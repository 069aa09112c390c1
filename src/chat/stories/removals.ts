import { sharedTime } from '@/basics/shared-time';
import { STATUS_STORY_DURATION_MS } from '@/core/formats/special-content';
import type { Messenger } from '../personal/messenger/messenger';
import { eachOnce, tryAll } from '../try-all';
import { feedOf } from './feed';
import { type StoryRemoval, saveStoryRemoval } from './stored-marks';

/** Deletes an own status: here at once and for good, for all others with the next connection. */
export async function deleteServerStory(hub: Messenger, id: string): Promise<void> {
  const feed = feedOf(hub);
  const { owner, identity, index } = feed;
  const known = feed.expiryOf(owner, id);
  const expires = Number.isFinite(known) ? known : sharedTime() + STATUS_STORY_DURATION_MS;
  const removal = { id, expires };
  feed.removals.set(id, removal);
  feed.uploads.delete(id);
  feed.epoch++;
  feed.apply(new Map([...index, [owner, (index.get(owner) ?? []).filter(listed => listed !== id)]]));
  await saveStoryRemoval(identity, removal);
  flushStoryRemovals(hub).catch(() => {});
}

/** Tells the server of own statuses that were deleted, until it has confirmed each. */
export async function flushStoryRemovals(hub: Messenger): Promise<void> {
  const feed = feedOf(hub);
  await feed.runs('removals', async () => {
    const client = await feed.open();
    // What is deleted meanwhile leaves with them.
    const waiting = () => [...feed.removals.values()].filter(({ acked }) => !acked);
    const nameOf = ({ id }: StoryRemoval) => id;
    await tryAll(eachOnce(waiting, nameOf), async removal => {
      await client.storyRequest('/api/stories/delete', { id: removal.id }, feed.signal);
      const acked = { ...removal, acked: true };
      feed.removals.set(removal.id, acked);
      feed.epoch++;
      await saveStoryRemoval(feed.identity, acked);
    });
  });
}
