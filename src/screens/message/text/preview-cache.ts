/*
 * Keeps answers about link previews in memory and limits how many questions run at once. `get`
 * looks for a fresh entry, then for the same question under way, and only then puts a new one in
 * the queue. `start` lets the queue move, both when a question arrives and when one ends. Answers
 * without a preview are kept too, but for a minute instead of an hour.
 */
import { type LinkPreview, parseLinkPreview } from './link-preview';

const MOST_RUNNING = 2;
const MOST_WAITING = 16;
const MOST_ENTRIES = 128;
const MOST_BYTES = 8 * 1024 ** 2;
const FOUND_MS = 3_600_000;
const NOTHING_MS = 60_000;

type Entry = { value: LinkPreview | null; bytes: number; expires: number };

/** Previews in memory, apart for each profile. Nobody asks the server twice at a time for the same address. */
export function createPreviewCache() {
  // A Map keeps the order of insertion, so the first key is the one stored longest ago. Reading an
  // entry doesn't move it.
  const entries = new Map<string, Entry>();
  const pending = new Map<string, Promise<LinkPreview | null>>();
  const waiting: (() => void)[] = [];
  let running = 0;
  let total = 0;

  const drop = (key: string) => {
    total -= entries.get(key)?.bytes ?? 0;
    entries.delete(key);
  };
  // Dropping the key first keeps `total` from counting it twice, and puts the new entry at the end
  // of the order.
  const store = (key: string, value: LinkPreview | null) => {
    drop(key);
    const length =
      key.length + (value ? value.title.length + value.description.length + (value.image?.length ?? 0) : 0);
    // Two bytes for each UTF-16 unit. An image of 700,000 characters counts as 1.4 MB: five such
    // entries fit, a sixth pushes out the oldest.
    const bytes = 2 * length;
    entries.set(key, { value, bytes, expires: Date.now() + (value ? FOUND_MS : NOTHING_MS) });
    total += bytes;
    for (const oldest of entries.keys()) {
      if (entries.size <= MOST_ENTRIES && total <= MOST_BYTES) break;
      drop(oldest);
    }
  };
  const start = () => {
    while (running < MOST_RUNNING && waiting.length) {
      running += 1;
      waiting.shift()!();
    }
  };

  return {
    /** Never fails: a page without a preview, a refusal and too many questions at once all give null. */
    get(owner: string, url: string, fetch: () => unknown): Promise<LinkPreview | null> {
      const key = `${owner}\n${url}`;
      const entry = entries.get(key);
      if (entry && entry.expires > Date.now()) return Promise.resolve(entry.value);
      if (pending.has(key)) return pending.get(key)!;
      // With two running and 16 waiting, the next new address gets null at once. That isn't
      // stored, so it can be asked again later.
      if (waiting.length >= MOST_WAITING) return Promise.resolve(null);
      // The resolver is in the queue as soon as the promise is made, but `fetch` isn't called
      // before `start` resolves it.
      const work = new Promise<void>(resolve => waiting.push(resolve))
        .then(fetch)
        .then(
          answer => parseLinkPreview(answer, url),
          () => null,
        )
        .then(value => {
          // The place must be free before `start` is called, or the next in the queue would go on
          // waiting.
          store(key, value);
          running -= 1;
          pending.delete(key);
          start();
          return value;
        });
      // Must come before `start`, so that a second caller finds this promise.
      pending.set(key, work);
      start();
      return work;
    },
  };
}
