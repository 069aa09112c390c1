import { isRecord } from '@/basics/record-checks';
import { type KeyValueChange, keyValueStore } from '@/platform/key-value-store';
import {
  type HistoryPageManifest,
  historyPageIds,
  historyPageStorageKey,
  manifestText,
  pagedHistoryOwner,
  personalHistoryManifest,
  splitMessages,
  splitSecrets,
} from './page-format';

type Page = { id: string; text: string };

export const ENVELOPE_START = '{"v":1,"kind":"rivu-local-history-plain",';
const MOST_ATTEMPTS = 4;

/**
 * The pages of the history that was changed last. One chat at a time grows: with this its next change neither reads nor
 * splits again what stays as it is. Content names pages, so what is remembered can't be out of date.
 */
export type PageMemory = { key?: string; pages: ReadonlyMap<string, string> };

export function createPageMemory(): PageMemory {
  return { pages: new Map() };
}

/**
 * How to store a history: the manifest's text and all its pages by id. Nothing when the text is stored as it is.
 * `previous` only saves work: the stored manifest, and the texts of its pages.
 */
export async function planPersonalHistory(
  key: string,
  text: string,
  previous?: { manifest: HistoryPageManifest; pages: ReadonlyMap<string, string> },
): Promise<{ raw: string; pages: Map<string, string> } | undefined> {
  if (!isPaged(key, text)) return undefined;
  const stored = previous ? storedPages(previous) : { rows: [], secrets: [] };
  const kept = countUnchanged(key, text, stored.rows);
  const split = splitPersonalHistory(key, text, stored.rows.slice(0, kept));

  const pages = new Map<string, string>();
  for (const page of stored.rows.slice(0, kept)) pages.set(page.id, page.text);
  const name = async (texts: string[], known: Page[]) => {
    const ids = new Map(known.map(page => [page.text, page.id]));
    const unnamed = texts.filter(page => !ids.has(page));
    for (const [place, id] of (await historyPageIds(unnamed)).entries()) ids.set(unnamed[place]!, id);
    return texts.map(page => {
      const id = ids.get(page)!;
      pages.set(id, page);
      return id;
    });
  };
  const rows = await name(split.rows, stored.rows.slice(kept));
  const secrets = await name(split.secrets, stored.secrets);
  const raw = manifestText([...stored.rows.slice(0, kept).map(page => page.id), ...rows], secrets);
  return { raw, pages };
}

/** The text that was split into the pages of a manifest. */
export function restorePersonalHistory(
  key: string,
  manifest: HistoryPageManifest,
  readPage: (id: string) => string | undefined,
): string {
  const read = (id: string) => {
    const page = readPage(id);
    if (page === undefined) throw new Error('Страница личной истории недоступна.');
    return page;
  };
  const rows = manifest.rows.map(read).join(',');
  const secrets = manifest.secrets.map(read).join('');
  return `${textBeforeMessages(key)}${rows}]${secrets ? `,"secrets":${JSON.stringify(secrets)}` : ''}}`;
}

/** The value that a stored text stands for. Not queued: it reads again when the history changes under its hands. */
export async function readPersonalHistoryValue(
  key: string,
  text: string | null,
  memory?: PageMemory,
): Promise<string | null> {
  let stored = text;
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    const manifest = personalHistoryManifest(key, stored);
    if (!manifest) return stored;
    const ids = listedPages(manifest);
    const known = memory?.key === key ? memory.pages : new Map<string, string>();
    const pages = new Map([...known].filter(([id]) => ids.has(id)));
    const missing = [...ids].filter(id => !pages.has(id));
    if (missing.length > 0) {
      for (const [id, page] of await readPages(key, missing)) pages.set(id, page);
      // Only as long as the manifest stands are its pages sure to be there.
      const now = await keyValueStore.getItem(key);
      if (now !== stored) {
        stored = now;
        continue;
      }
    }
    const value = restorePersonalHistory(key, manifest, id => pages.get(id));
    if (memory) Object.assign(memory, { key, pages });
    return value;
  }
  throw new Error('Личная история изменилась. Повторите действие.');
}

/** The texts of these pages by id, without those that aren't there. */
export async function readPages(key: string, ids: readonly string[]): Promise<Map<string, string>> {
  const read = await keyValueStore.multiGet(ids.map(id => historyPageStorageKey(key, id)));
  const pages = new Map<string, string>();
  for (const [index, [, text]] of read.entries()) if (text !== null) pages.set(ids[index]!, text);
  return pages;
}

/**
 * Stores `next` in place of `previousText`, and gives the text that is under the key then; nothing when that was no longer
 * `previousText`, and so nothing was written. All pages that nobody lists go with it, those that a killed process left
 * behind too.
 */
export async function writePersonalHistoryValue(
  key: string,
  previousText: string | null,
  next: string | null,
  memory?: PageMemory,
): Promise<string | null | undefined> {
  // What is removed as a whole may be damaged.
  const manifest = next === null ? undefined : personalHistoryManifest(key, previousText);
  if (!pagedHistoryOwner(key)) {
    return (await keyValueStore.write([[key, next]], [key, previousText])) ? next : undefined;
  }
  const pagesAtHand = memory?.key === key ? memory.pages : undefined;
  const plan =
    next === null
      ? undefined
      : await planPersonalHistory(key, next, manifest && pagesAtHand && { manifest, pages: pagesAtHand });
  const pages = plan?.pages ?? new Map<string, string>();
  const listed = listedPages(manifest);
  const added = [...pages].filter(([id]) => !listed.has(id));
  const gone = (await storedPageIds(key)).filter(id => !pages.has(id));
  const raw = plan ? plan.raw : next;
  if (!(await replaceHistoryText(key, previousText, raw, pageChanges(key, added, gone)))) return undefined;
  if (memory && (plan || memory.key === key)) Object.assign(memory, { key, pages });
  return raw;
}

