import { parseJsonRecord } from '@/basics/json';
import { giveWay } from '@/basics/pause';
import { isHex, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import type { KeyValueChange } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { readLocalHistoryAsync, writeLocalHistory } from './history-envelope';
import { type MovedRow, protect, restore, UNREADABLE_HISTORY } from './key-material';
import { decryptLocalAsync } from './large-history-crypto';
import { splitMessages } from './page-format';

/** What a group keeps. Its lists, and what they hold, are replaced and never changed in place. */
export type GroupHistoryValue = { readonly messages: readonly object[] };

type Page = { readonly id: string; readonly entries: readonly unknown[]; readonly size: number };
type Pages = ReadonlyMap<string, readonly Page[]>;

/** What is known to lie on the disk. */
export type StoredGroupHistory<Value> = {
  readonly value: Value;
  /** The text under the history's key: the whole value, but for long lists, which lie beside it in pages. */
  readonly text: string | null;
  readonly pages: Pages;
  /** Pages that a killed app has left behind. */
  readonly unlisted: readonly string[];
};

export type GroupHistoryDisk = {
  getMany(keys: readonly string[]): Promise<readonly (string | null)[]>;
  keys(prefix: string): Promise<string[]>;
  /** All or nothing, and only while the text of the condition is stored: else false. */
  write(changes: readonly KeyValueChange[], condition: KeyValueChange): Promise<boolean>;
};

const FULL_PAGE = 64;
const FULL_SIZE = 40_000;
/** So many new entries lie in the text that lists the pages: the last page isn't written anew for each of them. */
const MOST_BESIDE = 4;
/** So much is read or put into words at once: the screen must not stand still for a long history. */
const PAGES_AT_ONCE = 10;
const ENTRIES_AT_ONCE = 256;
const MOST_ROUNDS = 4;

const pageKey = (key: string, id: string) => `${key}:page:${id}`;

/** Whether a key is that of a page, which says nothing without its history. */
export const isGroupHistoryPage = (key: string) => /^roda\.group-history\.v1:[0-9a-f:]+:page:/.test(key);

/** Reads a history. `parse` makes the record of what was stored; nothing is stored for `undefined`. */
export async function readGroupHistory<Value extends GroupHistoryValue>(
  key: string,
  disk: GroupHistoryDisk,
  identity: Identity,
  parse: (value: unknown) => Value | Promise<Value>,
): Promise<StoredGroupHistory<Value>> {
  for (let round = 0; round < MOST_ROUNDS; round++) {
    const [[text = null], besides] = await Promise.all([disk.getMany([key]), disk.keys(pageKey(key, ''))]);
    const head = text === null ? undefined : await readLocalHistoryAsync(key, text, identity, decryptLocalAsync);
    const { pages: listed, ...lists } = (head ?? {}) as UnknownRecord;
    const ids = parseListed(listed);
    const texts = new Map<string, string | null>();
    const wanted = [...ids.values()].flat();
    const found = await disk.getMany(wanted.map(id => pageKey(key, id)));
    for (const [place, id] of wanted.entries()) texts.set(id, found[place] ?? null);
    if (found.includes(null)) {
      // Pages go with the text that lists them, when somebody else stores something.
      if ((await disk.getMany([key]))[0] !== text) continue;
      throw new Error(UNREADABLE_HISTORY);
    }
    const raw = new Map<string, Page[]>();
    let opened = 0;
    for (const [name, own] of ids) {
      const pages: Page[] = [];
      for (const id of own) {
        if (++opened % PAGES_AT_ONCE === 0) await giveWay();
        const text = texts.get(id)!;
        pages.push({ id, entries: openPage(name, text, identity), size: text.length });
      }
      raw.set(name, pages);
    }
    const whole = Object.fromEntries(
      [...raw].map(([name, own]) => [name, [...own.flatMap(({ entries }) => entries), ...newestOf(lists[name])]]),
    );
    const value = await parse(head === undefined ? undefined : { ...lists, ...whole });
    const unlisted = besides.filter(beside => !texts.has(beside.slice(pageKey(key, '').length)));
    return { value, text, pages: adopt(raw, value), unlisted };
  }
  throw new Error(UNREADABLE_HISTORY);
}

/**
 * Stores `value` in the place of `before`: nothing when something else is stored by now. Pages that hold the same objects as
 * before stay as they are. `sameUpTo` gives a place before which two lists are
 * known to be the same.
 */
export async function writeGroupHistory<Value extends GroupHistoryValue>(
  key: string,
  disk: GroupHistoryDisk,
  identity: Identity,
  before: StoredGroupHistory<Value>,
  value: Value,
  sameUpTo: (one: readonly unknown[], other: readonly unknown[]) => number = () => 0,
): Promise<StoredGroupHistory<Value> | undefined> {
  const pages = new Map<string, readonly Page[]>();
  const added: KeyValueChange[] = [];
  const head: Record<string, unknown> = { ...value };
  for (const [name, list] of Object.entries(value)) {
    // Few messages of a large group are a long text: each names all whom it is for. What is yet to be sent is secret as a whole.
    if (!Array.isArray(list) || list.length <= MOST_BESIDE || name === 'controls') continue;
    const known = before.pages.get(name) ?? [];
    const newest = newestAfter(known, list);
    const end = list.length - newest.length;
    const own: Page[] = [];
    const earlier = (before.value as unknown as UnknownRecord)[name];
    const same = Array.isArray(earlier) ? Math.min(end, sameUpTo(earlier, list)) : 0;
    for (const run of runsOf(list, end, known, same)) {
      if ('id' in run) {
        own.push(run);
        continue;
      }
      for (let at = 0; at < run.fresh.length; at += ENTRIES_AT_ONCE) {
        if (at) await giveWay();
        const part = run.fresh.slice(at, at + ENTRIES_AT_ONCE);
        for (const { text, entries } of writePages(name, part, part.at(-1) !== list[end - 1], identity)) {
          const id = hex(randomBytes(16));
          own.push({ id, entries, size: text.length });
          added.push([pageKey(key, id), text]);
        }
      }
    }
    pages.set(name, own);
    head[name] = newest;
  }
  if (pages.size) head.pages = Object.fromEntries([...pages].map(([name, own]) => [name, own.map(({ id }) => id)]));
  const text = writeLocalHistory(key, head, identity, randomBytes);
  const kept = new Set([...pages.values()].flat());
  const gone = [...before.pages.values()].flat().filter(page => !kept.has(page));
  const removed = [...gone.map(({ id }) => pageKey(key, id)), ...before.unlisted].map(
    beside => [beside, null] as const,
  );
  // Pages come first and go last: wherever it is cut, the stored text finds all of its own.
  const isStored = await disk.write([...added, [key, text], ...removed], [key, before.text]);
  return isStored ? { value, text, pages, unlisted: [] } : undefined;
}

/** A list of an opened text, without the keys of its entries. `textOf` gives what lies beside the text, by its key. */
export function storedList(
  key: string,
  { pages, ...lists }: UnknownRecord,
  name: string,
  textOf: (key: string) => string | undefined,
): readonly unknown[] {
  const paged = parseListed(pages).get(name) ?? [];
  return [
    ...paged.flatMap(id => newestOf(parseJsonRecord(textOf(pageKey(key, id)) ?? null)?.entries)),
    ...newestOf(lists[name] ?? []),
  ];
}

/** Leaves `last` in the place of a history, and nothing else of it. */
export async function endGroupHistory(
  key: string,
  disk: GroupHistoryDisk,
  identity: Identity,
  last: GroupHistoryValue,
): Promise<void> {
  const text = writeLocalHistory(key, last, identity, randomBytes);
  for (let round = 0; round < MOST_ROUNDS; round++) {
    const [[before = null], pages] = await Promise.all([disk.getMany([key]), disk.keys(pageKey(key, ''))]);
    const changes: KeyValueChange[] = [[key, text], ...pages.map(page => [page, null] as const)];
    if (await disk.write(changes, [key, before])) return;
  }
  throw new Error('Переписка изменилась во время сохранения. Повторите действие.');
}

function parseListed(listed: unknown): Map<string, string[]> {
  if (listed === undefined) return new Map();
  const lists = isRecord(listed) ? Object.entries(listed) : [];
  if (!lists.length || !lists.every(([, ids]) => Array.isArray(ids) && ids.every(id => isHex(id, 32)))) {
    throw new Error(UNREADABLE_HISTORY);
  }
  return new Map(lists as [string, string[]][]);
}

/** Puts what was made of the stored entries into their pages. A list in another order gets new ones. */
function adopt(raw: ReadonlyMap<string, readonly Page[]>, value: GroupHistoryValue): Pages {
  const nameOf = (entry: unknown) => (isRecord(entry) ? `${entry.author}:${entry.id}:${entry.seq}` : entry);
  const pages = new Map<string, readonly Page[]>();
  for (const [name, own] of raw) {
    const list = (value as unknown as UnknownRecord)[name];
    if (!Array.isArray(list)) continue;
    let at = 0;
    const filled = own.map(page => {
      const entries = list.slice(at, at + page.entries.length);
      at += page.entries.length;
      return { ...page, entries };
    });
    const isSame = filled.every(({ entries }, place) => {
      const stored = own[place]!.entries;
      return entries.length === stored.length && entries.every((entry, at) => nameOf(entry) === nameOf(stored[at]));
    });
    // Those that don't hold any more are still to go.
    pages.set(name, isSame ? filled : own.map(page => ({ ...page, entries: [] })));
  }
  return pages;
}

function newestOf(list: unknown): readonly unknown[] {
  if (!Array.isArray(list)) throw new Error(UNREADABLE_HISTORY);
  return list;
}

/** What the list has behind its pages, as long as that is little. The very newest entry is likely to change again soon. */
function newestAfter(pages: readonly Page[], list: readonly unknown[]): readonly unknown[] {
  const last = pages.at(-1)?.entries.at(-1);
  const start = list.lastIndexOf(last) + 1;
  return list.slice(list.length - start <= MOST_BESIDE ? start : -1);
}

type Run = Page | { fresh: unknown[] };

/** The list up to `end` as pages that stay, and what lies between them. Up to the place `same` it is as it was. */
function runsOf(list: readonly unknown[], end: number, known: readonly Page[], same: number): Run[] {
  const runs: Run[] = [];
  let at = 0;
  for (const page of known) {
    if (!page.entries.length || at + page.entries.length > same) break;
    runs.push(page);
    at += page.entries.length;
  }
  const rest = known.slice(runs.length).filter(({ entries }) => entries.length);
  const byFirst = new Map(rest.map(page => [page.entries[0], page]));
  while (at < end) {
    const page = byFirst.get(list[at]);
    if (page && at + page.entries.length <= end && page.entries.every((entry, place) => entry === list[at + place])) {
      runs.push(page);
      at += page.entries.length;
      continue;
    }
    const last = runs.at(-1);
    if (last && 'fresh' in last) last.fresh.push(list[at]);
    else if (last && last.entries.length < FULL_PAGE && last.size < FULL_SIZE) {
      // New messages are nearly always the newest: the last page fills up.
      runs[runs.length - 1] = { fresh: [...last.entries, list[at]] };
    } else runs.push({ fresh: [list[at]] });
    at++;
  }
  return runs;
}

function writePages(
  name: string,
  entries: readonly unknown[],
  isEven: boolean,
  identity: Identity,
): { text: string; entries: readonly unknown[] }[] {
  const { plain, rows } = protect({ messages: [], [name]: entries }, 'group', false);
  let start = 0;
  return splitMessages((plain as Record<string, unknown[]>)[name]!, isEven).map(({ text, count }) => {
    const first = start;
    start += count;
    const keys: MovedRow[] = rows
      .filter(({ path }) => (path[1] as number) >= first && (path[1] as number) < start)
      .map(row => ({ ...row, path: [name, (row.path[1] as number) - first, ...row.path.slice(2)] }));
    const sealed = keys.length ? `,"keys":${JSON.stringify(encryptLocal(keys, identity, randomBytes))}` : '';
    return { text: `{"v":1,"entries":[${text}]${sealed}}`, entries: entries.slice(first, start) };
  });
}

function openPage(name: string, text: string, identity: Identity): readonly unknown[] {
  const page: unknown = JSON.parse(text);
  if (!isRecord(page) || page.v !== 1 || !Array.isArray(page.entries)) throw new Error(UNREADABLE_HISTORY);
  const value = { messages: [], [name]: page.entries };
  // A key that stands in the plain part was never sealed: somebody put it there.
  protect(value, 'group', true);
  if (page.keys !== undefined) restore(value, decryptLocal(page.keys as string, identity), 'group');
  return page.entries;
}
