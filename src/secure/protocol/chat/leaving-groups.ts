import { hex } from '@/core/crypto/codecs';
import { random } from '@/core/crypto/profile/native-profile';
import { statusOf } from '@/net/api/client/request-errors';
import { approveSecureGroupLifecycle } from '../trust/group-lifecycle';
import { readEngineStatus } from './engine-status';
import { secureMessagingSession } from './session';

/**
 * Leaves all secure groups of an account that is about to be deleted. Where it is the only administrator somebody else becomes one:
 * without any, nobody could take it out of the room, and nobody could write there any more. Fails before it leaves any when there is
 * no connection: the account can't be deleted then, and nobody comes back into a secure group.
 */
export async function leaveSecureGroups(owner: string): Promise<void> {
  const status = await readEngineStatus(owner);
  const groups = status?.fences.filter(({ contextKey }) => contextKey.startsWith('g:')) ?? [];
  if (!status?.device || groups.length === 0) return;
  const { client, coordinator } = await secureMessagingSession(owner);
  try {
    await client.secureMessagingPolicy();
  } catch (failure) {
    // The account is gone already, though the phone never heard of it.
    if (statusOf(failure) === 401) return;
    throw failure;
  }
  const { device, instance } = status;
  const leave = async (room: string, groupId: string) => {
    if ((await coordinator.groupLifecycleStatus(room))?.state !== 'active') return;
    const checkpoint = await coordinator.prepareGroupLifecycle(room);
    const id = hex(random(16));
    const approval = approveSecureGroupLifecycle(groupId, id, { action: 'leave' }, checkpoint, device, instance);
    await coordinator.groupLifecycle(room, approval);
  };
  // Nobody is kept from going by a group that can't be left.
  for (const { room, contextKey } of groups) await leave(room, contextKey.slice(2)).catch(() => {});
}
