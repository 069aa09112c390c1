/*
 * Asks the relay where the logs of rooms end, checks the reply, and remembers the answers.
 * relayRooms does the asking and on the way refills key packages that run low. RoomHeads keeps
 * what came back, and works with relays that can tell about one room as well as with those that
 * only give the whole list.
 */
import { isHex, isIntegerWithin, isRecord } from '@/basics/record-checks';
import type { ReadySecureStatus, SecureRelayRoom } from './contracts';
import { type CoordinatorCore, isSequence } from './core';
import { demand } from './error';
import { readPackageCounts, replenishLocked } from './key-packages';

const MOST_ROOMS = 2000;
const FEW_PACKAGES = 2;

/** The rooms of this device as the relay has them; with `room` at least that one. */
export async function relayRooms(
  core: CoordinatorCore,
  { device }: ReadySecureStatus,
  room?: string,
): Promise<SecureRelayRoom[]> {
  const { relay } = core;
  const reply =
    room !== undefined && relay.roomHead ? await relay.roomHead(device.device, room) : await relay.rooms(device.device);
  core.assertOpen();
  demand(isRecord(reply), 'SECURE_INVALID_RELAY');
  const { rooms, keyPackages } = reply;
  demand(Array.isArray(rooms) && rooms.length <= MOST_ROOMS && rooms.every(isRelayRoom), 'SECURE_INVALID_RELAY');
  if (keyPackages && !core.isDeferred) {
    const { available, claimed } = readPackageCounts(keyPackages);
    // With two or fewer packages left, more are supplied. A failure of this doesn't spoil the
    // answer about the rooms, unless assertOpen throws.
    if (available <= FEW_PACKAGES) await replenishLocked(core, undefined, claimed).catch(() => core.assertOpen());
  }
  return rooms;
}

function isRelayRoom(room: unknown): room is SecureRelayRoom {
  return isRecord(room) && isHex(room.id, 64) && isSequence(room.epoch) && isIntegerWithin(room.lastSeq, 0);
}

/** Where the logs of the rooms end. Each is asked for once, until something shows that it has moved on. */
export class RoomHeads {
  readonly #heads = new Map<string, SecureRelayRoom>();
  /**
   * Set once a whole list was fetched. From then on a room missing from the map is known to be
   * missing at the relay, and isn't asked for again unless isMoved is given.
   */
  #isWhole = false;

  constructor(
    readonly core: CoordinatorCore,
    readonly status: ReadySecureStatus,
  ) {}

  async of(room: string, isMoved = false): Promise<SecureRelayRoom> {
    if (isMoved || !(this.#isWhole || this.#heads.has(room))) {
      const rooms = await relayRooms(this.core, this.status, room);
      // The old head goes before the reply is entered, so a room that the relay no longer names
      // fails below instead of keeping a stale head.
      if (this.core.relay.roomHead) this.#heads.delete(room);
      else {
        this.#heads.clear();
        this.#isWhole = true;
      }
      for (const head of rooms) this.#heads.set(head.id, { ...head });
    }
    const head = this.#heads.get(room);
    demand(head !== undefined, 'SECURE_GENESIS_NOT_ACKNOWLEDGED');
    return head;
  }
}
