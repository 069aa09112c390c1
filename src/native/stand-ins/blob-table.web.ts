import { promisifyRequest, type UseStore } from 'idb-keyval';
import { createStore } from '@/platform/database.web';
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

/** Only the keys that are wanted: to list all that come behind them takes a browser a second once there are many photos. */
const rangeOf = (place: typeof textKey, namespace: TableNamespace, prefix: string) =>
  IDBKeyRange.bound(place(namespace, prefix), place(namespace, `${prefix}\uffff`));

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
  keys: (namespace, prefix) =>
    store('readonly', async blobs => {
      const found = await promisifyRequest(blobs.getAllKeys(rangeOf(textKey, namespace, prefix)));
      return (found as [string, string, string][]).map(([, , key]) => key);
    }),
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
      for (const place of [textKey, removedKey]) blobs.delete(rangeOf(place, namespace, prefix));
      await promisifyRequest(blobs.transaction);
    }),
};
