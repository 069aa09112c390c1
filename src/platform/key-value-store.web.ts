import { promisifyRequest } from 'idb-keyval';
import { createListeners } from '@/basics/listeners';
import { openTable } from './database.web';
import { stored } from './full-disk';
import type { KeyValueChange, KeyValueStore } from './key-value-store';
import { allWrites, type KeyListeners } from './key-value-writes';

// IndexedDB, since localStorage ends at 5 MB in all.
const database = openTable('rivu-store', 'values');

// A tab that takes the profile over hears of what the one before it still writes.
const listeners: KeyListeners = createListeners();
const tabs = new BroadcastChannel('rivu-store');
tabs.onmessage = ({ data }) => {
  forget(data);
  listeners.notify(data);
};

/**
 * What was read last. The app asks for the same few records again and again, a hundred times while it starts, and each
 * transaction takes the browser far longer than the text in it.
 */
const known = new Map<string, string | null>();
const MOST_KNOWN = 200;
const LONGEST_KNOWN = 10_000;
/** Rises with each change: a reading that it has overtaken tells nothing about the present. */
let revision = 0;

function forget(keys: readonly string[]): void {
  revision++;
  for (const key of keys) known.delete(key);
}

function remember(texts: readonly [string, string | null][]): void {
  if (known.size > MOST_KNOWN) known.clear();
  for (const [key, text] of texts) if ((text?.length ?? 0) <= LONGEST_KNOWN) known.set(key, text);
}

/**
 * Chromium makes a file of each value of over 64 KB, which takes several times as long. So a longer text lies in pieces
 * under `[key, place]`, and their number under its key. Characters may take two bytes.
 */
const PIECE_LENGTH = 32_000;

const isLong = (text: string | null) => text !== null && text.length > PIECE_LENGTH;

const rangeOfPieces = (key: string) => IDBKeyRange.bound([key], [key, []]);
const rangeOf = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`);
/** Without the keys of pieces. */
const ALL = IDBKeyRange.upperBound([], true);

const readValue = (values: IDBObjectStore, key: string) =>
  promisifyRequest<string | number | undefined>(values.get(key));

const readPieces = async (values: IDBObjectStore, key: string) =>
  (await promisifyRequest<string[]>(values.getAll(rangeOfPieces(key)))).join('');

async function read(values: IDBObjectStore, key: string): Promise<string | null> {
  const value = await readValue(values, key);
  return typeof value === 'number' ? readPieces(values, key) : (value ?? null);
}

/** Whether a text was stored when this was called: changes may be asked for right behind it. */
async function isStored(values: IDBObjectStore, [key, text]: KeyValueChange): Promise<boolean> {
  const pieces = isLong(text) ? readPieces(values, key) : undefined;
  const value = await readValue(values, key);
  return typeof value === 'number' ? (await pieces) === text : (value ?? null) === text;
}

function write(values: IDBObjectStore, [key, text]: KeyValueChange): void {
  values.delete(rangeOfPieces(key));
  if (text === null) {
    values.delete(key);
  } else if (!isLong(text)) {
    values.put(text, key);
  } else {
    const count = Math.ceil(text.length / PIECE_LENGTH);
    values.put(count, key);
    for (let place = 0; place < count; place++) {
      values.put(text.slice(place * PIECE_LENGTH, (place + 1) * PIECE_LENGTH), [key, place]);
    }
  }
}

const getKeys = (range: IDBKeyRange) =>
  database('readonly', async values => (await promisifyRequest(values.getAllKeys(range))) as string[]);

async function multiGet(wanted: readonly string[]): Promise<[string, string | null][]> {
  const texts = wanted.map(key => [key, known.get(key)] as const);
  if (texts.every((entry): entry is [string, string | null] => entry[1] !== undefined)) return texts;
  const before = revision;
  const found = await database('readonly', values =>
    Promise.all(wanted.map(async key => [key, await read(values, key)] as [string, string | null])),
  );
  if (before === revision) remember(found);
  return found;
}

/** A browser says that a change is over long before it is on the disk. One that insists on that takes all earlier ones along. */
const flush = () =>
  database('readonly', async ({ name, transaction: { db } }) => {
    const values = db.transaction(name, 'readwrite', { durability: 'strict' }).objectStore(name);
    // No text can have this key, and `getAllKeys` doesn't list it.
    values.put(0, []);
    values.transaction.commit();
    await promisifyRequest(values.transaction);
  });

export const keyValueStore: KeyValueStore = {
  getItem: async key => (await multiGet([key]))[0]![1],
  multiGet,
  getAllKeys: () => getKeys(ALL),
  getKeys: prefix => getKeys(rangeOf(prefix)),
  flush: () => flush().catch(() => {}),
  ...allWrites((changes, condition) => {
    forget(changes.map(([key]) => key));
    const written = database('readwrite', async values => {
      // Asked for before the changes and looked at behind them: so it takes no time of its own.
      const holds = condition && isStored(values, condition);
      for (const change of changes) write(values, change);
      if (!condition) {
        // What is written as the page goes can't wait for it.
        values.transaction.commit();
      } else if (!(await holds)) {
        values.transaction.abort();
        return false;
      }
      await promisifyRequest(values.transaction);
      return true;
    });
    return stored(written).finally(() => tabs.postMessage(changes.map(([key]) => key)));
  }, listeners),
};
