/*
 * Hands staged items of a room to the endpoint of its open chat, batch by batch, and acknowledges
 * them one at a time. `replays` holds the latest replay under owner and room: the same endpoint
 * object joins it, while another one queues behind it. `run` does nothing unless the engine is
 * ready, not blocked by legacy data and has a fence for the room.
 */
import { leaseChats } from './chat-lease';
import { deliver } from './delivery';
import { endpointKey, hasEndpoint } from './endpoint-registry';
import { readEngineStatus } from './engine-status';
import { stagedArchive } from './journals';
import type { SecureChatEndpoint } from './received-message';

const MOST_BATCHES = 10;

/** The last replay of each room. */
const replays = new Map<string, { readonly endpoint: SecureChatEndpoint; readonly done: Promise<void> }>();

/** Gives a chat what has waited for it, in its order. Two callers for one endpoint share a replay. */
export function replayStaged(owner: string, room: string, endpoint: SecureChatEndpoint): Promise<void> {
  const key = `${owner}:${room}`;
  const last = replays.get(key);
  if (last?.endpoint === endpoint) return last.done;
  // A failed earlier replay doesn't fail this one, but it has to end first, so that two endpoints
  // don't take from the same room at once.
  const before = last?.done.catch(() => {}) ?? Promise.resolve();
  const replay = { endpoint, done: before.then(() => run(owner, room, endpoint)) };
  const forget = () => {
    if (replays.get(key) === replay) replays.delete(key);
  };
  replays.set(key, replay);
  replay.done.then(forget, forget);
  return replay.done;
}

async function run(owner: string, room: string, endpoint: SecureChatEndpoint): Promise<void> {
  const status = await readEngineStatus(owner);
  const fence = status?.fences.find(known => known.room === room);
  if (!status?.ready || status.legacyBlocked || !fence) return;
  const lease = leaseChats(owner);
  await lease.identity();
  const chat = endpointKey(owner, fence.contextKey);
  // Asked around each step and passed on to the calls, because the lease can end or the endpoint
  // can go during an await.
  const guard = () => {
    lease.check();
    if (!hasEndpoint(chat, endpoint)) throw new Error('Диалог закрыт.');
  };
  for (let batch = 0; batch < MOST_BATCHES; batch++) {
    guard();
    const items = await stagedArchive.pending(owner, room, guard);
    if (items.length === 0) return;
    for (const item of items) {
      guard();
      if (item.kind === 'message') await deliver(owner, item.entry, endpoint, guard);
      else await endpoint.published?.(item.id, item.seq, guard);
      guard();
      // Acknowledged after the delivery: if that throws, the item stays unacknowledged.
      await stagedArchive.acknowledge(owner, item.token, guard);
    }
  }
  // Reached after ten batches that all held items; an empty batch returns earlier.
  throw new Error('SECURE_STAGED_ARCHIVE_BACKLOG');
}
