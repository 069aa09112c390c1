import { isHex, isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { ServerClient } from '../client/server-client';

/** The relay's rooms, and what it says of the device's own key packages. */
export type SecureRoomDirectory = { rooms: UnknownRecord[]; keyPackages: unknown };

const MOST_PAGES = 20;
const MOST_ROOMS = 100;

/**
 * Reads the directory page by page, in the order of the ids. Newer servers answer for a single room: a search that learns of
 * it on the way begins anew and asks for that room alone.
 */
export async function readRoomDirectory(
  client: ServerClient,
  device: string,
  room?: string,
): Promise<SecureRoomDirectory> {
  const isScoped = room !== undefined && client.hasScopedRoomDirectory;
  const rooms: UnknownRecord[] = [];
  let keyPackages: unknown;
  let after = '';
  let lastId = '';
  for (let page = 0; page < MOST_PAGES; page++) {
    const query = new URLSearchParams({ device, ...(after && { after }), ...(isScoped && { room }) });
    const reply = await client.request(`/api/secure-messaging/v3/rooms?${query}`);
    if (!isRecord(reply)) throw invalidRelay();
    client.hasScopedRoomDirectory = reply.roomDirectory === 1;
    if (!Array.isArray(reply.rooms) || reply.rooms.length > (isScoped ? 1 : MOST_ROOMS)) throw invalidRelay();
    if (page === 0) keyPackages = reply.keyPackages;

    for (const entry of reply.rooms as unknown[]) {
      if (!isRecord(entry) || !isHex(entry.id, 64) || entry.id <= lastId) throw invalidRelay();
      if (isScoped && entry.id !== room) throw invalidRelay();
      lastId = entry.id;
      if (room === undefined || entry.id === room) rooms.push(entry);
    }
    const next = reply.nextAfter ?? undefined;
    if (next === undefined || (room !== undefined && rooms.length > 0)) return { rooms, keyPackages };
    if (room !== undefined && !isScoped && client.hasScopedRoomDirectory)
      return readRoomDirectory(client, device, room);
    if (isScoped || !isHex(next, 64) || next < lastId || next <= after) throw invalidRelay();
    after = next;
  }
  throw invalidRelay();
}

function invalidRelay(): Error {
  return new Error('SECURE_INVALID_RELAY');
}
