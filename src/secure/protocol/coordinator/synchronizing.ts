import type { SecureRoomState } from '@/native/secure-engine/records';
import type { ReadySecureStatus, SecureRelayRoom } from './contracts';
import { type CoordinatorCore, cursorOf } from './core';
import { SecureConversationError } from './error';
import { flushLocked } from './flush';
import { progressLifecycleLocked } from './lifecycle-progress';
import { relayRooms } from './room-directory';
import { syncRoomLocked } from './room-sync';

/** A quiet room is believed to be as it was for so long. */
const QUIET_MS = 30_000;

/** These concern one room, which somebody has to join anew or approve. */
const OF_ONE_ROOM = ['SECURE_REJOIN_REQUIRED', 'SECURE_INVITATION_APPROVAL_REQUIRED', 'SECURE_STREAM_BACKLOG'];

/** Receives what all rooms have, those with news first, and sends what waits. */
export async function synchronizeRooms(core: CoordinatorCore): Promise<void> {
  await core.drainArchiveLocked();
  // What can't leave keeps nothing from coming in. The last step tries again, and tells.
  await flushLocked(core).catch(() => core.assertOpen());
  const status = await core.device();
  const relay = new Map((await relayRooms(core, status)).map(room => [room.id, room]));
  const hasNews = ({ conversation }: SecureRoomState) =>
    (relay.get(conversation)?.lastSeq ?? 0) > cursorOf(status, conversation);
  const rooms = (await core.groups()).filter(
    ({ active, lifecycle }) => active || lifecycle?.state === 'leaving' || lifecycle?.state === 'closing',
  );
  let failure: unknown;
  for (const room of [...rooms.filter(hasNews), ...rooms.filter(room => !hasNews(room))]) {
    const { conversation } = room;
    if (isQuiet(core, status, room, relay.get(conversation))) continue;
    try {
      await syncRoomLocked(core, conversation);
    } catch (error) {
      core.assertOpen();
      if (core.deliveryBlocks.has(conversation)) continue;
      if (!(error instanceof SecureConversationError && OF_ONE_ROOM.includes(error.code))) throw error;
      failure ??= error;
    }
  }
  await progressLifecycleLocked(core);
  await flushLocked(core);
  if (failure) throw failure;
}

/** Nothing can have happened in the room since it was looked at, and that was a moment ago. */
function isQuiet(
  { isDeferred, receivedHeads }: CoordinatorCore,
  status: ReadySecureStatus,
  { conversation, active, pendingCommit, lifecycle, epoch }: SecureRoomState,
  relay: SecureRelayRoom | undefined,
): boolean {
  const head = receivedHeads.get(conversation);
  const seq = cursorOf(status, conversation);
  if (isDeferred || !head || !relay || !active || pendingCommit) return false;
  const age = Date.now() - head.checkedAt;
  return (
    (lifecycle?.state ?? 'active') === 'active' &&
    relay.leftSeq === null &&
    relay.epoch === epoch &&
    relay.lastSeq === seq &&
    head.seq === seq &&
    head.instance === status.instance &&
    head.device === status.device.device &&
    age >= 0 &&
    age < QUIET_MS
  );
}
