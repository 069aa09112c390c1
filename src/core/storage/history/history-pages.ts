import { sha512 } from '@noble/hashes/sha2.js';
import { isHex, isRecord } from '@/basics/record-checks';
import { encodeUtf8, hex } from '@/core/crypto/codecs';
import { keyValueStore } from '@/platform/key-value-store';

/**
 * Stands under the key of a personal history in place of its text. A page is named by its content: one that the
 * manifests before and after a change both list stays as it is.
 */
export type HistoryPageManifest = {
  kind: 'rivu-personal-history-pages';
  v: 1;
  /** Pages of messages. */
  rows: string[];
  /** Pages of the sealed side record. */
  secrets: string[];
};

type Page = { id: string; text: string };

const ENVELOPE_START = '{"v":1,"kind":"rivu-local-history-plain",';
const MANIFEST_START = '{"kind":"rivu-personal-history-pages",';

const MOST_MESSAGES = 64;
const PAGE_SIZE = 120_000;
const MOST_ATTEMPTS = 4;

const HISTORY_KEY = /^roda\.history\.v1:([0-9a-f]{64}):[0-9a-f]{64}:vps-relay$/;
const PAGE_KEY = /^roda\.history\.v1:[0-9a-f]{64}:[0-9a-f]{64}:vps-relay:history-page:[0-9a-f]{64}$/;

export function historyPageStorageKey(historyKey: string, id: string): string {
  return `${historyKey}:history-page:${id}`;
}

export function personalHistoryPageKey(key: string): boolean {
  return PAGE_KEY.test(key);
}

/**
 * The pages of the history that was changed last. One chat at a time grows: with this its next change neither reads nor
 * splits again what stays as it is. Content names pages, so what is remembered can't be out of date.
 */
export type PageMemory = { key?: string; pages: ReadonlyMap<string, string> };

export function createPageMemory(): PageMemory {
  return { pages: new Map() };
}

/** The manifest in a stored text; nothing when the text is the value itself. */
export function personalHistoryManifest(key: string, text: string | null): HistoryPageManifest | undefined {
  if (!text?.startsWith(MANIFEST_START)) return undefined;
  const manifest: unknown = JSON.parse(text);
  if (
    !HISTORY_KEY.test(key) ||
    !isRecord(manifest) ||
    manifest.kind !== 'rivu-personal-history-pages' ||
    manifest.v !== 1 ||
    !isPageList(manifest.rows) ||
    !isPageList(manifest.secrets)
  ) {
    throw new Error('Повреждены страницы личной истории.');
  }
  return manifest as HistoryPageManifest;
}

/**
 * How to store a history: the manifest's text and all its pages by id. Nothing when the text is stored as it is.
 * `previous` only saves work: what the stored manifest stands for, and its pages where they are at hand.
 */
