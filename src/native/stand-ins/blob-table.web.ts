import { createStore, promisifyRequest, type UseStore } from 'idb-keyval';
import { stored } from '@/platform/full-disk';
import type { BlobTable, HeldBlob, TableNamespace } from './blob-table';

let opened: UseStore | undefined;
const store: UseStore = (mode, work) => {
  opened ??= createStore('rivu-blobs', 'blobs');
  return stored(opened(mode, work));
};

// Texts and marks of removed keys stand apart, so that listing keys loads no text.
const textKey = (namespace: TableNamespace, key: string) => ['text', namespace, key];
const removedKey = (namespace: TableNamespace, key: string) => ['removed', namespace, key];

async function keysWithPrefix(
  blobs: IDBObjectStore,
  place: typeof textKey,
  namespace: TableNamespace,
  prefix: string,
): Promise<string[]> {
  const [kind] = place(namespace, prefix);
  const range = IDBKeyRange.bound(place(namespace, prefix), [kind, namespace, []], false, true);
  const found = await promisifyRequest(blobs.getAllKeys(range));
  const keys = (found as [string, string, string][]).map(([, , key]) => key);
  const end = keys.findIndex(key => !key.startsWith(prefix));
  return end < 0 ? keys : keys.slice(0, end);
}

function put(blobs: IDBObjectStore, namespace: TableNamespace, key: string, text: string | null): void {
  if (text === null) {
    blobs.delete(textKey(namespace, key));
    blobs.put(true, removedKey(namespace, key));
  } else {
    blobs.delete(removedKey(namespace, key));
    blobs.put(text, textKey(namespace, key));
  }
}

export const blobTable: BlobTable = {
  get: (namespace, key) =>
    store('readonly', async blobs => {
      const text = await promisifyRequest<unknown>(blobs.get(textKey(namespace, key)));
      return typeof text === 'string' ? text : null;
    }),
  keys: (namespace, prefix) => store('readonly', blobs => keysWithPrefix(blobs, textKey, namespace, prefix)),
  put: (namespace, key, text) =>
    store('readwrite', async blobs => {
      put(blobs, namespace, key, text);
      await promisifyRequest(blobs.transaction);
    }),
  change: (namespace, key, decide) =>
    store('readwrite', async blobs => {
      const [text, removed] = await Promise.all([
        promisifyRequest<unknown>(blobs.get(textKey(namespace, key))),
        promisifyRequest(blobs.count(removedKey(namespace, key))),
      ]);
      const held: HeldBlob =
        typeof text === 'string' ? { kind: 'value', value: text } : { kind: removed > 0 ? 'removed' : 'absent' };
      const { write, answer } = decide(held);
      if (write !== undefined) put(blobs, namespace, key, write);
      await promisifyRequest(blobs.transaction);
      return answer;
    }),
  write: (namespace, changes, [known, text]) =>
    store('readonly', async ({ name, transaction: { db } }) => {
      // Finished only on the disk itself: a computer that loses its power must not forget which keys were used.
      const blobs = db.transaction(name, 'readwrite', { durability: 'strict' }).objectStore(name);
      if ((await promisifyRequest<unknown>(blobs.get(textKey(namespace, known)))) !== text) return false;
      for (const [key, value] of changes) {
        blobs.delete(removedKey(namespace, key));
        if (value === null) blobs.delete(textKey(namespace, key));
        else blobs.put(value, textKey(namespace, key));
      }
      await promisifyRequest(blobs.transaction);
      return true;
    }),
  removePrefix: (namespace, prefix) =>
    store('readwrite', async blobs => {
      for (const place of [textKey, removedKey]) {
        for (const key of await keysWithPrefix(blobs, place, namespace, prefix)) blobs.delete(place(namespace, key));
      }
      await promisifyRequest(blobs.transaction);
    }),
};
