/*
 * Tests the reader of cancellations against a map in memory, with generated keys and sealed
 * records. One reader serves all tests, so what it remembers has to be dropped between them. The
 * variables beside it steer what it sees: `profile` is whose keys are open, `reads` counts the
 * lookups, and `during` runs in the middle of one.
 */
import { beforeEach, expect, test } from 'vitest';
import { digestFile, encodeUtf8 } from '@/core/crypto/codecs';
import { makeIdentity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { randomBytes } from '@/platform/random';
import { createLegacyCancellationReader } from './cancellations';

const identity = makeIdentity(randomBytes);
const { publicKey: owner } = identity;
const cancelKey = `roda.history.v1:${owner}:${'b'.repeat(64)}:vps-relay:read:${'c'.repeat(32)}`;
const record = { v: 3, owner, key: cancelKey, token: 'd'.repeat(64) };

const store = new Map<string, string>();
let profile = identity;
let reads = 0;
let during = () => {};
let sessionChanged = () => {};
const isCancelled = createLegacyCancellationReader({
  identity: async () => profile,
  async read(key) {
    reads++;
    during();
    return store.get(key) ?? null;
  },
  watch: listener => {
    sessionChanged = listener;
  },
});

async function storeRecord(value: unknown): Promise<void> {
  const name = await digestFile(encodeUtf8(cancelKey));
  store.set(`roda.legacy-recovered.v3:${owner}:cancel:${name}`, encryptLocal(value, identity, randomBytes));
}

beforeEach(() => {
  store.clear();
  sessionChanged();
  profile = identity;
  reads = 0;
  during = () => {};
});

test('a cancellation is found as soon as it is stored, and then known until the session changes', async () => {
  expect(await isCancelled(owner, cancelKey)).toBe(false);
  await storeRecord(record);
  expect(await isCancelled(owner, cancelKey)).toBe(true);
  expect(await isCancelled(owner, cancelKey)).toBe(true);
  // Three questions, two reads: the first finds nothing, which isn't remembered, the second finds
  // the record, and the third is answered from memory.
  expect(reads).toBe(2);
  sessionChanged();
  store.clear();
  expect(await isCancelled(owner, cancelKey)).toBe(false);
});

test('nothing is answered for another profile, or one that is left meanwhile', async () => {
  // The first key doesn't contain the owner; the second does, but has 513 characters, one more
  // than the limit.
  for (const key of ['read:1', cancelKey.padEnd(513, '0')]) {
    await expect(isCancelled(owner, key)).rejects.toThrow('Профиль или источник отмены изменился.');
  }
  await expect(isCancelled('b'.repeat(64), cancelKey)).rejects.toThrow('Профиль или источник отмены изменился.');
  expect(reads).toBe(0);
  // Swaps the profile while the record is being read, so the check after the read has to notice.
  during = () => {
    profile = makeIdentity(randomBytes);
  };
  await expect(isCancelled(owner, cancelKey)).rejects.toThrow('Профиль изменился.');
});

test.each([{ key: `${cancelKey}0` }, { more: 1 }, { v: 2 }, { token: 'd' }])(
  'a record with %j is no answer',
  async change => {
    // The record lies under the right name, so it is found and decrypted, and only then refused
    // for its one change.
    await storeRecord({ ...record, ...change });
    await expect(isCancelled(owner, cancelKey)).rejects.toThrow('Повреждена запись отмены старой отправки.');
  },
);
