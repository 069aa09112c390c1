import { isHex, isRecord } from '@/basics/record-checks';
import { encodeUtf8, hex } from '@/core/crypto/codecs';
import { sha512 } from '@/platform/sha512';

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

const MANIFEST_START = '{"kind":"rivu-personal-history-pages",';

const MOST_MESSAGES = 64;
const PAGE_SIZE = 120_000;
const PAGES_AT_ONCE = 32;

const HISTORY_KEY = /^roda\.history\.v1:([0-9a-f]{64}):[0-9a-f]{64}:vps-relay$/;
const PAGE_KEY = /^roda\.history\.v1:[0-9a-f]{64}:[0-9a-f]{64}:vps-relay:history-page:[0-9a-f]{64}$/;

/** Whose history a key holds; nothing when the text under the key has no pages. */
export function pagedHistoryOwner(key: string): string | undefined {
  return HISTORY_KEY.exec(key)?.[1];
}

export function historyPageStorageKey(historyKey: string, id: string): string {
  return `${historyKey}:history-page:${id}`;
}

export function personalHistoryPageKey(key: string): boolean {
  return PAGE_KEY.test(key);
}

/** Names pages by their texts. The device does it: over a long history a phone's script would stand still for seconds. */
export async function historyPageIds(texts: readonly string[]): Promise<string[]> {
  const ids: string[] = [];
  for (let at = 0; at < texts.length; at += PAGES_AT_ONCE) {
    const digests = await Promise.all(texts.slice(at, at + PAGES_AT_ONCE).map(text => sha512(encodeUtf8(text))));
    for (const digest of digests) ids.push(hex(digest.subarray(0, 32)));
  }
  return ids;
}

export function manifestText(rows: string[], secrets: string[]): string {
  const manifest: HistoryPageManifest = { kind: 'rivu-personal-history-pages', v: 1, rows, secrets };
  return JSON.stringify(manifest);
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

function isPageList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(id => isHex(id, 64));
}

/**
 * The texts of the pages that hold these messages, and how many are on each. No message gives no page. With `isEven` none
 * is left nearly empty beside full ones.
 */
export function splitMessages(messages: readonly unknown[], isEven = false): { text: string; count: number }[] {
  const fewest = Math.ceil(messages.length / MOST_MESSAGES);
  const most = isEven ? Math.ceil(messages.length / fewest) : MOST_MESSAGES;
  const pages: { text: string; count: number }[] = [];
  let open: string[] = [];
  let size = 0;
  const close = () => {
    if (open.length > 0) pages.push({ text: open.join(','), count: open.length });
    open = [];
    size = 0;
  };
  for (const message of messages) {
    const text = JSON.stringify(message);
    if (open.length === most || size + text.length >= PAGE_SIZE) close();
    open.push(text);
    size += text.length + 1;
  }
  close();
  return pages;
}

/** The texts of the pages that hold the sealed side record. */
export function splitSecrets(sealed: string): string[] {
  const pages: string[] = [];
  for (let at = 0; at < sealed.length; at += PAGE_SIZE) pages.push(sealed.slice(at, at + PAGE_SIZE));
  return pages;
}
