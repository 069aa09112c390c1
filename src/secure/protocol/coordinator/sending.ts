import { isHex, isIntegerWithin } from '@/basics/record-checks';
import { encodeMediaBase64, encodeUtf8 } from '@/core/crypto/codecs';
import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import type { SecurePolicyCheckpoint } from '@/native/secure-engine/records';
import { secureCanonical } from '../records/canonical-json';
import { asCheckpoint, type CoordinatorCore } from './core';
import { demand, SecureConversationError } from './error';
import { flushLocked } from './flush';
import { syncRoomLocked } from './room-sync';

const LONGEST_PAYLOAD = 786_432;
/** After so many messages a device renews its keys in a room. */
const MOST_BETWEEN_UPDATES = 64;
const MOST_TRIES = 4;

/** Sends and receives what waits, and makes sure that the room takes new work. */
export async function prepareRoom(core: CoordinatorCore, room: string, reuseHead = false): Promise<void> {
  await flushLocked(core);
  core.assertDeliveryReady(room);
  // The engine may have an answer to what has come in.
  if (await syncRoomLocked(core, room, reuseHead)) await flushLocked(core);
}

export async function sendMessage(
  core: CoordinatorCore,
  room: string,
  id: string,
  payload: unknown,
  notify: boolean,
): Promise<void> {
  demand(isHex(room, 64) && isHex(id, 32), 'SECURE_INVALID_MESSAGE');
  const bytes = encodePayload(payload);
  await prepareRoom(core, room);
  await updateWhenDue(core, room);
  await core.execute({ op: 'send', conversation: room, id, payload: bytes, notify });
  await finishSending(core, room);
}

/** Sends what was prepared for the members of `checkpoint`, and for nobody else. Now or never, if that `isFleeting`. */
export async function sendPinned(
  core: CoordinatorCore,
  { room, device, epoch, policyDigest }: SecureCheckpoint,
  id: string,
  payload: unknown,
  notify: boolean,
  isFleeting: boolean,
): Promise<void> {
  demand(
    isHex(room, 64) && isHex(policyDigest, 64) && isHex(device, 32) && isIntegerWithin(epoch, 1) && isHex(id, 32),
    'SECURE_INVALID_MEDIA',
  );
  const bytes = encodePayload(payload);
  await prepareRoom(core, room, true);
  const state = await core.execute({ op: 'status' });
  const current = state.public.groups?.find(({ conversation }) => conversation === room);
  demand(
    current?.active === true &&
      state.public.device.device === device &&
      current.epoch >= epoch &&
      current.policyDigest === policyDigest,
    'SECURE_MEDIA_AUDIENCE_CHANGED',
  );
  // On the state that was looked at: nobody else may come in between.
  await core.executeAt(state, { op: 'send', conversation: room, id, payload: bytes, notify });
  let isTakenBack = false;
  try {
    await finishSending(core, room);
  } finally {
    if (isFleeting) isTakenBack = await takeBack(core, room, id);
  }
  demand(!isTakenBack, 'SECURE_DELIVERY_NOT_CONFIRMED');
}

/** A message that still waits doesn't leave any more. Whether it did. */
async function takeBack(core: CoordinatorCore, room: string, id: string): Promise<boolean> {
  const { instance } = await core.device();
  const jobs = await core.store.pending(core.owner, instance, false, room);
  const waiting = jobs.find(({ id: wire, logicalId = wire }) => logicalId === id);
  if (waiting) await core.store.acknowledge(core.owner, instance, waiting.queueId, false, 'retired');
  return waiting !== undefined;
}

function encodePayload(payload: unknown): string {
  const bytes = encodeUtf8(secureCanonical(payload));
  demand(bytes.length > 0 && bytes.length <= LONGEST_PAYLOAD, 'SECURE_USE_ENCRYPTED_FILE');
  return encodeMediaBase64(bytes);
}

async function finishSending(core: CoordinatorCore, room: string): Promise<void> {
  await core.drainArchiveLocked();
  await flushLocked(core);
  core.updateCounts.set(room, (core.updateCounts.get(room) ?? 0) + 1);
}

async function updateWhenDue(core: CoordinatorCore, room: string): Promise<void> {
  if ((core.updateCounts.get(room) ?? MOST_BETWEEN_UPDATES) >= MOST_BETWEEN_UPDATES) await updateLocked(core, room);
}

/** Renews the keys of this device in a room, against all others who change the room at the same time. */
export async function updateLocked(core: CoordinatorCore, room: string): Promise<void> {
  await againstOthers(core, room, () => core.execute({ op: 'self_update', conversation: room }));
  core.updateCounts.set(room, 0);
}

/** Commits a change, and begins anew with `change` when somebody else has begun the next epoch first. */
export async function againstOthers(
  core: CoordinatorCore,
  room: string,
  change: () => Promise<unknown>,
): Promise<void> {
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    core.discardedUpdates.delete(room);
    await change();
    await flushLocked(core);
    core.assertDeliveryReady(room);
    if (!core.discardedUpdates.has(room)) return;
  }
  throw new SecureConversationError('SECURE_CONCURRENT_UPDATE_PENDING');
}

/** The members of a room by now, for what is prepared for them. */
export async function prepareMedia(core: CoordinatorCore, room: string): Promise<SecureCheckpoint> {
  await prepareRoom(core, room, true);
  await updateWhenDue(core, room);
  const { groups, device } = (await core.execute({ op: 'status' })).public;
  const current = groups?.find(({ conversation, active }) => conversation === room && active);
  demand(current !== undefined, 'SECURE_ROOM_NOT_JOINED');
  return { room, device: device.device, epoch: current.epoch, policyDigest: current.policyDigest };
}

/** The members and epoch of a room as this device knows them, without asking the relay. */
export async function localCheckpoint(core: CoordinatorCore, room: string): Promise<SecurePolicyCheckpoint> {
  core.assertDeliveryReady(room);
  const current = await core.room(room);
  demand(current?.active === true, 'SECURE_ROOM_NOT_JOINED');
  return asCheckpoint(current);
}
