/*
 * Seals the user's choice of members for a new group under the profile's keys, and later tells
 * whether a group still matches it. Writing and reading both go through `parseIntent`, which
 * refuses unsound values and returns one form with sorted accounts, so that two choices can be
 * compared as text. Writing throws on a mismatch, while reading answers false.
 */
import { areDistinct, isExactRecord, isIdentifier } from '@/basics/record-checks';
import { type Identity, sameKeys } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import type { RandomSource } from '@/platform/random';

/** Whom the user chose for a new group: a device makes its secure room for exactly these people. */
type SecureGroupCreationIntent = {
  v: 1;
  owner: string;
  groupId: string;
  requestId: string;
  /** In ascending order, the owner among them. */
  accounts: string[];
  administrators: [string];
};

export type GroupCreationRequest = {
  readonly groupId: string;
  readonly requestId: string;
  /** Without the owner. */
  readonly members: readonly string[];
};

type Ledger = { change(key: string, update: (stored: string | null) => string | null): Promise<void> };

const DAMAGED = 'Неверный сохранённый выбор участников общего чата.';

export function secureGroupCreationIntentKey(owner: string, groupId: string): string {
  if (!isIdentifier(owner, 64) || !isIdentifier(groupId, 32)) throw new Error(DAMAGED);
  return `roda.secure-group-creation.v3:${owner}:${groupId}`;
}

/** Keeps the choice for a group that is about to be created. To repeat the same creation changes nothing. */
export async function recordSecureGroupCreationIntent(
  ledger: Ledger,
  identity: Identity,
  random: RandomSource,
  { groupId, requestId, members }: GroupCreationRequest,
  guard: () => void,
): Promise<void> {
  // A copy, because the passed object could change while the ledger is awaited; `check` compares
  // the two.
  const own = { ...identity };
  const check = () => {
    guard();
    if (!sameKeys(identity, own)) throw new Error('Ключи профиля изменились.');
  };
  guard();
  const owner = own.publicKey;
  // Parsed before the ledger is touched, so a request without members, with a repeated one or with
  // the owner among them fails and leaves no record.
  const intent = parseIntent({
    ...{ v: 1, owner, groupId, requestId },
    accounts: [owner, ...members],
    administrators: [owner],
  });
  await ledger.change(secureGroupCreationIntentKey(owner, groupId), stored => {
    check();
    if (stored === null) return encryptLocal(intent, own, random);
    // Equal text means an equal choice, since `parseIntent` sets the fields in a fixed order and
    // sorts the accounts. `requestId` counts as well: another request for the same group is
    // refused.
    if (JSON.stringify(parseIntent(decryptLocal(stored, own))) !== JSON.stringify(intent)) {
      throw new Error('Сохранённый выбор участников изменился.');
    }
    return stored;
  });
  // The profile may have changed during the write. The caller then gets an error although the
  // record is already kept.
  check();
}

/** Whether a group is still exactly what the user chose on this device. What can't be read authorizes nothing. */
export function readAuthorizedAutomaticGroupIntent(
  stored: string | null,
  identity: Identity,
  group: { groupId: string; accounts: readonly string[]; administrators: readonly string[] },
): boolean {
  if (stored === null) return false;
  try {
    const { owner, groupId, accounts } = parseIntent(decryptLocal(stored, identity));
    // The kept accounts are sorted already, so only those of the group need it. The joined
    // administrators equal the owner only if there is no second one.
    return (
      owner === identity.publicKey &&
      groupId === group.groupId &&
      accounts.join() === [...group.accounts].sort().join() &&
      group.administrators.join() === owner
    );
  } catch {
    return false;
  }
}

function parseIntent(value: unknown): SecureGroupCreationIntent {
  if (!isExactRecord(value, ['v', 'owner', 'groupId', 'requestId', 'accounts', 'administrators'])) {
    throw new Error(DAMAGED);
  }
  const { v, owner, groupId, requestId, accounts, administrators } = value;
  // The order matters: `Array.isArray` has to come before `length` and `every`, which can't be
  // relied on for other values. Two accounts are the least: the owner and one more.
  const isSound =
    v === 1 &&
    isIdentifier(owner, 64) &&
    isIdentifier(groupId, 32) &&
    isIdentifier(requestId, 32) &&
    Array.isArray(accounts) &&
    accounts.length >= 2 &&
    accounts.every(account => isIdentifier(account, 64)) &&
    areDistinct(accounts) &&
    accounts.includes(owner) &&
    Array.isArray(administrators) &&
    administrators.length === 1 &&
    administrators[0] === owner;
  if (!isSound) throw new Error(DAMAGED);
  return { v, owner, groupId, requestId, accounts: [...accounts].sort(), administrators: [owner] };
}
