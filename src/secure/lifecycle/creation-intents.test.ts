/*
 * Tests how the choice of members for a new group is recorded and later authorizes that group.
 * Anna owns every record, with Boris and Clara as members unless a test passes something else. The
 * ledger is a plain map, so the tests can compare exactly what was stored.
 */
import { expect, test } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { randomBytes } from '@/platform/random';
import {
  readAuthorizedAutomaticGroupIntent,
  recordSecureGroupCreationIntent,
  secureGroupCreationIntentKey,
} from './creation-intents';

const [anna, boris, clara] = [0, 1, 2].map(() => makeIdentity(randomBytes));
const request = { groupId: 'a'.repeat(32), requestId: 'b'.repeat(32), members: [boris!.publicKey, clara!.publicKey] };

function newLedger() {
  const stored = new Map<string, string | null>();
  const change = async (key: string, update: (text: string | null) => string | null) => {
    // `update` runs before `set`, so if it throws, on a mismatch or a failing guard, the map stays
    // as it was.
    stored.set(key, update(stored.get(key) ?? null));
  };
  return { stored, change };
}

const record = (ledger: ReturnType<typeof newLedger>, more: Partial<typeof request> = {}, guard = () => {}) =>
  recordSecureGroupCreationIntent(ledger, anna!, randomBytes, { ...request, ...more }, guard);

test('whom a group was made for is kept once, sealed, and never exchanged', async () => {
  const ledger = newLedger();
  await record(ledger);
  const kept = [...ledger.stored];
  // The same people in another order are the same choice, because accounts are sorted before they
  // are compared.
  await record(ledger, { members: [...request.members].reverse() });
  await expect(record(ledger, { members: [boris!.publicKey] })).rejects.toThrow('Сохранённый выбор участников');
  await expect(record(ledger, { requestId: 'c'.repeat(32) })).rejects.toThrow('Сохранённый выбор участников');
  // The sealed text itself must be unchanged, not only what it holds.
  expect([...ledger.stored]).toEqual(kept);
  expect(kept[0]![1]).not.toContain(boris!.publicKey);
});

test('a choice authorizes the group that it was made for, as long as nothing of that has changed', async () => {
  const { groupId } = request;
  const [own, ...others] = [anna!, boris!, clara!].map(({ publicKey }) => publicKey);
  const ledger = newLedger();
  await record(ledger);
  const text = ledger.stored.get(secureGroupCreationIntentKey(own!, groupId))!;
  const group = { groupId, accounts: [...others, own!], administrators: [own!] };
  const isAuthorized = (more: Partial<typeof group> = {}, sealed: string | null = text, identity = anna!) =>
    readAuthorizedAutomaticGroupIntent(sealed, identity, { ...group, ...more });
  expect(isAuthorized()).toBe(true);
  // In turn: one member missing, a stranger added, a second administrator, another group, another
  // profile's keys, text that can't be decrypted, and no record.
  expect([
    isAuthorized({ accounts: [own!, others[0]!] }),
    isAuthorized({ accounts: [own!, ...others, 'd'.repeat(64)] }),
    isAuthorized({ administrators: [own!, others[0]!] }),
    isAuthorized({ groupId: 'c'.repeat(32) }),
    isAuthorized({}, text, boris!),
    isAuthorized({}, 'damaged'),
    isAuthorized({}, null),
  ]).toEqual(Array(7).fill(false));
});

// In turn: nobody but the owner, the owner named twice, one member named twice, and an id in
// capitals.
test.each([
  [{ members: [] }],
  [{ members: [anna!.publicKey] }],
  [{ members: [boris!.publicKey, boris!.publicKey] }],
  [{ groupId: 'A'.repeat(32) }],
])('a choice that is none is refused (%#)', async more => {
  const ledger = newLedger();
  await expect(record(ledger, more)).rejects.toThrow('Неверный сохранённый выбор участников общего чата.');
  expect(ledger.stored.size).toBe(0);
});

test('a creation that is no longer wanted keeps nothing', async () => {
  const ledger = newLedger();
  let asked = 0;
  const guard = () => {
    // The guard is asked first on entry and then inside the ledger's update, before anything is
    // sealed. Failing the second time shows that the update itself asks.
    if (++asked === 2) throw new Error('Closed');
  };
  await expect(record(ledger, {}, guard)).rejects.toThrow('Closed');
  expect(ledger.stored.size).toBe(0);
});
