import { concatBytes } from '@noble/ciphers/utils.js';
import type { ClientState } from 'ts-mls/clientState.js';
import type { KeyPackage } from 'ts-mls/keyPackage.js';
import { encodeBase64 } from '@/basics/base64';
import { ownMember, randomId, signed } from './devices';
import { changeGroup, groupOf, keepGroup, nextGroups, readWire, withPast } from './groups';
import { isAllowedChange, isSamePolicy, withoutAccounts } from './policies';
import { outbox } from './queues';
import type {
  SecureAdmission,
  SecureLifecycleReceipt,
  SecureOperation,
  SecureOutboxJob,
  SecurePolicy,
} from './records';
import {
  activeRoom,
  bytesOf,
  checkpointOf,
  groupFacts,
  keepRoom,
  type OwnCommit,
  pendingCommit,
  queueJob,
  type Room,
  roomOf,
  wireDigest,
} from './rooms';
import { admissionBytes, lifecycleBytes } from './signed-bytes';
import { type Draft, jsonKind } from './state';

type LifecycleChange = Pick<SecureLifecycleReceipt, 'id' | 'action' | 'target' | 'role' | 'policy'>;

/** Invites new members. It may leave only when the relay has taken the commit of the same id, which lets them in. */
const invitations = jsonKind<{ wire: string; recipients: SecureOutboxJob['recipients']; admission: SecureAdmission }>(
  'invitation',
);

/** Renews the keys of this device. */
export async function renewKeys(draft: Draft, conversation: string): Promise<void> {
  const room = await activeRoom(draft, conversation);
  await commitTo(draft, room, room.policy);
}

export async function addMembers(
  draft: Draft,
  { conversation, policy, keyPackages }: { conversation: string; policy: SecurePolicy; keyPackages: string[] },
): Promise<void> {
  const room = await activeRoom(draft, conversation);
  const id = randomId(draft);
  const welcome = await commitTo(draft, room, policy, { id, keyPackages });
  if (!welcome) throw new Error('SECURE_MEMBERS_MISMATCH');
  const unsigned = {
    v: 3,
    context: room.context,
    policy,
    creator: ownMember(draft).device,
    previousEpoch: room.epoch,
    previousTranscript: room.transcript,
    previousPolicy: room.policyDigest,
    ...(room.attempt && { attempt: room.attempt }),
  } as const;
  draft.put(invitations, id, {
    wire: encodeBase64(welcome),
    recipients: policy.members
      .filter(member => !room.policy.members.some(held => held.device === member.device))
      .map(({ account, device }) => ({ account, device })),
    admission: await signed(draft, unsigned, admissionBytes),
  });
}

export async function removeMembers(
  draft: Draft,
  { conversation, policy }: { conversation: string; policy: SecurePolicy },
): Promise<void> {
  const room = await activeRoom(draft, conversation);
  const isMember = (account: string) => policy.members.some(member => member.account === account);
  const gone = new Set(room.policy.members.map(member => member.account).filter(account => !isMember(account)));
  const target = gone.size === 1 ? [...gone][0]! : null;
  const id = randomId(draft);
  await commitTo(draft, room, policy, { id, change: { id, action: 'remove', target, role: null, policy } });
}

export async function changeRole(
  draft: Draft,
  { conversation, id, target, role, policy }: Extract<SecureOperation, { op: 'update_policy' }>,
): Promise<void> {
  const room = await activeRoom(draft, conversation);
  await commitTo(draft, room, policy, { id, change: { id, action: 'role', target, role, policy } });
}

/** Takes out the members who have asked to leave. False when there are none, or it isn't for this device to do. */
export async function commitLeaves(draft: Draft, room: Room): Promise<boolean> {
  const { account, device } = ownMember(draft);
  const others = room.leaving.filter(leaving => leaving !== account);
  if (others.length === 0 || !room.policy.administrators.includes(device) || pendingCommit(room) !== undefined) {
    return false;
  }
  await commitTo(draft, room, withoutAccounts(room.policy, others));
  return true;
}