/** Removes the pages that a killed process left behind. */
export async function removeUnlistedPages(key: string): Promise<void> {
  const text = await keyValueStore.getItem(key);
  const listed = listedPages(personalHistoryManifest(key, text));
  const gone = (await storedPageIds(key)).filter(id => !listed.has(id));
  // Whoever has stored another history meanwhile lists others.
  await keyValueStore.write(
    gone.map(id => [historyPageStorageKey(key, id), null]),
    [key, text],
  );
}

function listedPages(manifest: HistoryPageManifest | undefined): ReadonlySet<string> {
  return new Set(manifest && [...manifest.rows, ...manifest.secrets]);
}

/** All pages of a history that are on the disk, whether its manifest lists them or not. */
async function storedPageIds(key: string): Promise<string[]> {
  const start = historyPageStorageKey(key, '');
  return (await keyValueStore.getKeys(start)).map(pageKey => pageKey.slice(start.length));
}

/** The pages of a history that come, by id, and the ids of those that go. */
export function pageChanges(
  key: string,
  added: Iterable<readonly [id: string, text: string]>,
  gone: readonly string[],
): KeyValueChange[] {
  return [
    ...[...added].map(([id, text]) => [historyPageStorageKey(key, id), text] as const),
    ...gone.map(id => [historyPageStorageKey(key, id), null] as const),
  ];
}

/**
 * Puts `next` in the place of a history's stored text, with the changes of what lies beside it. Texts come first and go
 * last, so that wherever it is cut, the stored manifest finds all of its own. False when another text than `previous` is
 * stored by now: then nothing was written.
 */
export async function replaceHistoryText(
  key: string,
  previous: string | null,
  next: string | null,
  beside: readonly KeyValueChange[],
): Promise<boolean> {
  const added = beside.filter(([, text]) => text !== null);
  const gone = beside.filter(([, text]) => text === null);
  try {
    return await keyValueStore.write([...added, [key, next], ...gone], [key, previous]);
  } catch (failure) {
    // A write may land and still report a failure: what is there now decides.
    if (next === previous || (await keyValueStore.getItem(key).catch(() => undefined)) !== next) {
      await removeUnlistedPages(key).catch(() => {});
      throw failure;
    }
    await removeUnlistedPages(key);
    return true;
  }
}

/** The key-value store as those see it who know nothing of pages. */
export const personalHistoryDisk = {
  async getItem(key: string): Promise<string | null> {
    return readPersonalHistoryValue(key, await keyValueStore.getItem(key));
  },
  setItem: (key: string, value: string) => overwrite(key, value),
  removeItem: (key: string) => overwrite(key, null),
};

/** Whatever is stored there, and whoever changes it meanwhile. */
async function overwrite(key: string, next: string | null): Promise<void> {
  let written: string | null | undefined;
  while (written === undefined) written = await writePersonalHistoryValue(key, await keyValueStore.getItem(key), next);
}

function isPaged(key: string, text: string): boolean {
  return text.startsWith(ENVELOPE_START) && pagedHistoryOwner(key) !== undefined;
}

function textBeforeMessages(key: string): string {
  return `${ENVELOPE_START}"owner":"${pagedHistoryOwner(key)}","storageKey":"${key}","value":[`;
}

function storedPages(previous: { manifest: HistoryPageManifest; pages: ReadonlyMap<string, string> }): {
  rows: Page[];
  secrets: Page[];
} {
  const { manifest, pages } = previous;
  const find = (ids: string[]) => {
    const found = ids.map(id => ({ id, text: pages.get(id) }));
    return found.every((page): page is Page => page.text !== undefined) ? found : [];
  };
  return { rows: find(manifest.rows), secrets: find(manifest.secrets) };
}

/** How many of `pages` the text begins with, and will be split into again. */
function countUnchanged(key: string, text: string, pages: Page[]): number {
  const start = textBeforeMessages(key);
  if (!text.startsWith(start)) return 0;
  let at = start.length;
  let same = 0;
  for (const page of pages) {
    const end = at + page.text.length;
    // Comparing two texts is many times faster than `startsWith`.
    if (text.slice(at, end) !== page.text || text[end] !== ',') break;
    at = end + 1;
    same++;
  }
  // Where a page ends depends on the message after it, so the last one that is the same may still grow.
  return Math.max(0, same - 1);
}

/** The texts of the pages behind those that are known to stay. */
function splitPersonalHistory(key: string, text: string, kept: Page[]): { rows: string[]; secrets: string[] } {
  const start = textBeforeMessages(key);
  const behind = kept.reduce((at, page) => at + page.text.length + 1, start.length);
  const envelope: unknown = JSON.parse(kept.length > 0 ? start + text.slice(behind) : text);
  if (
    !isRecord(envelope) ||
    envelope.v !== 1 ||
    envelope.kind !== 'rivu-local-history-plain' ||
    envelope.owner !== pagedHistoryOwner(key) ||
    envelope.storageKey !== key ||
    !Array.isArray(envelope.value) ||
    (envelope.secrets !== undefined && typeof envelope.secrets !== 'string')
  ) {
    throw new Error('Неверная личная история.');
  }
  const rows = splitMessages(envelope.value).map(page => page.text);
  return { rows, secrets: splitSecrets(envelope.secrets ?? '') };
}
