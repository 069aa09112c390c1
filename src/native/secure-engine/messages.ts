import { bytesToHex, concatBytes, hexToBytes } from '@noble/ciphers/utils.js';
import { commitHeir, commitLeaves, lifecycleReceipt } from './commits';
import { ownMember, randomId } from './devices';
import { dropGroup, groupOf, keepGroup, sealMessage } from './groups';
import { mayClose } from './policies';
import { inbox, outbox } from './queues';
import type { SecureOriginalSend } from './records';
import {
  activeRoom,
  bytesOf,
  checkpointOf,
  keepRoom,
  pendingCommit,
  queueJob,
  type Room,
  roomOf,
  wireDigest,
} from './rooms';
import type { Draft } from './state';

/** What is sealed: a byte for its kind, its id, and the payload. */
export type Content = { kind: (typeof KINDS)[number]; id: string; payload: Uint8Array };

const KINDS = ['message', 'recovered', 'leave', 'close'] as const;
const PAYLOAD = 17;

export async function writeContent(draft: Draft, { conversation }: Room, content: Content): Promise<Uint8Array> {
  const group = await groupOf(draft, conversation);
  const bytes = concatBytes(Uint8Array.of(KINDS.indexOf(content.kind)), hexToBytes(content.id), content.payload);
  const sealed = await sealMessage(draft.tools, group!, bytes);
  await keepGroup(draft, conversation, sealed.group);
  return sealed.wire;
}

export function readContent(bytes: Uint8Array): Content | undefined {
  const kind = KINDS[bytes[0]!];
  if (!kind || bytes.length < PAYLOAD) return undefined;
  return { kind, id: bytesToHex(bytes.subarray(1, PAYLOAD)), payload: bytes.subarray(PAYLOAD) };
}

/** The chat gets the own message with those of others, in one order. */
export async function sendMessage(draft: Draft, send: SecureOriginalSend): Promise<void> {
  const { conversation, id, payload } = send;
  const room = await activeRoom(draft, conversation);
  // An app that was killed doesn't know what it has sent, and sends it again.
  const waiting = await outbox.list(draft, conversation, `application ${id}`);
  if (waiting.length > 0) return;
  await queueMessage(draft, room, send);
  const queueId = randomId(draft);
  const message = { conversation, sender: ownMember(draft), payload, epoch: room.epoch };
  await inbox.add(draft, queueId, conversation, { queueId, id, message });
}

export async function queueMessage(
  draft: Draft,
  room: Room,
  send: SecureOriginalSend,
  replaced?: string,
): Promise<void> {
  const wire = await writeContent(draft, room, { kind: 'message', id: send.id, payload: bytesOf(send.payload) });
  // By it the relay knows whether to wake the others' phones.
  const metadata = send.notify ? { notify: true } : undefined;
  const origin = { originalSend: send, originalCheckpoint: checkpointOf(room) };
  await queueJob(draft, room, { id: send.id, kind: 'application', wire, recipients: [], metadata }, origin, replaced);
}

/** An administrator has to take this account out; with nobody else there it is done when its other devices hear of it. */
export async function requestLeave(draft: Draft, conversation: string, id: string): Promise<void> {
  const room = await activeRoom(draft, conversation);
  const leaving: Room = { ...room, lifecycle: { state: 'leaving', operationId: id } };
  if (room.policy.members.length === 1) endRoom(draft, { ...room, lifecycle: { state: 'left', operationId: id } });
  else if (pendingCommit(room) !== undefined) keepRoom(draft, leaving);
  else if (!(await commitHeir(draft, leaving))) await announce(draft, leaving, 'leave', id);
}

export async function closeRoom(draft: Draft, conversation: string, id: string): Promise<void> {
  const room = await activeRoom(draft, conversation);
  if (!mayClose(room.policy, ownMember(draft))) throw new Error('SECURE_CHANGE_REFUSED');
  await announce(draft, { ...room, lifecycle: { state: 'closing', operationId: id } }, 'close', id);
}

async function announce(draft: Draft, room: Room, action: 'leave' | 'close', id: string): Promise<void> {
  const wire = await writeContent(draft, room, { kind: action, id, payload: new Uint8Array() });
  const digest = await wireDigest(draft, wire);
  const lifecycle = await lifecycleReceipt(draft, room, { id, action, target: null, role: null, policy: null }, digest);
  const wires = [...(room.announced?.wires ?? []), digest];
  keepRoom(draft, { ...room, announced: { epoch: room.epoch, wires } });
  await queueJob(draft, room, { id, kind: 'application', wire, recipients: [], metadata: { lifecycle } });
}

/** Announces again, in each new epoch, that this device is leaving or closing the group. */
export async function refreshLifecycle(draft: Draft, conversation: string): Promise<void> {
  const room = await roomOf(draft, conversation);
  const { lifecycle, announced } = room;
  if (!lifecycle?.operationId || pendingCommit(room) !== undefined) return;
  const { state, operationId } = lifecycle;
  // Administrators who leave at the same time would wait for each other.
  if (state === 'leaving' && (await commitLeaves(draft, room))) return;
  if (announced?.epoch === room.epoch || (await outbox.list(draft, conversation, 'announcement')).length > 0) return;
  if (state === 'closing' && mayClose(room.policy, ownMember(draft))) {
    await announce(draft, room, 'close', operationId);
  } else if (state === 'leaving' && !(await commitHeir(draft, room))) {
    // The relay would take the old id for a repeated message, and new administrators would never learn of it.
    await announce(draft, room, 'leave', randomId(draft));
  }
}

/** The relay has taken the own closing. */
export async function confirmClose(draft: Draft, conversation: string, id: string, seq: number): Promise<void> {
  const room = await roomOf(draft, conversation);
  if (room.lifecycle?.state !== 'closing' || room.lifecycle.operationId !== id) return;
  endRoom(draft, { ...room, lifecycle: { state: 'closed', operationId: id, seq } });
}

/** Ends a room for good. It stays listed, without its keys. */
export function endRoom(draft: Draft, room: Room): void {
  keepRoom(draft, room);
  dropGroup(draft, room.conversation);
}