export function planPersonalHistory(
  key: string,
  text: string,
  previous?: { manifest: HistoryPageManifest; value: string; pages?: ReadonlyMap<string, string> },
): { raw: string; pages: Map<string, string> } | undefined {
  if (!isPaged(key, text)) return undefined;
  const stored = previous ? storedPages(key, previous) : { rows: [], secrets: [] };
  const kept = countUnchanged(key, text, stored.rows);
  const split = splitPersonalHistory(key, text, stored.rows.slice(0, kept));

  const pages = new Map<string, string>();
  const name = (texts: string[], known: Page[]) => {
    const ids = new Map(known.map(page => [page.text, page.id]));
    return texts.map(page => {
      const id = ids.get(page) ?? pageId(page);
      pages.set(id, page);
      return id;
    });
  };
  for (const page of stored.rows.slice(0, kept)) pages.set(page.id, page.text);
  const manifest: HistoryPageManifest = {
    kind: 'rivu-personal-history-pages',
    v: 1,
    rows: [...stored.rows.slice(0, kept).map(page => page.id), ...name(split.rows, stored.rows.slice(kept))],
    secrets: name(split.secrets, stored.secrets),
  };
  return { raw: JSON.stringify(manifest), pages };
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
    const ids = new Set([...manifest.rows, ...manifest.secrets]);
    const known = memory?.key === key ? memory.pages : new Map<string, string>();
    const pages = new Map([...known].filter(([id]) => ids.has(id)));
    const missing = [...ids].filter(id => !pages.has(id));
    if (missing.length > 0) {
      const read = await keyValueStore.multiGet(missing.map(id => historyPageStorageKey(key, id)));
      for (const [index, id] of missing.entries()) {
        const page = read[index]![1];
        if (page !== null) pages.set(id, page);
      }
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

/**
 * Stores `next` in place of `previousText`, the text now under the key, and gives the text that is there then. The order
 * of its writes keeps every manifest that a killed process leaves behind whole: pages first, then the manifest, and only
 * then the pages that nobody lists any more go. Calls for one key must follow each other.
 */
export async function writePersonalHistoryValue(
  key: string,
  previousText: string | null,
  next: string | null,
  previousValue?: string | null,
  memory?: PageMemory,
): Promise<string | null> {
  if (next === null) {
    if (memory?.key === key) memory.pages = new Map();
    await removeHistory(key);
    return null;
  }
  const manifest = personalHistoryManifest(key, previousText);
  const pagesAtHand = memory?.key === key ? memory.pages : undefined;
  const plan = planPersonalHistory(
    key,
    next,
    manifest && typeof previousValue === 'string' ? { manifest, value: previousValue, pages: pagesAtHand } : undefined,
  );
  const oldIds = new Set(manifest && [...manifest.rows, ...manifest.secrets]);
  if (plan) {
    const added = [...plan.pages].filter(([id]) => !oldIds.has(id));
    await storePages(key, previousText, plan.raw, added);
    if (memory) Object.assign(memory, { key, pages: plan.pages });
  } else {
    await keyValueStore.setItem(key, next);
  }
  await removeQuietly([...oldIds].filter(id => !plan?.pages.has(id)).map(id => historyPageStorageKey(key, id)));
  return plan ? plan.raw : next;
}

/** The key-value store as those see it who know nothing of pages. */
export const personalHistoryDisk = {
  async getItem(key: string): Promise<string | null> {
    return readPersonalHistoryValue(key, await keyValueStore.getItem(key));
  },
  async setItem(key: string, value: string): Promise<void> {
    await writePersonalHistoryValue(key, await keyValueStore.getItem(key), value);
  },
  async removeItem(key: string): Promise<void> {
    await writePersonalHistoryValue(key, null, null);
  },
};

async function storePages(
  key: string,
  previousText: string | null,
  raw: string,
  added: [id: string, text: string][],
): Promise<void> {
  const pages = added.map(([id, text]) => [historyPageStorageKey(key, id), text] as const);
  try {
    if (pages.length > 0) await keyValueStore.multiSet(pages);
    await keyValueStore.setItem(key, raw);
  } catch (failure) {
    // A write may land and still report a failure: what is there now decides.
    const now = await keyValueStore.getItem(key).catch(() => undefined);
    if (now === raw) return;
    if (now === previousText) await removeQuietly(pages.map(([pageKey]) => pageKey));
    throw failure;
  }
}

/** Goes by the stored keys, not by the manifest: that may be damaged, and a killed write leaves pages that none lists. */
async function removeHistory(key: string): Promise<void> {
  await keyValueStore.removeItem(key);
  if (!HISTORY_KEY.test(key)) return;
  const keys = await keyValueStore.getAllKeys().catch(() => []);
  const start = historyPageStorageKey(key, '');
  await removeQuietly(keys.filter(stored => stored.startsWith(start)));
}

/** For pages that no manifest lists: they only take up space, and what was asked for is done without them. */
async function removeQuietly(keys: string[]): Promise<void> {
  if (keys.length > 0) await keyValueStore.multiRemove(keys).catch(() => {});
}

function isPageList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(id => isHex(id, 64));
}

function isPaged(key: string, text: string): boolean {
  return text.startsWith(ENVELOPE_START) && HISTORY_KEY.test(key);
}

function textBeforeMessages(key: string): string {
  return `${ENVELOPE_START}"owner":"${HISTORY_KEY.exec(key)![1]}","storageKey":"${key}","value":[`;
}

function pageId(text: string): string {
  return hex(sha512(encodeUtf8(text)).subarray(0, 32));
}

function storedPages(
  key: string,
  previous: { manifest: HistoryPageManifest; value: string; pages?: ReadonlyMap<string, string> },
): { rows: Page[]; secrets: Page[] } {
  const { manifest, value, pages } = previous;
  if (pages && [...manifest.rows, ...manifest.secrets].every(id => pages.has(id))) {
    const find = (id: string) => ({ id, text: pages.get(id)! });
    return { rows: manifest.rows.map(find), secrets: manifest.secrets.map(find) };
  }
  if (!isPaged(key, value)) return { rows: [], secrets: [] };
  const split = splitPersonalHistory(key, value, []);
  const pair = (ids: string[], texts: string[]) =>
    ids.length === texts.length ? ids.map((id, index) => ({ id, text: texts[index]! })) : [];
  return { rows: pair(manifest.rows, split.rows), secrets: pair(manifest.secrets, split.secrets) };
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
    envelope.owner !== HISTORY_KEY.exec(key)![1] ||
    envelope.storageKey !== key ||
    !Array.isArray(envelope.value) ||
    (envelope.secrets !== undefined && typeof envelope.secrets !== 'string')
  ) {
    throw new Error('Неверная личная история.');
  }
  const secrets: string[] = [];
  const sealed = envelope.secrets ?? '';
  for (let at = 0; at < sealed.length; at += PAGE_SIZE) secrets.push(sealed.slice(at, at + PAGE_SIZE));
  return { rows: splitMessages(envelope.value), secrets };
}

function splitMessages(messages: unknown[]): string[] {
  const pages: string[] = [];
  let open: string[] = [];
  let size = 0;
  const close = () => {
    if (open.length > 0) pages.push(open.join(','));
    open = [];
    size = 0;
  };
  for (const message of messages) {
    const text = JSON.stringify(message);
    if (open.length === MOST_MESSAGES || size + text.length >= PAGE_SIZE) close();
    open.push(text);
    size += text.length + 1;
  }
  close();
  return pages;
}
