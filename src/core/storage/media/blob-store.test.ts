/*
 * Drives the migrating blob store with an in-memory table as the device and the in-memory
 * key-value store as the place of older values. A test puts a value into `old`, works through
 * `blobs`, and then looks at both sides to see where the value ended up. `blobs` has no guard for
 * removed contacts; the last test uses the guarded stores. The stores are made once on import and
 * keep their queues between tests, while the table and module below them are replaced before each.
 */
import { beforeEach, expect, test } from 'vitest';
import { setPairState } from '@/core/storage/history/pair-state';
import { provideNativeModule } from '@/native/find-module.memory';
import type { BlobStoreModule } from '@/native/media-module';
import { createBlobStore } from '@/native/stand-ins/blob-store';
import { createMemoryBlobTable } from '@/native/stand-ins/blob-table.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { attachmentBlobs, nativeBlobAdapter, nativeLocalBlobs, voiceBlobs } from './blob-store';

/**
 * The owner must be 64 hex digits: the legacy source shows only keys of that form and would hide
 * all others.
 */
const owner = 'a'.repeat(64);
const peer = 'c'.repeat(64);
const id = '1'.repeat(32);
const key = `file:${owner}:${peer}:peer:${id}:part:0`;
const blobs = nativeBlobAdapter('attachment');
const old = keyValueStore.entries;

let table = createMemoryBlobTable();
let module: Required<BlobStoreModule>;
/**
 * Looks into the table directly, since `blobs.get` would itself move an old value.
 */
const stored = () => table.held.get(`attachment ${key}`) ?? null;

beforeEach(() => {
  old.clear();
  keyValueStore.beforeWrite = undefined;
  table = createMemoryBlobTable();
  module = createBlobStore(table);
  // The store asks for the module on each call, so a replacement takes effect at once, even in the
  // middle of a test.
  provideNativeModule('ZidaZiver', module);
});

test('a value of an older version moves on its first use, and a removed one stays away', async () => {
  old.set(key, 'old');
  // Listing merges both places without moving anything; the `get` after it does the move.
  expect(await blobs.keys('file:')).toEqual([key]);
  expect(await blobs.get(key)).toBe('old');
  expect([stored(), old.size]).toEqual(['old', 0]);

  await blobs.remove(key);
  // The device remembers the removal, so the import answers 'removed' and the returning copy is
  // deleted. A new value may still be written under the key.
  old.set(key, 'back again');
  expect(await blobs.get(key)).toBeNull();
  expect(old.size).toBe(0);
  expect(await blobs.getOrSet(key, 'new')).toBe('new');

  // Two different values: the stored one wins and the legacy copy stays until `finalizeLegacyCopy`
  // is given both texts as they are.
  old.set(key, 'differs');
  expect(await blobs.migrateLegacy(key)).toEqual({ kind: 'conflict', value: 'new', legacyRemoved: false });
  expect(await blobs.getOrSet(key, 'newer')).toBe('new');
  expect(await blobs.finalizeLegacyCopy(key, 'differs', 'new')).toBe(true);
  expect(old.size).toBe(0);
});

test('what never was there leaves nothing behind when it is removed', async () => {
  // This key begins with `key`, so a search by prefix finds it. Only the exact comparison shows
  // that `key` itself is absent and needs no record of a removal.
  await blobs.set(`${key}0`, 'another part');
  await blobs.remove(key);
  expect([...table.held.keys()]).toEqual([`attachment ${key}0`]);
});

test('an old value is there, whole and once, whichever write of its move is the last', async () => {
  // A failed import leaves the value only in the old place, a failed `removeItem` leaves it in
  // both, and null lets the move finish.
  for (const failing of ['localBlobImport', 'removeItem', null]) {
    table.held.clear();
    old.set(key, 'old');
    keyValueStore.beforeWrite = () => {
      if (failing === 'removeItem') throw new Error('killed');
    };
    provideNativeModule('ZidaZiver', {
      ...module,
      ...(failing === 'localBlobImport' && { localBlobImport: () => Promise.reject(new Error('killed')) }),
    });
    await blobs.get(key).catch(() => {});
    keyValueStore.beforeWrite = undefined;
    provideNativeModule('ZidaZiver', module);
    expect(await blobs.keys('')).toEqual([key]);
    expect(await blobs.get(key)).toBe('old');
    // When both copies exist, `get` returns the stored one and doesn't touch the old one, so the
    // move has to be run again to clear it.
    await blobs.migrateLegacy(key);
    expect([stored(), old.size]).toEqual(['old', 0]);
  }
});

test('an old value that changes during its move is kept', async () => {
  old.set(key, 'old');
  provideNativeModule('ZidaZiver', {
    ...module,
    localBlobImport: async (...call: Parameters<BlobStoreModule['localBlobImport']>) => {
      const answer = await module.localBlobImport(...call);
      // Falls between the import and the deletion. The old copy is read again before it is
      // deleted, and 'changed' is no longer the 'old' that was imported.
      old.set(key, 'changed');
      return answer;
    },
  });
  expect(await blobs.migrateLegacy(key)).toEqual({ kind: 'moved', value: 'old', legacyRemoved: false });
  expect(old.get(key)).toBe('changed');
});

