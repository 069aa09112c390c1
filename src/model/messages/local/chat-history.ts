import type { Identity } from '@/core/crypto/identity';
import {
  openPersonalMessages,
  parseHistoryText,
  readLocalHistoryAsync,
  sealPersonalKeys,
} from '@/core/storage/history/history-envelope';
import { pageChanges, readPages, replaceHistoryText } from '@/core/storage/history/history-pages';
import { decryptLocalAsync, encryptLocalAsync } from '@/core/storage/history/large-history-crypto';
import {
  haveSameKeys,
  keysOfPages,
  type MessageEdit,
  type PagedMessages,
  pagesAfter,
  pagesWith,
} from '@/core/storage/history/message-pages';
import { withProgress } from '@/core/storage/history/message-progress';
import {
  historyPageIds,
  historyPageStorageKey,
  manifestText,
  personalHistoryManifest,
  splitSecrets,
} from '@/core/storage/history/page-format';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { sameRecord } from '../history-lists';
import { compareChatMessages, findMessage, mergeHistories } from '../history-merge';
import { sameUpTo } from '../list-successors';
import { type ChatMessage, historyKey } from '../message-records';
import { type ChatMarks, deletionMarks, KnownMarks } from './chat-marks';
import { fileKeysAfter, fileKeysPrefix, readFileKeys, withFileKeys, withoutFileKey } from './file-keys';

type Stored = PagedMessages<ChatMessage> & {
  /** What lies under the history's key. */
  text: string | null;
  /** The pages of the sealed side record. */
  secrets: string[];
  /** The files whose keys lie beside the history. */
  fileKeys: ReadonlySet<string>;
  /** The keys of records that an earlier run left beside it: they go with the next write, unless that makes them anew. */
  leftovers: readonly string[];
};

type Merged = { messages: readonly ChatMessage[]; edits: readonly MessageEdit<ChatMessage>[] };

const MOST_ROUNDS = 4;

/**
 * The stored history of an open chat. It knows what is on the disk, so that a text costs a long chat hardly more than a
 * short one; it notices what others store, and then reads anew. Lists that it gives are not to be changed.
 */
export class ChatHistory {
  private stored: Stored | undefined;
  private readonly marks: KnownMarks;

  /** `key` is that of the relay history. Deletion marks count by themselves; `marks` are the other kinds. */
  constructor(
    private readonly key: string,
    private readonly identity: Identity,
    marks: readonly ChatMarks[] = [],
    private readonly signal?: AbortSignal,
  ) {
    this.marks = new KnownMarks([deletionMarks(key, identity), ...marks]);
  }

  /** All messages as they are stored, with the marks beside them applied. It writes nothing. */
  read(): Promise<readonly ChatMessage[]> {
    return socialLetterStorage.inTurn(this.key, async () => {
      const text = await keyValueStore.getItem(this.key);
      if (this.stored?.text !== text) this.stored = undefined;
      const stored = this.stored ?? (await this.load());
      const news = this.marks.takeNews();
      try {
        return (await this.merge(stored, [], news)).messages;
      } finally {
        this.marks.add(news);
      }
    });
  }

  /**
   * Stores new and changed messages (a deleted one is its tombstone), and gives all that are stored now: progress that a
   * message has made there stays, and marks of all kinds hold. After a failure the old state or the new one is stored.
   * `check` runs between the steps: what it throws ends the commit.
   */
  commit(changed: readonly ChatMessage[], check: () => void = () => {}): Promise<readonly ChatMessage[]> {
    // The caller's list may change, and the history of an empty chat would be that very list.
    let left = [...changed];
    return socialLetterStorage.inTurn(this.key, async () => {
      let stored: Stored | undefined;
      for (let round = 0; round < MOST_ROUNDS; round++) {
        check();
        const before = this.stored ?? (await this.load());
        const news = this.marks.takeNews();
        stored = undefined;
        try {
          check();
          const merged = await this.merge(before, left, news);
          check();
          stored = await this.store(before, merged);
        } finally {
          if (!stored) this.marks.add(news);
        }
        if (stored) left = [];
        if (stored && !this.marks.hasNews) break;
      }
      if (!stored) throw new Error('Переписка изменилась во время сохранения. Повторите действие.');
      return stored.messages;
    });
  }

  close(): void {
    this.stored = undefined;
    this.marks.close();
  }

  private async load(): Promise<Stored> {
    this.stored = await this.readAll();
    return this.stored;
  }

