import { expect, test } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { mergeHistories } from './history-merge';
import { sameUpTo } from './list-successors';
import type { ChatMessage } from './message-records';
import { createSeededRandom } from './seeded-random.fixture';
import { messageTombstone } from './tombstones';

test('lists that came of each other are the same up to where they say', () => {
  const { below, pick } = createSeededRandom(7);
  const text = (number: number): ChatMessage => {
    const id = idOf(number + 1);
    return { id, from: 'me', text: `${number}`, status: 'pending', time: below(4) ? number : below(number + 1) };
  };
  const lists = [
    mergeHistories(
      [],
      Array.from({ length: 50 }, (_, number) => text(number)),
    ),
  ];
  for (let step = 0; step < 300; step++) {
    const last = lists.at(-1)!;
    const changed = pick([
      () => text(step + 50),
      () => ({ ...pick(last), status: pick(['queued', 'delivered'] as const) }),
      () => messageTombstone(pick(last)),
      () => ({ ...pick(last), time: below(step + 50) }),
    ])();
    lists.push(mergeHistories([last], [changed]));
    for (const earlier of lists.slice(-12)) {
      const place = sameUpTo(earlier, lists.at(-1)!);
      expect(earlier.slice(0, place)).toEqual(lists.at(-1)!.slice(0, place));
      if (earlier === last && place < last.length) expect(earlier[place]).not.toBe(lists.at(-1)![place]);
    }
  }
});
