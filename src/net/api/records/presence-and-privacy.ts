import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';

/** Where somebody is: not in the app, in it, or in the room that both share. */
export type RoomPresence = 'away' | 'inApp' | 'here';
export type JointRoomStatus = { self: RoomPresence; peer: RoomPresence };

/** Both come from one reading of the pairings where the server can answer so. Whoever takes one may leave the other. */
export type ReceptionPrivacy = {
  removals: Promise<{ items: unknown[] }>;
  blocks: Promise<unknown>;
};

const MOST_BLOCKED = 1000;

let lastSequence = 0;

/** Numbers all reports of who is there, of whatever kind, so that the server can tell an overtaken one. */
export function nextJointPresenceSequence(): number {
  lastSequence += 1;
  return lastSequence;
}

export function parseJointRoomStatus(value: unknown): JointRoomStatus {
  if (!isRecord(value) || !isPresence(value.self) || !isPresence(value.peer)) {
    throw new Error('Неверные данные доступности.');
  }
  return { self: value.self, peer: value.peer };
}

function isPresence(value: unknown): value is RoomPresence {
  return value === 'away' || value === 'inApp' || value === 'here';
}

/** Reads who is no longer a contact and who is blocked: the second list on its own only where the first reply lacks it. */
export function receptionPrivacyReads(
  readRemovals: () => Promise<unknown>,
  readBlocks: () => Promise<unknown>,
  trace: (label: string) => void = () => {},
): ReceptionPrivacy {
  trace('js-privacy-start');
  const reply = readRemovals().then(value => {
    const privacy = parseRemovals(value);
    trace('js-privacy-done');
    return privacy;
  });
  const removals = reply.then(({ items }) => ({ items }));
  const blocks = reply.then(async ({ peers }) => {
    if (peers) return { peers };
    trace('js-blocks-start');
    const list = await readBlocks();
    trace('js-blocks-done');
    return list;
  });
  // One failure ends both, and the caller may still be waiting for the other one.
  removals.catch(() => {});
  blocks.catch(() => {});
  return { removals, blocks };
}

function parseRemovals(value: unknown): { items: unknown[]; peers?: unknown[] } {
  if (isRecord(value) && Array.isArray(value.items)) {
    const { items, peers } = value;
    if (hasItemsAlone(value)) return { items };
    if (value.version === 1 && Array.isArray(peers) && peers.length <= MOST_BLOCKED) return { items, peers };
  }
  throw wrongReply();
}

function hasItemsAlone(value: UnknownRecord): boolean {
  return Object.keys(value).length === 1;
}
