/*
 * Checks that marking a withdrawal twice leaves one unchanged marker, and that the marker does not
 * open under another history key.
 */
import { expect, test } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { hasPendingPersonalWithdrawal, markPendingPersonalWithdrawal } from './withdrawal-markers';

const identity = makeIdentity(randomBytes);
const peer = 'b'.repeat(64);
const id = '1'.repeat(32);

test('a withdrawal is marked once, and only its own profile is believed', async () => {
  expect(await hasPendingPersonalWithdrawal(identity, peer, id)).toBe(false);
  await markPendingPersonalWithdrawal(identity, peer, id);
  const [key] = await keyValueStore.getAllKeys();
  const marker = await keyValueStore.getItem(key!);
  await markPendingPersonalWithdrawal(identity, peer, id);
  // Sealing draws random bytes, so an equal value shows that the second call kept the stored
  // marker.
  expect(await keyValueStore.getItem(key!)).toBe(marker);
  expect(await hasPendingPersonalWithdrawal(identity, peer, id)).toBe(true);

  // The public key stays the same, so the stranger finds the same marker and fails at opening it.
  const stranger = { ...identity, historyKey: makeIdentity(randomBytes).historyKey };
  await expect(hasPendingPersonalWithdrawal(stranger, peer, id)).rejects.toThrow();
  await expect(markPendingPersonalWithdrawal(identity, identity.publicKey, id)).rejects.toThrow(
    'Неверный адрес сообщения.',
  );
});
