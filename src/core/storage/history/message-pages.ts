import { firstPlace } from '@/basics/first-place';
import { type MovedRow, protect } from './key-material';
import { historyPageIds, splitMessages } from './page-format';

/** A stored page of messages. */
export type MessagePage = {
  id: string;
  /** How many messages it holds. */
  count: number;
  /** The keys that were taken out of them. Their paths count from the page's first message. */
  keys: readonly MovedRow[];
};

/** The messages of a history in their order, with the pages that hold them. */
export type PagedMessages<Message> = { messages: readonly Message[]; pages: readonly MessagePage[] };

/** One message before and after a change; no `before` for a new one. */
export type MessageEdit<Message> = { before: Message | undefined; after: Message };

type Compare<Message> = (one: Message, other: Message) => number;

export type ChangedPages = {
  pages: readonly MessagePage[];
  /** The texts of the pages to write, by id. */
  added: ReadonlyMap<string, string>;
  /** The ids of the pages that are listed no more. */
  gone: readonly string[];
};

/**
 * The pages for `messages`, which came of `stored` by these edits. What the edits don't touch stays as it is: a page is
 * split when it grows too large, and never joined with another. `onPage` gives what a page has of a message.
 */
export async function pagesAfter<Message>(
  stored: PagedMessages<Message>,
  messages: readonly Message[],
  edits: readonly MessageEdit<Message>[],
  compare: Compare<Message>,
  onPage: (message: Message) => unknown = message => message,
): Promise<ChangedPages> {
  const added = new Map<string, string>();
  if (stored.pages.length === 0) return { pages: await createPages(messages.map(onPage), added), added, gone: [] };
  const growth = growthOfPages(stored, edits, compare);
  if (growth.size === 0) return { pages: stored.pages, added, gone: [] };
  const pages: MessagePage[] = [];
  const replaced: string[] = [];
  let start = 0;
  for (const [place, page] of stored.pages.entries()) {
    const grown = growth.get(place);
    const end = start + page.count + (grown ?? 0);
    if (grown === undefined) {
      pages.push(page);
    } else {
      replaced.push(page.id);
      // The last page fills up. Where messages come late, more will follow, and each would push out a page of its own.
      const isEven = place < stored.pages.length - 1;
      pages.push(...(await createPages(messages.slice(start, end).map(onPage), added, isEven)));
    }
    start = end;
  }
  // A full page that only got a neighbour is still itself.
  return { pages, added, gone: replaced.filter(id => !added.delete(id)) };
}

/** The keys of all pages as the side record has them. */
export function keysOfPages(pages: readonly MessagePage[]): MovedRow[] {
  let start = 0;
  return pages.flatMap(({ keys, count }) => {
    const moved = keys.map(row => moveRow(row, start));
    start += count;
    return moved;
  });
}

/** Whether both have the same side record. */
export function haveSameKeys(before: readonly MessagePage[], after: readonly MessagePage[]): boolean {
  const [old, now] = [pagesWithKeys(before), pagesWithKeys(after)];
  return (
    old.length === now.length &&
    old.every(({ start, keys }, place) => {
      const other = now[place]!;
      return start === other.start && (keys === other.keys || JSON.stringify(keys) === JSON.stringify(other.keys));
    })
  );
}

/** Deals the rows of a side record out to pages that hold so many messages each. */
export function pagesWith(ids: readonly string[], counts: readonly number[], rows: readonly MovedRow[]): MessagePage[] {
  const sorted = [...rows].sort((one, other) => (one.path[0] as number) - (other.path[0] as number));
  let start = 0;
  let next = 0;
  return ids.map((id, place) => {
    const count = counts[place]!;
    const keys: MovedRow[] = [];
    for (; next < sorted.length && (sorted[next]!.path[0] as number) < start + count; next++) {
      keys.push(moveRow(sorted[next]!, -start));
    }
    start += count;
    return { id, count, keys };
  });
}

async function createPages(
  messages: readonly unknown[],
  texts: Map<string, string>,
  isEven = false,
): Promise<MessagePage[]> {
  const { plain, rows } = protect(messages, 'personal', false);
  const split = splitMessages(plain as unknown[], isEven);
  const ids = await historyPageIds(split.map(({ text }) => text));
  for (const [place, id] of ids.entries()) texts.set(id, split[place]!.text);
  const counts = split.map(({ count }) => count);
  return pagesWith(ids, counts, rows);
}

/** The pages that the edits touch, and by how many messages each of them grows. */
function growthOfPages<Message>(
  { messages, pages }: PagedMessages<Message>,
  edits: readonly MessageEdit<Message>[],
  compare: Compare<Message>,
): ReadonlyMap<number, number> {
  const ends: number[] = [];
  for (const { count } of pages) ends.push((ends.at(-1) ?? 0) + count);
  const placeOf = (message: Message) => firstPlace(messages.length, place => compare(messages[place]!, message) >= 0);
  const growth = new Map<number, number>();
  const grow = (place: number, by: number) => {
    const page = firstPlace(ends.length, at => ends[at]! > place);
    growth.set(page, (growth.get(page) ?? 0) + by);
  };
  for (const { before, after } of edits) {
    if (before === after) continue;
    const stays = before !== undefined && compare(before, after) === 0;
    if (before !== undefined) grow(placeOf(before), stays ? 0 : -1);
    // A new message joins the page of the one before it.
    if (!stays) grow(Math.max(0, placeOf(after) - 1), 1);
  }
  return growth;
}

function pagesWithKeys(pages: readonly MessagePage[]): { start: number; keys: readonly MovedRow[] }[] {
  const found: { start: number; keys: readonly MovedRow[] }[] = [];
  let start = 0;
  for (const { keys, count } of pages) {
    if (keys.length > 0) found.push({ start, keys });
    start += count;
  }
  return found;
}

function moveRow(row: MovedRow, by: number): MovedRow {
  const [place, ...rest] = row.path;
  return { ...row, path: [(place as number) + by, ...rest] };
}