/** Lets somebody else be an administrator, too, so that this account can leave. False when there is one already, or nobody. */
export async function commitHeir(draft: Draft, room: Room): Promise<boolean> {
  const { members, administrators, revision } = room.policy;
  const others = members.filter(member => member.account !== draft.owner);
  const [heir] = others;
  if (!heir || others.some(member => administrators.includes(member.device))) return false;
  const heirs = others.filter(member => member.account === heir.account).map(member => member.device);
  const policy = { ...room.policy, administrators: [...administrators, ...heirs].sort(), revision: revision + 1 };
  await commitTo(draft, room, policy);
  return true;
}

/** Gives the invitation of those whose key packages are named. */
async function commitTo(
  draft: Draft,
  room: Room,
  policy: SecurePolicy,
  {
    id = randomId(draft),
    keyPackages = [],
    change,
    instead,
  }: { id?: string; keyPackages?: string[]; change?: LifecycleChange; instead?: number } = {},
): Promise<Uint8Array | undefined> {
  const { conversation } = room;
  if (pendingCommit(room) !== undefined) throw new Error('SECURE_COMMIT_PENDING');
  if (!isSamePolicy(policy, room.policy) && !isAllowedChange(room.policy, policy, ownMember(draft))) {
    throw new Error('SECURE_CHANGE_REFUSED');
  }
  const group = await groupOf(draft, conversation);
  const packages = readKeyPackages(keyPackages);
  const { wire, welcome, ...changed } = await changeGroup(draft.tools, group!, policy, packages);
  await keepGroup(draft, conversation, changed.group);
  draft.put(nextGroups, id, { ...changed.next, historicalReceiverData: new Map() });
  const digest = await wireDigest(draft, wire);
  const commit = { id, digest, ended: room.epoch, state: 'waiting', instead } as const;
  keepRoom(draft, { ...room, commits: [...room.commits.filter(held => held.id !== id), commit] });
  const lifecycle = change && (await lifecycleReceipt(draft, room, change, digest));
  const metadata = lifecycle || instead !== undefined ? { lifecycle, instead } : undefined;
  const job = await queueJob(draft, room, { id, kind: 'commit', wire, recipients: [], nextPolicy: policy, metadata });
  // All that waits would be refused until then.
  if (instead !== undefined) await outbox.prefer(draft, job.queueId);
  return welcome;
}

/**
 * The relay has begun the next epoch with something that doesn't lead there: nobody could write any more. So each member offers
 * new keys in its place, and the relay takes the first. Whoever has opened the commit after all passes over the offer.
 */
export async function replaceCommit(
  draft: Draft,
  conversation: string,
  { seq, instead }: { seq: number; instead?: number },
): Promise<void> {
  const room = await roomOf(draft, conversation);
  const { unopened = [] } = room;
  // What others offer concerns only those who couldn't open the commit either.
  const places = instead === undefined ? [...unopened, seq] : unopened.map(place => (place === instead ? seq : place));
  const next = { ...room, unopened: places };
  keepRoom(draft, next);
  await offerCommit(draft, next);
}

async function offerCommit(draft: Draft, room: Room): Promise<void> {
  const [place] = room.unopened ?? [];
  const isOffered = room.commits.some(({ instead }) => instead === place);
  if (place === undefined || isOffered || pendingCommit(room) !== undefined) return;
  await commitTo(draft, room, room.policy, { instead: place });
}

/** By which the relay and others can tell who has changed the group. */
export function lifecycleReceipt(
  draft: Draft,
  room: Room,
  change: LifecycleChange,
  digest: string,
): Promise<SecureLifecycleReceipt> {
  const { account: actor, device } = ownMember(draft);
  const receipt = { v: 3, ...change, actor, device, previous: checkpointOf(room), wireDigest: digest } as const;
  return signed(draft, receipt, lifecycleBytes);
}

/**
 * The relay has taken an own commit. It tells so twice: by its answer, which may get lost, and by the commit itself, whose bytes
 * are `wire` then.
 */