test('the ledger of an archive stays in the key-value store', async () => {
  const ledger = `roda.secure-staged.v3:${owner}:index`;
  old.set(ledger, 'ledger').set(`roda.secure-staged.v3:${owner}:payload:${peer}`, 'blob');
  expect(await blobs.legacyKeys()).toEqual([`roda.secure-staged.v3:${owner}:payload:${peer}`]);
  // The ledger is in the key-value store, but the blob store doesn't own its key and so reports
  // nothing.
  expect(await blobs.get(ledger)).toBeNull();
  await blobs.removePrefix(`roda.secure-staged.v3:${owner}:`);
  expect([...old]).toEqual([[ledger, 'ledger']]);
});

test('a removal by prefix takes all that was begun before it, and nothing after it', async () => {
  const other = key.replace(/0$/, '1');
  old.set(other, 'old');
  // None of the three is awaited here, so the order of the calls decides: the removal waits for
  // 'before', and 'after' waits for the removal.
  const before = blobs.set(key, 'before');
  const removal = blobs.removePrefix('file:');
  const after = blobs.set(other, 'after');
  expect(await blobs.keys('')).toEqual([other]);
  await Promise.all([before, removal, after]);
  expect([stored(), await blobs.get(other), old.size]).toEqual([null, 'after', 0]);
});

test('a failed write does not stop the next one on its key', async () => {
  const failing = { ...module, localBlobSetVerified: () => Promise.reject(new Error('full')) };
  provideNativeModule('ZidaZiver', failing);
  const first = blobs.set(key, 'one');
  await expect(first).rejects.toThrow('full');
  provideNativeModule('ZidaZiver', module);
  await blobs.set(key, 'two');
  // 'one' was never stored, so the comparison fails and 'two' stays.
  expect(await blobs.replaceIfUnchanged(key, 'one', 'three')).toBe(false);
  expect(await blobs.replaceIfUnchanged(key, 'two', 'three')).toBe(true);
  expect(stored()).toBe('three');
});

// Each change breaks one rule of a receipt: no extra fields, the ticket of this very write (they
// count from 1), the length in UTF-16 units, the right namespace. 'Привет' has 6 units but 12
// bytes in UTF-8.
test.each([
  { more: 1 },
  { ticket: 'write-0' },
  { utf16Length: new TextEncoder().encode('Привет').length },
  { namespace: 'voice' },
])('a write whose receipt has %j counts as failed', async change => {
  const lying = (receipt: object) => ({ ...receipt, ...change });
  provideNativeModule('ZidaZiver', {
    ...module,
    localBlobSetVerified: async (...call: Parameters<typeof module.localBlobSetVerified>) =>
      lying(await module.localBlobSetVerified(...call)),
    localBlobGetOrSetVerified: async (...call: Parameters<typeof module.localBlobGetOrSetVerified>) =>
      lying(await module.localBlobGetOrSetVerified(...call)),
  });
  await expect(blobs.set(key, 'Привет')).rejects.toThrow('Не удалось проверить сохранённый файл.');
  await expect(blobs.getOrSet(key, 'Привет')).rejects.toThrow('Не удалось проверить сохранённый файл.');
});

test('a device without receipts proves its writes by reading them back', async () => {
  const plain = { ...module, localBlobSetVerified: undefined, localBlobGetOrSetVerified: undefined };
  provideNativeModule('ZidaZiver', plain);
  await blobs.set(key, 'one');
  expect(await blobs.getOrSet(key, 'two')).toBe('one');
  // The write goes through, but reading back gives 'cut', so it can't be proved.
  provideNativeModule('ZidaZiver', { ...plain, localBlobGet: async () => 'cut' });
  await expect(blobs.set(key, 'three')).rejects.toThrow('Исходные данные сохранены.');
  await expect(nativeLocalBlobs('stage').getOrSetVerified(key, 'three')).rejects.toThrow('Исходные данные сохранены.');
});

test('a write for a contact who is removed meanwhile is undone; a group file has no contact', async () => {
  const epoch = '2'.repeat(32);
  await setPairState(owner, peer, { epoch, active: true, cleaned: true });
  const voice = `${owner}:${peer}:peer:${id}`;
  await voiceBlobs.set(voice, 'x');
  // Not awaited, so the contact is removed while the write is under way; the guard then deletes
  // what was written and fails.
  const write = attachmentBlobs.getOrSet(key, 'x');
  await setPairState(owner, peer, { epoch, active: false, cleaned: false });
  await expect(write).rejects.toThrow('Контакт удалён.');
  await expect(voiceBlobs.set(voice, 'y')).rejects.toThrow('Контакт удалён.');
  expect(stored()).toBeNull();
  // The peer's key occurs in it, yet no contact is found for a group file, so the write passes.
  await attachmentBlobs.set(`group-file:${owner}:${id}:${id}:${peer}:${id}:voice`, 'x');
  // Without a prefix only keys from `file:` on are listed, which leaves the group file out.
  expect(await attachmentBlobs.keys()).toEqual([]);
});
