import { bytesToHex } from '@noble/ciphers/utils.js';
import type { ClientState } from 'ts-mls/clientState.js';
import { decryptSenderData, type PrivateMessage } from 'ts-mls/privateMessage.js';
import { processPrivateMessage } from 'ts-mls/processMessages.js';
import { emptyPskIndex } from 'ts-mls/pskIndex.js';
import { encodeBase64 } from '@/basics/base64';
import { acceptCommit, beginEpoch, replaceCommit } from './commits';
import { ownMember, randomId } from './devices';
import { groupOf, hasMembers, keepGroup, memberAt, policyOf, readWire, withoutPast } from './groups';
import { type Content, endRoom, readContent } from './messages';
import { isAllowedChange, isAlone, mayClose } from './policies';
import { inbox } from './queues';
import type { SecureMember, SecureOperation, SecurePolicy } from './records';
import { bytesOf, cursorOf, keepRoom, moveCursor, type OwnCommit, type Room, roomOf, wireDigest } from './rooms';
import type { Draft, Tools } from './state';

/** What a member has written, and the policy under which they did. */
type Written = { sender: SecureMember; policy: SecurePolicy; epoch: number; content: Content };

type Opened =
  | ({ kind: 'content'; group: ClientState } & Written)
  | { kind: 'commit'; group: ClientState }
  | { kind: 'removal' };

/**
 * Takes in the next item of a room's stream. One that doesn't open is passed over: it would come again, and hold up all that
 * stands behind it.
 */
export async function receive(
  draft: Draft,
  { conversation, wire, metadata, kind }: Omit<Extract<SecureOperation, { op: 'receive' }>, 'op'>,
  seq: number,
): Promise<void> {
  const room = await roomOf(draft, conversation);
  if (seq <= cursorOf(draft, conversation)) return;
  moveCursor(draft, conversation, seq);
  const bytes = readBase64(wire);
  const isFollowed = bytes && (await takeWire(draft, room, bytes, seq));
  if (kind !== 'commit' || isFollowed || !(await groupOf(draft, conversation))) return;
  await replaceCommit(draft, conversation, { seq, instead: replacedBy(metadata) });
}

/** The place of the commit that the one with this metadata was offered for. */
function replacedBy(metadata: string | null | undefined): number | undefined {
  try {
    return JSON.parse(new TextDecoder().decode(bytesOf(metadata ?? ''))).instead;
  } catch {
    return undefined;
  }
}

/** Tells whether it was a commit that could be followed. */
export async function takeWire(draft: Draft, room: Room, bytes: Uint8Array, seq: number): Promise<boolean> {
  const { conversation } = room;
  const group = await groupOf(draft, conversation);
  if (!group) return false;

  // Nobody can open what they have sealed themselves.
  const digest = await wireDigest(draft, bytes);
  const own = room.commits.find(commit => commit.digest === digest);
  if (own) {
    await takeOwnCommit(draft, conversation, own, bytes);
    return true;
  }
  if (room.announced?.wires.includes(digest)) {
    const { state, operationId } = room.lifecycle!;
    const content = {
      kind: state === 'closing' ? 'close' : 'leave',
      id: operationId!,
      payload: new Uint8Array(),
    } as const;
    await takeContent(draft, room, { sender: ownMember(draft), ...room, content }, seq);
    return false;
  }

  const { message, length } = readWire(bytes);
  if (message?.wireformat !== 'mls_private_message' || length < bytes.length) return false;
  const opened = await openWire(draft.tools, room, group, message.privateMessage).catch(() => undefined);
  if (opened?.kind === 'content') {
    await keepGroup(draft, conversation, withoutPast(opened.group, opened.epoch));
    await takeContent(draft, room, opened, seq);
  } else if (opened?.kind === 'commit') {
    await beginEpoch(draft, room, withoutPast(opened.group, room.epoch + 1), bytes);
  } else if (opened?.kind === 'removal') {
    endRoom(draft, { ...room, lifecycle: { ...room.lifecycle, state: 'left', seq } });
  }
  return opened?.kind === 'commit';
}

function readBase64(text: string): Uint8Array | undefined {
  try {
    return bytesOf(text);
  } catch {
    return undefined;
  }
}

async function takeOwnCommit(
  draft: Draft,
  conversation: string,
  { id, ended }: OwnCommit,
  wire: Uint8Array,
): Promise<void> {
  await acceptCommit(draft, conversation, id, wire);
  const room = await roomOf(draft, conversation);
  keepRoom(draft, { ...room, commits: room.commits.filter(commit => commit.id !== id) });
  const group = await groupOf(draft, conversation);
  await keepGroup(draft, conversation, withoutPast(group!, ended + 1));
}

async function openWire(
  { suite }: Tools,
  room: Room,
  group: ClientState,
  message: PrivateMessage,
): Promise<Opened | undefined> {
  if (bytesToHex(message.groupId) !== room.conversation) return undefined;
  const past = group.historicalReceiverData.get(message.epoch);
  const { ratchetTree, groupContext } = past ?? group;
  const data = await decryptSenderData(message, (past ?? group.keySchedule).senderDataSecret, suite);
  const sender = data && memberAt(ratchetTree, data.leafIndex);
  const policy = policyOf(groupContext.extensions);
  if (!sender || !policy) return undefined;

  let nextPolicy = policy;
  const result = await processPrivateMessage(group, message, emptyPskIndex, suite, incoming => {
    if (incoming.kind !== 'commit') return 'reject';
    const proposals = incoming.proposals.map(({ proposal }) => proposal);
    const change = proposals.find(proposal => proposal.proposalType === 'group_context_extensions');
    if (!change) return proposals.length === 0 ? 'accept' : 'reject';
    const next = 'groupContextExtensions' in change && policyOf(change.groupContextExtensions.extensions);
    if (!next || !isAllowedChange(policy, next, sender)) return 'reject';
    nextPolicy = next;
    return 'accept';
  });
  const { newState } = result;
  if (result.kind === 'applicationMessage') {
    const content = readContent(result.message);
    return content && { kind: 'content', group: newState, sender, policy, epoch: Number(message.epoch), content };
  }
  // A commit also brings a new leaf of its sender, which could claim to be somebody else.
  if (result.actionTaken === 'reject' || !hasMembers(newState.ratchetTree, nextPolicy)) return undefined;
  return newState.groupActiveState.kind === 'removedFromGroup'
    ? { kind: 'removal' }
    : { kind: 'commit', group: newState };
}

async function takeContent(
  draft: Draft,
  room: Room,
  { sender, policy, epoch, content: { kind, id, payload } }: Written,
  seq: number,
): Promise<void> {
  const { conversation } = room;
  const isOwn = sender.account === draft.owner;
  if (kind === 'close') {
    if (mayClose(policy, sender)) endRoom(draft, { ...room, lifecycle: { state: 'closed', operationId: id, seq } });
  } else if (kind === 'leave') {
    const leaving = [...new Set([...room.leaving, sender.account])];
    const state = isAlone(policy, sender.account) ? 'left' : 'leaving';
    const next: Room = { ...room, leaving, ...(isOwn && { lifecycle: { state, operationId: id, seq } }) };
    if (isOwn && state === 'left') endRoom(draft, next);
    else keepRoom(draft, next);
  } else {
    const queueId = randomId(draft);
    const recovered = kind === 'recovered' && ({ recovered: true } as const);
    const message = { conversation, sender, payload: encodeBase64(payload), epoch, ...recovered };
    // The relay has what comes from another own device.
    await inbox.add(draft, queueId, conversation, { queueId, id, message, ...(isOwn && { published: true }) });
  }
}
