import { bytesToHex } from '@noble/ciphers/utils.js';
import type { ClientState } from 'ts-mls/clientState.js';
import { encodeBase64 } from '@/basics/base64';
import { randomId } from './devices';
import { groupPolicy } from './groups';
import { type OutgoingMessage, outbox } from './queues';
import type {
  QueuedOutboxJob,
  SecureChatContext,
  SecureInitialTrust,
  SecureOutboxJob,
  SecurePolicyCheckpoint,
  SecureRoomState,
} from './records';
import { domainBytes } from './signed-bytes';
import { type Draft, jsonKind, type Tools } from './state';

export type Room = Omit<SecureRoomState, 'active' | 'pendingCommit'> & {
  context: SecureChatContext;
  /** Accounts that have asked to leave, until an administrator takes them out. */
  leaving: string[];
  commits: OwnCommit[];
  /** In which epoch this device has last asked to leave or to close, and the digests of all that it wrote for it. */
  announced?: { epoch: number; wires: string[] };
  /** The places of the commits that have ended this epoch and those behind it for the relay, but lead nowhere. */
  unopened?: number[];
};

/** `ended` is the epoch that the commit ends, if the relay takes it. */
export type OwnCommit = {
  id: string;
  digest: string;
  ended: number;
  /** The relay may have taken a refused one all the same, and only its answer was lost. A taken one is still to come back. */
  state: 'waiting' | 'refused' | 'taken';
  /** The place of the commit that it is to take the place of. */
  instead?: number;
};

export const rooms = jsonKind<Room>('room');

/** As many as the app can show. Those that were left count, too. */
const MOST_ROOMS = 64;

export async function roomOf(draft: Draft, conversation: string): Promise<Room> {
  const room = await draft.get(rooms, conversation);
  if (!room) throw new Error('SECURE_ROOM_UNKNOWN');
  return room;
}

export async function activeRoom(draft: Draft, conversation: string): Promise<Room> {
  const room = await roomOf(draft, conversation);
  if (!isActive(room)) throw new Error('SECURE_ROOM_INACTIVE');
  return room;
}

function isActive({ lifecycle }: Room): boolean {
  return !lifecycle || lifecycle.state === 'active';
}

export function pendingCommit({ commits }: Room): string | undefined {
  return commits.find(commit => commit.state === 'waiting')?.id;
}

export function keepRoom(draft: Draft, room: Room): void {
  draft.put(rooms, room.conversation, room);
}

export async function roomStates(draft: Draft): Promise<SecureRoomState[]> {
  const all = await Promise.all(draft.status.fences.map(fence => roomOf(draft, fence.room)));
  return all.map(room => {
    const { context, leaving, commits, announced, unopened, ...state } = room;
    const pending = pendingCommit(room);
    return { ...state, active: isActive(room), ...(pending !== undefined && { pendingCommit: pending }) };
  });
}

export function checkpointOf({ policy, epoch, transcript, policyDigest }: Room): SecurePolicyCheckpoint {
  return { policy, epoch, transcript, policyDigest };
}

/** What the group says of the room. */
export async function groupFacts({ suite }: Tools, group: ClientState): Promise<SecurePolicyCheckpoint> {
  const policy = groupPolicy(group);
  if (!policy) throw new Error('SECURE_POLICY_MISSING');
  return {
    policy,
    epoch: Number(group.groupContext.epoch),
    transcript: bytesToHex(group.groupContext.confirmedTranscriptHash),
    policyDigest: bytesToHex(await suite.hash.digest(domainBytes('policy', policy))),
  };
}

/** The chat is secure from now on. */
export function raiseFence(draft: Draft, trust: SecureInitialTrust, context: SecureChatContext): void {
  const { room, contextKey, anchorKind, anchorDigest } = trust;
  const { status } = draft;
  const others = status.fences.filter(fence => fence.room !== room);
  if (others.length >= MOST_ROOMS) throw new Error('SECURE_ROOM_LIMIT');
  const peers = context.kind === 'peer' ? context.accounts.filter(account => account !== status.owner) : [];
  draft.status = {
    ...status,
    fences: [...others, { contextKey, room, anchorKind, anchorDigest }],
    upgradedPeers: [...new Set([...status.upgradedPeers, ...peers])],
  };
}

export function cursorOf({ status }: Draft, room: string): number {
  return status.cursors?.find(cursor => cursor.room === room)?.seq ?? 0;
}

export function moveCursor(draft: Draft, room: string, seq: number): void {
  const others = (draft.status.cursors ?? []).filter(cursor => cursor.room !== room);
  draft.status = { ...draft.status, cursors: [...others, { room, seq }] };
}

type JobFields = Omit<SecureOutboxJob, 'conversation' | 'epoch' | 'attempt' | 'wire' | 'metadata'> & {
  wire: Uint8Array;
  metadata?: object;
};

/** Puts a protocol message of the room's epoch behind all others that wait, or in the place of `replaced`. */
export async function queueJob(
  draft: Draft,
  room: Room,
  { wire, metadata, ...fields }: JobFields,
  origin: Omit<OutgoingMessage, 'job'> = {},
  replaced?: string,
): Promise<QueuedOutboxJob> {
  const job = {
    ...fields,
    queueId: randomId(draft),
    conversation: room.conversation,
    epoch: room.epoch,
    wire: encodeBase64(wire),
    ...(room.attempt && { attempt: room.attempt.id }),
    ...(metadata && { metadata: encodeBase64(new TextEncoder().encode(JSON.stringify(metadata))) }),
  };
  await outbox.add(draft, job.queueId, room.conversation, { job, ...origin }, replaced);
  return job;
}

export async function wireDigest({ tools }: Draft, wire: Uint8Array): Promise<string> {
  return bytesToHex(await tools.suite.hash.digest(wire));
}

/** The bytes of a base64 text. Fails for any other text, so it may come from outside. */
export function bytesOf(base64: string): Uint8Array {
  const characters = atob(base64);
  const bytes = new Uint8Array(characters.length);
  for (let index = 0; index < bytes.length; index++) bytes[index] = characters.charCodeAt(index);
  return bytes;
}
