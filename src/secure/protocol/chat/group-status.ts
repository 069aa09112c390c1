/*
 * Finds out which groups of a profile are secure and how far their leaving or closing has come.
 * The engine's fences name a group's context as `g:` and its id, and lead to its room, by which
 * the coordinator's statuses are looked up. A session is opened only if at least one of the groups
 * asked for has a fence.
 */
import { isIdentifier } from '@/basics/record-checks';
import type { SecureLifecycleStatus } from '@/native/secure-engine/records';
import { leaseChats } from './chat-lease';
import { readEngineStatus } from './engine-status';
import { secureMessagingSession } from './session';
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
  // One malformed id fails the whole call before the engine is asked. An empty list passes and
  // gives an empty map.
  const isSound = groupIds.length <= MOST_GROUPS && groupIds.every(groupId => isIdentifier(groupId, 32));
  if (!isIdentifier(owner, 64) || !isSound) throw chatFailure();
  const status = await readEngineStatus(owner);
  const rooms = new Map(status?.fences.map(({ contextKey, room }) => [contextKey, room]));
  if (!groupIds.some(groupId => rooms.has(`g:${groupId}`))) return new Map();
  const lease = leaseChats(owner);
  const { coordinator } = await lease.wait(secureMessagingSession(owner));
  const statuses = await lease.wait(coordinator.groupLifecycleStatuses());
  return new Map(
    groupIds.flatMap(groupId => {
      const lifecycle = statuses[rooms.get(`g:${groupId}`) ?? ''];
      return lifecycle ? [[groupId, lifecycle]] : [];
    }),
  );
}

export async function hasSecureGroupChats(owner: string): Promise<boolean> {
  const status = await readEngineStatus(owner);
  // Without a status the answer is `false`, not an error.
  return status?.fences.some(({ contextKey }) => contextKey.startsWith('g:')) ?? false;
}
