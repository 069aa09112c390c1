/*
 * Brings a room up to date with its log at the relay. Each page is checked as a whole, its items
 * go to the engine in order, then the stored cursor moves on, and after that the relay is told how
 * far this device has come. A deferred core takes items in too, but neither acknowledges them nor
 * records a received head.
 */
import { isHex, isIntegerWithin, isOneOf, isRecord } from '@/basics/record-checks';
import type { SecureStreamItem } from './contracts';
import { type CoordinatorCore, cursorOf, isSequence } from './core';
import { demand, SecureConversationError } from './error';

const MOST_PAGES = 32;
const MOST_ITEMS = 32;

type StreamPage = { items: SecureStreamItem[]; through: number; hasMore: boolean };

/**
 * Takes in what the relay has of a room. With `reuseHead` the relay isn't told again what it was told before. An invitation
 * ends it: somebody has to approve that first. Tells whether the room has changed.
 */
export async function syncRoomLocked(core: CoordinatorCore, room: string, reuseHead = false): Promise<boolean> {
  const known = reuseHead ? core.receivedHeads.get(room) : undefined;
  // Forgotten before anything can fail, so that a sync broken off halfway leaves no head that a
  // later call would reuse.
  core.receivedHeads.delete(room);
  await core.drainArchiveLocked();
  const status = await core.device();
  const { instance, device } = status;
  let cursor = cursorOf(status, room);
  let hasChanged = false;
  // At most 32 pages of 32 items, so 1024 items in one call. If more is left after that, the call
  // fails, but the cursor keeps what was reached.
  for (let page = 0; page < MOST_PAGES; page++) {
    const { items, through, hasMore } = await readPage(core, room, device.device, cursor);
    for (const item of items) await takeItem(core, room, item);
    hasChanged ||= items.some(({ kind }) => kind === 'commit');
    if (through > cursor) {
      // Read again, as receiving the items may already have moved the cursor. If it stands at 7
      // and the page goes through 9, only the step from 7 to 9 is stored.
      const reached = cursorOf(await core.device(), room);
      if (through > reached) await core.store.advanceCursor(core.owner, instance, room, reached, through);
    }
    cursor = through;
    if (!core.isDeferred) {
      // The acknowledgement is spared only for the same instance, device and position as last
      // time.
      const isTold = known?.instance === instance && known.device === device.device && known.seq === through;
      if (!isTold) await core.relay.acknowledge(room, device.device, through);
      core.assertOpen();
    }
    if (!hasMore) {
      const head = { instance, device: device.device, seq: through, checkedAt: Date.now() };
      if (!core.isDeferred) core.receivedHeads.set(room, head);
      return hasChanged;
    }
  }
  throw new SecureConversationError('SECURE_STREAM_BACKLOG');
}

async function takeItem(core: CoordinatorCore, room: string, item: SecureStreamItem): Promise<void> {
  // Items before the invitation have been received by now. The invitation itself is neither
  // acknowledged nor passed by the cursor, so it is still there for joinRoom.
  if (item.kind === 'welcome') {
    throw new SecureConversationError('SECURE_INVITATION_APPROVAL_REQUIRED', { room, item });
  }
  const { payload: wire, metadata = null, kind, seq } = item;
  await core.execute({ op: 'receive', conversation: room, wire, metadata, kind }, undefined, { room, seq });
  await core.drainArchiveLocked();
  // Without its mark the room is looked at afresh by progressLifecycleLocked, since the item may
  // have changed its state.
  core.lifecycleEpochs.delete(room);
}

async function readPage(core: CoordinatorCore, room: string, device: string, after: number): Promise<StreamPage> {
  const page = await core.relay.stream(room, device, after);
  core.assertOpen();
  demand(isRecord(page), 'SECURE_INVALID_RELAY');
  if (page.resyncRequired) {
    // The app itself may have taken it in while something is shared from another one.
    const reached = cursorOf(await core.device(), room);
    // Each repetition starts from a strictly higher position, so this can't go round in circles.
    if (reached > after) return readPage(core, room, device, reached);
    throw new SecureConversationError('SECURE_REJOIN_REQUIRED', { room });
  }
  const { items, head, through } = page;
  demand(
    Array.isArray(items) &&
      items.length <= MOST_ITEMS &&
      isIntegerWithin(head, 0) &&
      isIntegerWithin(through, after, head),
    'SECURE_INVALID_RELAY',
  );
  // Numbers must rise but may have gaps. After 4 and through 9, the items 5 and 7 pass, while a
  // second 5 or a 10 makes the whole page invalid before any of it is taken in.
  let last = after;
  for (const item of items as unknown[]) {
    demand(isStreamItem(item) && item.seq > last && item.seq <= through, 'SECURE_INVALID_RELAY');
    last = item.seq;
  }
  return { items, through, hasMore: Boolean(page.hasMore) };
}

function isStreamItem(item: unknown): item is SecureStreamItem {
  return (
    isRecord(item) &&
    isSequence(item.seq) &&
    isHex(item.id, 32) &&
    isHex(item.sender, 64) &&
    isHex(item.device, 32) &&
    isOneOf(item.kind, ['application', 'commit', 'welcome']) &&
    typeof item.payload === 'string'
  );
}
