/*
 * Runs the legacy inbox journal against in-memory stores: the sealed index goes through the ledger
 * into the memory key-value store, while sealed blobs land in a plain Map that can be made to
 * fail. The journal object is built once and shared, so the hook empties both stores and resets
 * the failure switch before each test. The tests cover interruption and repetition, then the
 * verdict on wholeness with its refusals, and last the size limit.
 */
import { beforeEach, expect, test } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import {
  createLegacySecureRecovery,
  type LegacyRecoveryFile,
  type LegacyRecoveryIndex,
  type LegacyRecoveryScope,
  legacyRecoveryPrefix,
} from './legacy-inbox-review';

const identity = makeIdentity(randomBytes);
const owner = identity.publicKey;
const scope: LegacyRecoveryScope = { kind: 'peer', peer: 'b'.repeat(64) };
const item = { id: 'c'.repeat(32), kind: 'message', ciphertext: 'ab' };
/**
 * The defaults sit at the edge of what the parser takes: 48 hex digits of nonce and 32 of
 * ciphertext, the shortest allowed.
 */
const box = (index: number, nonce = 'a'.repeat(48)) => ({ index, nonce, ciphertext: 'a'.repeat(32) });
const file = (parts: number, boxes = [box(0), box(1)]): LegacyRecoveryFile => ({ parts, complete: true, boxes });

const blobs = new Map<string, string>();
let isFull = false;
const review = createLegacySecureRecovery({
  ledger: socialLetterStorage,
  blobs: {
    get: async key => blobs.get(key) ?? null,
    remove: async key => void blobs.delete(key),
    // Keeps the first value under a key, which is how a repeated retain finds its earlier blobs.
    async getOrSet(key, value) {
      if (isFull) throw new Error('The disk is full');
      if (!blobs.has(key)) blobs.set(key, value);
      return blobs.get(key)!;
    },
  },
  identity: async () => identity,
  random: randomBytes,
});

beforeEach(() => {
  keyValueStore.entries.clear();
  blobs.clear();
  isFull = false;
});

test('an item is kept once however often it comes, also when the first time was interrupted', async () => {
  isFull = true;
  await expect(review.retain(owner, scope, 'live', item)).rejects.toThrow('The disk is full');
  // The row was reserved before the blob failed, but it isn't ready, so it doesn't count.
  expect(await review.count(owner)).toBe(0);
  isFull = false;
  for (let time = 0; time < 2; time++) {
    expect(await review.retain(owner, scope, 'live', item)).toEqual({ complete: false });
  }
  // The epoch goes into the token, so this is a second item: two rows, and two payload blobs, as
  // neither has a file.
  await review.retain(owner, { ...scope, epoch: 'd'.repeat(32) }, 'live', item);
  expect([await review.count(owner), blobs.size]).toEqual([2, 2]);
  expect([...blobs.values(), ...keyValueStore.entries.values()].some(text => text.includes(item.id))).toBe(false);
});

// A boolean is the expected `complete`, a string is part of the error. In the last row the text
// alone fills the limit of 8,388,608 and the JSON around it goes over.
test.each<[object, LegacyRecoveryFile | undefined, boolean | string]>([
  [item, file(2), true],
  [item, file(2, [box(0)]), false],
  [item, file(0, []), true],
  [{ ...item, kind: 'attachment' }, file(0, []), false],
  [{ file: { parts: 2, pending: true } }, file(2), false],
  [{ file: { parts: 81 } }, undefined, 'Не удалось сохранить'],
  [{ file: { parts: 3 } }, file(2), 'Не удалось сохранить'],
  [item, file(1), 'Не удалось сохранить'],
  [item, file(2, [box(0), box(0)]), 'Не удалось сохранить'],
  [item, file(2, [box(0, 'A'.repeat(48))]), 'Не удалось сохранить'],
  [{ text: 'a'.repeat(8_388_608) }, undefined, 'Не удалось сохранить'],
])('what counts as whole, and what is refused (%#)', async (raw, held, expected) => {
  const kept = review.retain(owner, scope, 'archive', raw, held);
  if (typeof expected === 'string') await expect(kept).rejects.toThrow(expected);
  else expect(await kept).toEqual({ complete: expected });
});

test('a full archive takes nothing more, but knows what it has', async () => {
  await review.retain(owner, scope, 'live', item);
  const key = `${legacyRecoveryPrefix(owner)}:index`;
  const { rows } = decryptLocal(keyValueStore.entries.get(key)!, identity) as LegacyRecoveryIndex;
  // A made-up second row brings the total to exactly 33,554,432, which the index still accepts.
  const others = { ...rows[0]!, token: 'e'.repeat(64), bytes: 33_554_432 - rows[0]!.bytes };
  keyValueStore.entries.set(key, encryptLocal({ v: 3, rows: [...rows, others] }, identity, randomBytes));
  // The other lane gives another token, so this needs a new row and there is no room for it.
  await expect(review.retain(owner, scope, 'archive', item)).rejects.toThrow('заполнен');
  await review.retain(owner, scope, 'live', item);
  expect(await review.count(owner)).toBe(2);
});
