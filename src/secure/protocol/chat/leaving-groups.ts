import { hex } from '@/core/crypto/codecs';
import { random } from '@/core/crypto/profile/native-profile';
import { approveSecureGroupLifecycle } from '../trust/group-lifecycle';
import { readEngineStatus } from './engine-status';
import { secureMessagingSession } from './session';

/**
 * Leaves all secure groups of an account that is about to be deleted. Where it is the only administrator somebody else becomes one:
 * without any, nobody could take it out of the room, and nobody could write there any more.
 */
export async function leaveSecureGroups(owner: string): Promise<void> {
  const status = await readEngineStatus(owner);
  const groups = status?.fences.filter(({ contextKey }) => contextKey.startsWith('g:')) ?? [];
  if (!status?.device || groups.length === 0) return;
  const { coordinator } = await secureMessagingSession(owner);
  for (const { room, contextKey } of groups) {
    const { state } = (await coordinator.groupLifecycleStatus(room)) ?? {};
    if (state !== 'active') continue;
    const checkpoint = await coordinator.prepareGroupLifecycle(room);
    const id = hex(random(16));
    const [groupId, change] = [contextKey.slice(2), { action: 'leave' } as const];
    const approval = approveSecureGroupLifecycle(groupId, id, change, checkpoint, status.device, status.instance);
    await coordinator.groupLifecycle(room, approval);
  }
}