  private async readAll(): Promise<Stored> {
    const { key, identity, signal } = this;
    const [text, beside] = await Promise.all([keyValueStore.getItem(key), keyValueStore.getKeys(`${key}:`)]);
    this.marks.add(beside);
    const [pageStart, keyStart] = [historyPageStorageKey(key, ''), fileKeysPrefix(key)];
    const keyRecords = beside.filter(name => name.startsWith(keyStart));
    const onDisk = [...beside.filter(name => name.startsWith(pageStart)), ...keyRecords];
    // The next write makes all pages anew.
    const withoutPages = (messages: readonly ChatMessage[]): Stored => {
      return { text, messages, pages: [], secrets: [], fileKeys: new Set(), leftovers: onDisk };
    };
    const manifest = personalHistoryManifest(key, text);
    if (!manifest) {
      const list = text === null ? [] : await readLocalHistoryAsync(key, text, identity, decryptLocalAsync, signal);
      return withoutPages(mergeHistories([], list));
    }

    const ids = [...manifest.rows, ...manifest.secrets];
    const [texts, fileKeys] = await Promise.all([readPages(key, ids), readFileKeys(key, identity, keyRecords)]);
    // Pages go with the manifest that lists them, when somebody else stores something.
    if (ids.some(id => !texts.has(id)) && (await keyValueStore.getItem(key)) !== text) return this.readAll();
    const find = (id: string) => {
      const page = texts.get(id);
      if (page === undefined) throw new Error('Страница личной истории недоступна.');
      return page;
    };
    const lists = manifest.rows.map(id => parseHistoryText(`[${find(id)}]`) as unknown[]);
    const list = lists.flat();
    const sealed = manifest.secrets.map(find).join('');
    const keys = await openPersonalMessages(key, list, sealed, identity, decryptLocalAsync, signal);
    const whole = withFileKeys(list, fileKeys);
    const messages = mergeHistories([], whole);
    if (!isAsStored(list as ChatMessage[], messages)) return withoutPages(messages);
    const counts = lists.map(page => page.length);
    const pages = pagesWith(manifest.rows, counts, keys);
    const withKeys = fileKeys.size ? whole.filter((message, place) => message !== list[place]) : [];
    const used = new Set((withKeys as ChatMessage[]).map(historyKey));
    const needed = new Set([
      ...ids.map(id => historyPageStorageKey(key, id)),
      ...[...used].map(name => keyStart + name),
    ]);
    const leftovers = onDisk.filter(name => !needed.has(name));
    return { text, messages, pages, secrets: manifest.secrets, fileKeys: used, leftovers };
  }

  private async merge(stored: Stored, changed: readonly ChatMessage[], news: ReadonlySet<string>): Promise<Merged> {
    const { messages } = stored;
    const { keys, marked } = this.marks.concerning(messages, changed, news);
    const touched = new Map([...marked, ...changed].map(message => [historyKey(message), message]));
    if (touched.size === 0) return { messages, edits: [] };
    const marks = new Map(keys.size ? await keyValueStore.multiGet([...keys]) : []);

    const names = [...touched.values()];
    const before = names.map(name => findMessage(messages, name));
    const merged = mergeHistories([messages], changed);
    const found = names.map(name => findMessage(merged, name)!);
    const ahead = found.map((message, place) => {
      const known = before[place];
      return known ? withProgress(message, known) : message;
    });
    const finished = this.marks.apply(ahead, marks, before);
    const late = finished.filter((message, place) => message !== found[place]);
    const result = late.length ? mergeHistories([merged], late) : merged;
    const edits = names.map((name, place) => ({ before: before[place], after: findMessage(result, name)! }));
    return { messages: result, edits };
  }

  /** Nothing when somebody else has stored something since `stored` was read. */
  private async store(stored: Stored, { messages, edits }: Merged): Promise<Stored | undefined> {
    const { key, identity, signal } = this;
    const fileKeys = fileKeysAfter(key, identity, stored, edits);
    const isIn = (names: ReadonlySet<string>) => (message: ChatMessage) =>
      message.secureMedia !== undefined && names.has(historyKey(message));
    const isBeside = isIn(fileKeys.beside);
    const joined = stored.fileKeys.size && !fileKeys.beside.size ? messages.filter(isIn(stored.fileKeys)) : [];
    const { pages, added, gone } = await pagesAfter(
      stored,
      messages,
      [...edits, ...joined.map(message => ({ before: message, after: { ...message } }))],
      compareChatMessages,
      message => (isBeside(message) ? withoutFileKey(message) : message),
    );
    const written = new Map(added);
    const removed = [...gone];
    let { secrets } = stored;
    if (!haveSameKeys(stored.pages, pages)) {
      const rows = keysOfPages(pages);
      const seal = () => sealPersonalKeys(key, rows, messages.length, identity, randomBytes, encryptLocalAsync, signal);
      const sealed = splitSecrets(await seal());
      removed.push(...secrets);
      secrets = await historyPageIds(sealed);
      for (const [place, id] of secrets.entries()) written.set(id, sealed[place]!);
    }
    const rows = pages.map(({ id }) => id);
    // A chat in which nothing was ever said has no history.
    const text = stored.text === null && rows.length === 0 ? null : manifestText(rows, secrets);
    const changes = new Map<string, string | null>([
      ...stored.leftovers.map(name => [name, null] as const),
      ...pageChanges(key, written, removed),
      ...fileKeys.changes,
    ]);
    const next: Stored = { text, messages, pages, secrets, fileKeys: fileKeys.beside, leftovers: [] };
    // Until it is over nobody knows what is stored.
    this.stored = undefined;
    const isStored =
      text === stored.text && changes.size === 0
        ? (await keyValueStore.getItem(key)) === text
        : await replaceHistoryText(key, stored.text, text, [...changes]);
    if (isStored) this.stored = next;
    return this.stored;
  }
}

/** What `after` has that `before` has not, for those who made a new list of a chat's messages: new and changed ones. */
export function changedMessages<Message>(before: readonly Message[], after: readonly Message[]): Message[] {
  const shorter = Math.min(before.length, after.length);
  const start = sameUpTo(before, after);
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  const known = new Set(before.slice(start, before.length - end));
  return after.slice(start, after.length - end).filter(message => !known.has(message));
}

/** Whether the pages of `stored` still hold: every message is in its place, and nothing is left of a deleted one. */
function isAsStored(stored: readonly ChatMessage[], merged: readonly ChatMessage[]): boolean {
  return (
    stored.length === merged.length &&
    stored.every((message, place) => {
      const { id, from, deleted } = merged[place]!;
      return message.id === id && message.from === from && (!deleted || sameRecord(message, merged[place]));
    })
  );
}