export async function acceptCommit(draft: Draft, conversation: string, id: string, wire?: Uint8Array): Promise<void> {
  const room = await roomOf(draft, conversation);
  const group = await groupOf(draft, conversation);
  const commit = room.commits.find(held => held.id === id && held.state !== 'taken');
  const next = commit && (await draft.get(nextGroups, id));
  const [waiting] = await outbox.list(draft, conversation, `commit ${id}`);
  const bytes = wire ?? (waiting && bytesOf(waiting.job.wire));
  if (!group || !next || !bytes) return;
  const invitation = await draft.get(invitations, id);
  const taken = [...room.commits.filter(held => held.state === 'taken'), { ...commit, state: 'taken' } as const];
  const begun = await beginEpoch(draft, room, withPast(next, group), bytes, taken);
  if (!invitation) return;
  const { recipients, admission } = invitation;
  const welcome = { id: randomId(draft), kind: 'welcome', wire: bytesOf(invitation.wire), recipients } as const;
  await queueJob(draft, begun, { ...welcome, metadata: { admission } });
}

/** The relay has refused an own commit. What it leads to is kept all the same, until another one begins the next epoch. */
export async function refuseCommit(draft: Draft, conversation: string, id: string): Promise<void> {
  const room = await roomOf(draft, conversation);
  const isRefused = (commit: OwnCommit) => commit.id === id && commit.state === 'waiting';
  const commits = room.commits.map(commit => (isRefused(commit) ? { ...commit, state: 'refused' as const } : commit));
  keepRoom(draft, { ...room, commits });
  await offerCommit(draft, { ...room, commits });
}

/** `wire` is the commit that has ended the epoch before. */
export async function beginEpoch(
  draft: Draft,
  room: Room,
  group: ClientState,
  wire: Uint8Array,
  commits: OwnCommit[] = [],
): Promise<Room> {
  await forgetCommits(draft, room);
  const facts = await groupFacts(draft.tools, group);
  const isMember = (account: string) => facts.policy.members.some(member => member.account === account);
  const unopened = room.unopened?.slice(1);
  const begun = { ...room, ...facts, leaving: room.leaving.filter(isMember), commits, unopened };
  keepRoom(draft, begun);
  await keepGroup(draft, room.conversation, group);
  await prolongInvitations(draft, begun, wire);
  await offerCommit(draft, begun);
  return begun;
}

/** Who is still to be invited gets nothing from before the invitation. So it takes along the commits that came in between. */
async function prolongInvitations(
  draft: Draft,
  { conversation, epoch, policy }: Room,
  wire: Uint8Array,
): Promise<void> {
  for (const message of await outbox.list(draft, conversation, 'welcome')) {
    const { job } = message;
    const isMember = ({ device }: { device: string }) => policy.members.some(member => member.device === device);
    const recipients = job.recipients.filter(isMember);
    const later = encodeBase64(concatBytes(bytesOf(job.wire), wire));
    if (recipients.length === 0 && job.recipients.length > 0) await outbox.drop(draft, job.queueId);
    else {
      const prolonged = { ...message, job: { ...job, epoch, wire: later, recipients } };
      await outbox.add(draft, job.queueId, conversation, prolonged, job.queueId);
    }
  }
}

export async function forgetCommits(draft: Draft, { conversation, commits }: Room): Promise<void> {
  for (const { id, instead } of commits) {
    draft.remove(nextGroups, id);
    draft.remove(invitations, id);
    // Nobody waits to hear what became of an offer.
    const [waiting] = instead === undefined ? [] : await outbox.list(draft, conversation, `commit ${id}`);
    if (waiting) await outbox.drop(draft, waiting.job.queueId);
  }
}

export function readKeyPackages(keyPackages: string[]): KeyPackage[] {
  return keyPackages.map(text => {
    const { message } = readWire(bytesOf(text));
    if (message?.wireformat !== 'mls_key_package') throw new Error('SECURE_KEY_PACKAGE_INVALID');
    return message.keyPackage;
  });
}
