import type { StorySessionEntry } from '@/core/storage/cache/story-buffer';

const MOST = 3;
const MOST_BYTES = 40 * 2 ** 20;

/** What is to be ready: the status at `index`, and those that follow it. After the last comes the first. */
export function storyPlaybackWindow<Entry extends StorySessionEntry>(
  entries: readonly Entry[],
  index: number,
): Entry[] {
  const ahead = [...entries.slice(index), ...entries.slice(0, index)].slice(0, MOST);
  let bytes = 0;
  const end = ahead.findIndex(({ attachment }, place) => {
    bytes += attachment.bytes;
    return place > 0 && bytes > MOST_BYTES;
  });
  return end < 0 ? ahead : ahead.slice(0, end);
}
