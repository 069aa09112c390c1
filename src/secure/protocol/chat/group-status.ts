import { isIdentifier } from '@/basics/record-checks';
import { sameKeys } from '@/core/crypto/identity';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { requireSignedIn } from '@/net/api/access/session';
import type { SecureLifecycleStatus } from '../records/public-state';
import { readEngineStatus } from './active-rule';
import { chatFailure } from './target';

const MOST_GROUPS = 10_000;

/** How far a secure group's leaving or closing has come; nothing for an ordinary group. */
export async function secureGroupLifecycleStatus(
  owner: string,
  groupId: string,
): Promise<SecureLifecycleStatus | undefined> {
  return (await secureGroupLifecycleStatuses(owner, [groupId])).get(groupId);
}

/** The same for many groups at once. Ordinary ones are left out. */
export async function secureGroupLifecycleStatuses(
  owner: string,
  groupIds: readonly string[],
): Promise<Map<string, SecureLifecycleStatus>> {
  const isSound = groupIds.length <= MOST_GROUPS && groupIds.every(groupId => isIdentifier(groupId, 32));
  if (!isIdentifier(owner, 64) || !isSound) throw chatFailure();
  const status = await readStatusOfOpenProfile(owner);
  const secure = new Set(status?.fences.map(({ contextKey }) => contextKey));
  // The relay isn't reached from here yet, so nothing is known of a secure group.
  if (groupIds.some(groupId => secure.has(`g:${groupId}`))) throw chatFailure();
  return new Map();
}

export async function hasSecureGroupChats(owner: string): Promise<boolean> {
  const status = await readEngineStatus(owner);
  return status?.fences.some(({ contextKey }) => contextKey.startsWith('g:')) ?? false;
}

async function readStatusOfOpenProfile(owner: string): Promise<SecureMessagingStatus | null> {
  const identity = async () => {
    requireSignedIn();
    const current = await getIdentity();
    requireSignedIn();
    if (current.publicKey !== owner) throw new Error('Профиль изменился. Откройте чат снова.');
    return current;
  };
  const before = await identity();
  const status = await readEngineStatus(owner);
  const now = await identity();
  if (!sameKeys(now, before)) throw new Error('Ключи профиля изменились. Откройте чат снова.');
  return status;
}
