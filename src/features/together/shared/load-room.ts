import { retainedGroupRuntime } from '@/chat/groups/runtime/group-runtime';
import type { TogetherSharedCardRecord } from '@/model/activities/shared-cards/card-text';
import { sharedRoom } from './shared-room';

/** One try goes so many pages back. */
const MOST_PAGES = 20;

/** Fetches the room of a shared card, and its history up to the message that began it. Ends early once nobody waits for it. */
export async function loadSharedRoom(card: TogetherSharedCardRecord, isWanted: () => boolean): Promise<void> {
  const hub = retainedGroupRuntime();
  await hub?.refresh(true);
  for (let page = 0; page <= MOST_PAGES; page++) {
    const { chat, isLoading } = sharedRoom(card, hub);
    if (!isWanted() || !chat || (page > 0 && !isLoading)) return;
    await (page ? chat.archive.loadOlder() : chat.archive.syncHistory(true));
  }
}
