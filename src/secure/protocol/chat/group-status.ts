import { isIdentifier } from '@/basics/record-checks';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import type { SecureLifecycleStatus } from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { readEngineStatus } from './active-rule';
import { chatFailure } from './target';

const MOST_GROUPS = 10_000;
const PROFILE_CHANGED = 'Профиль изменился. Откройте чат снова.';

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
  const profile = leaseProfile(PROFILE_CHANGED);
  if ((await profile.identity()).publicKey !== owner) throw new Error(PROFILE_CHANGED);
  return profile.wait(readEngineStatus(owner));
}
