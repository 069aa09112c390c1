/*
 * Checks the state object that the engine reports and hands it on typed, or throws. The exported
 * function first holds the members to a list of known names, then passes each present one to a
 * checker for its shape, and those call one another for shared parts such as members, policies and
 * epochs. A checker speaks only by throwing, so the first unsound member ends the whole check.
 * Ids, attempts and invitation replacements go to the checkers of neighbouring modules, whose
 * errors differ from INVALID_SECURE_PUBLIC. Nothing is kept between calls.
 */
import { isHex, isIntegerWithin, isOneOf, isRecord, isTextWithin, type UnknownRecord } from '@/basics/record-checks';
import type { SecureMember, SecurePublicState } from '@/native/secure-engine/records';
import { secureId } from './identifiers';
import { parseSecureAttempt, parseSecureInvitationReplacement } from './recovery-records';
import { secureMessagingLimits } from './wire';

const LONGEST_RECORD = 131_072;
const LONGEST_POOL_PACKAGE = 32_768;
/**
 * Seven days in milliseconds, 7 × 86,400,000: the longest span from `createdAt` to `expiresAt` in
 * a pool entry.
 */
const WEEK = 604_800_000;

const MEMBER = ['account', 'device', 'signatureKey'];
/**
 * Shared by the device card and the pool's entries, which add an `id` of their own.
 */
const CARD = [...MEMBER, 'v', 'accountId', 'keyPackage', 'createdAt', 'expiresAt', 'signature'];
/**
 * A closed list: a member that the engine newly reports must be added here too, or every state
 * that has it is refused.
 */
const STATE = [
  'operation',
  'device',
  'keyPackage',
  'deviceCard',
  'packagePool',
  'lifecycle',
  'lifecycleReceipt',
  'conversation',
  'transcript',
  'policyDigest',
  'epoch',
  'policy',
  'active',
  'outbox',
  'inbox',
  'groups',
  'retention',
  'genesis',
  'admission',
  'pendingCommit',
  'discardedCommit',
  'replacement',
  'recovery',
  'cancellation',
  'attempt',
];

/** Gives back the engine's public state of `owner` when all of it is sound. One wrong member refuses the whole. */
export function securePublic(state: unknown, owner: string): SecurePublicState {
  const fields = record(state, STATE);
  demand(isTextWithin(fields.operation, 0, 64));
  const device = checkMember(fields.device);
  // A well-formed state of another account is refused too. As `checkMember` has passed the
  // account, this equality also proves that `owner` has 64 hex digits.
  demand(device.account === owner);

  // Tested by truth and not through `optional`, so a null policy passes as none. A room's policy
  // has no such freedom: `checkRoom` hands it to `checkPolicy` whatever it is.
  if (fields.policy) checkPolicy(fields.policy);
  optional(fields.lifecycle, checkLifecycle);
  optional(fields.groups, groups => list(groups, 64).forEach(checkRoom));
  optional(fields.deviceCard, card => checkDeviceCard(card, owner));
  // Pool entries are held against the whole device checked above, with its signature key, and not
  // just against the owner.
  optional(fields.packagePool, pool => checkPackagePool(pool, device));
  optional(fields.lifecycleReceipt, checkLifecycleReceipt);
  optional(fields.retention, retention =>
    record(retention, ['pastEpochs', 'pastEpochMaxAgeSeconds', 'outOfOrderTolerance', 'maximumForwardDistance']),
  );

  for (const text of [fields.genesis, fields.admission]) optional(text, checkRecordText);
  optional(fields.pendingCommit, secureId);
  optional(fields.discardedCommit, secureId);
  for (const digest of [fields.conversation, fields.transcript, fields.policyDigest]) {
    optional(digest, value => demand(isHex(value, 64)));
  }
  optional(fields.epoch, epoch => demand(isIntegerWithin(epoch, 0)));
  optional(fields.active, active => demand(typeof active === 'boolean'));
  optional(fields.keyPackage, checkRecordText);

  // These parsers build new objects, which are dropped here: only their throwing counts. Their
  // failure is INVALID_SECURE_RECOVERY.
  optional(fields.attempt, parseSecureAttempt);
  optional(fields.replacement, parseSecureInvitationReplacement);
  optional(fields.recovery, checkRecovery);
  optional(fields.cancellation, cancellation => checkCancellation(cancellation, owner));

  optional(fields.outbox, outbox => list(outbox, 100).forEach(checkOutboxJob));
  optional(fields.inbox, inbox => list(inbox, 100).forEach(checkInboxEntry));
  return state as SecurePublicState;
}

/**
 * As an assertion it also narrows types for the lines after it. TypeScript demands an explicitly
 * typed declaration for that, so an arrow function without a type annotation wouldn't do.
 */
function demand(isSound: boolean): asserts isSound {
  if (!isSound) throw new Error('INVALID_SECURE_PUBLIC');
}

/**
 * Only undefined counts as absent. Null goes to the check, so `outbox: null` fails as something
 * that isn't an array.
 */
function optional(value: unknown, check: (value: unknown) => unknown): void {
  if (value !== undefined) check(value);
}

/** An object without members beyond `names`. Which of them it needs shows when they are looked at. */
function record(value: unknown, names: readonly string[]): UnknownRecord {
  // A missing name isn't noticed here. It reads as undefined later and fails there if the member
  // is required.
  demand(isRecord(value) && Object.keys(value).every(name => names.includes(name)));
  return value as UnknownRecord;
}

/**
 * The limit itself still passes: 64 rooms are accepted, 65 are not.
 */
function list(value: unknown, most: number): unknown[] {
  demand(Array.isArray(value) && value.length <= most);
  return value as unknown[];
}

function checkRecordText(value: unknown): void {
  demand(isTextWithin(value, 0, LONGEST_RECORD));
}

/**
 * Returns a new object of the three members, which the check of the pool then compares with. Other
 * callers want only the throw.
 */
function checkMember(value: unknown): SecureMember {
  const { account, device, signatureKey } = record(value, MEMBER);
  demand(isHex(account, 64) && isHex(device, 32) && isHex(signatureKey, 64));
  return { account, device, signatureKey } as SecureMember;
}

function checkPolicy(value: unknown): void {
  const policy = record(value, ['conversation', 'revision', 'members', 'administrators']);
  demand(isHex(policy.conversation, 64) && isIntegerWithin(policy.revision, 0));
  // The number of members has no limit of its own here, but it limits the administrators: three
  // members allow at most three. These are listed by device, with 32 digits, and not by account.
  const members = list(policy.members, Number.POSITIVE_INFINITY);
  demand(list(policy.administrators, members.length).every(device => isHex(device, 32)));
  members.forEach(checkMember);
}

function checkLifecycle(value: unknown): void {
  const { state, operationId, seq } = record(value, ['state', 'operationId', 'seq']);
  demand(isOneOf(state, ['active', 'leaving', 'left', 'closing', 'closed']));
  optional(operationId, secureId);
  demand(seq === undefined || isIntegerWithin(seq, 0));
}

/** A room, or what a room was before a change, at one epoch. */
function checkEpoch({ epoch, transcript, policyDigest }: UnknownRecord): void {
  demand(isIntegerWithin(epoch, 0) && isHex(transcript, 64) && isHex(policyDigest, 64));
}

function checkRoom(value: unknown): void {
  const room = record(value, [
    'conversation',
    'epoch',
    'transcript',
    'policyDigest',
    'active',
    'policy',
    'pendingCommit',
    'lifecycle',
    'attempt',
    'replacement',
  ]);
  demand(isHex(room.conversation, 64) && typeof room.active === 'boolean');
  // In a room the epoch, transcript and policy digest are required, while the state's own ones may
  // be absent.
  checkEpoch(room);
  checkPolicy(room.policy);
  optional(room.pendingCommit, secureId);
  optional(room.lifecycle, checkLifecycle);
  optional(room.attempt, parseSecureAttempt);
  optional(room.replacement, parseSecureInvitationReplacement);
}

function checkDeviceCard(value: unknown, owner: string): void {
  const card = record(value, CARD);
  const { account, device, signatureKey } = card;
  demand(card.v === 3 && account === owner && isTextWithin(card.accountId, 0, 128) && isHex(card.signature, 128));
  checkRecordText(card.keyPackage);
  // Rebuilt from three members because `checkMember` refuses other names: the card itself would
  // fail for its `v`.
  checkMember({ account, device, signatureKey });
}

function checkPackagePool(value: unknown, own: SecureMember): void {
  // Made anew for each call, so an id has to be unique within one pool only.
  const ids = new Set<unknown>();
  for (const item of list(value, 16)) {
    const entry = record(item, [...CARD, 'id']);
    const { keyPackage, createdAt, expiresAt } = entry;
    // The order matters: `keyPackage` must be known as text before its length is read, and
    // `createdAt` as an integer before it is added to. Two hex digits make a byte, hence the even
    // length, and 32,768 digits hold 16,384 bytes. A package created at 1 may expire from 2 up to
    // 604,800,001.
    demand(
      entry.v === 3 &&
        entry.account === own.account &&
        entry.device === own.device &&
        entry.signatureKey === own.signatureKey &&
        isHex(entry.accountId, 32) &&
        isHex(entry.id, 64) &&
        !ids.has(entry.id) &&
        isTextWithin(keyPackage, 2, LONGEST_POOL_PACKAGE) &&
        keyPackage.length % 2 === 0 &&
        isHex(keyPackage, keyPackage.length) &&
        isIntegerWithin(createdAt, 1) &&
        isIntegerWithin(expiresAt, createdAt + 1, createdAt + WEEK) &&
        isHex(entry.signature, 128),
    );
    // Has to follow the check above, which looks the id up: added earlier, each entry would count
    // as its own duplicate.
    ids.add(entry.id);
  }
}

function checkLifecycleReceipt(value: unknown): void {
  const receipt = record(value, [
    'v',
    'id',
    'action',
    'actor',
    'device',
    'target',
    'role',
    'previous',
    'policy',
    'wireDigest',
    'signature',
  ]);
  // These three may be null but not absent: undefined is neither null nor hex, and `checkPolicy`
  // refuses it as well.
  const { target, role, policy } = receipt;
  demand(
    receipt.v === 3 &&
      isOneOf(receipt.action, ['role', 'remove', 'leave', 'close']) &&
      isHex(receipt.actor, 64) &&
      (target === null || isHex(target, 64)) &&
      (role === null || role === 'admin' || role === 'member') &&
      isHex(receipt.wireDigest, 64) &&
      isHex(receipt.signature, 128),
  );
  secureId(receipt.id);
  secureId(receipt.device);
  const previous = record(receipt.previous, ['policy', 'epoch', 'transcript', 'policyDigest']);
  checkPolicy(previous.policy);
  checkEpoch(previous);
  if (policy !== null) checkPolicy(policy);
}

function checkRecovery(value: unknown): void {
  const recovery = record(value, [
    'kind',
    'conversation',
    'logicalId',
    'oldWireId',
    'oldWireDigest',
    'newWireId',
    'previousAnchor',
    'newAnchor',
    'attempt',
  ]);
  const { kind, newWireId, previousAnchor, newAnchor, attempt } = recovery;
  demand(
    isHex(recovery.conversation, 64) &&
      isHex(recovery.oldWireId, 32) &&
      isHex(recovery.oldWireDigest, 64) &&
      (newWireId === undefined || isHex(newWireId, 32)),
  );
  // An application message is followed by its logical id and may have no anchors or attempt. A
  // welcome needs both anchors and an attempt. A commit fits neither branch and is refused.
  if (kind === 'application') {
    secureId(recovery.logicalId);
    demand(previousAnchor === undefined && newAnchor === undefined && attempt === undefined);
  } else {
    demand(kind === 'welcome' && isHex(previousAnchor, 128) && isHex(newAnchor, 128));
    parseSecureAttempt(attempt);
  }
}

function isMessageKind(kind: unknown): boolean {
  return kind === 'application' || kind === 'commit' || kind === 'welcome';
}

function checkCancellation(value: unknown, owner: string): void {
  const cancellation = record(value, [
    'v',
    'conversation',
    'account',
    'device',
    'id',
    'kind',
    'oldWireId',
    'oldWireDigest',
    'signature',
  ]);
  // The account must be the owner's, while of the device only the form is checked.
  demand(
    cancellation.v === 3 &&
      isHex(cancellation.conversation, 64) &&
      cancellation.account === owner &&
      isHex(cancellation.device, 32) &&
      isHex(cancellation.id, 32) &&
      isMessageKind(cancellation.kind) &&
      isHex(cancellation.oldWireId, 32) &&
      isHex(cancellation.oldWireDigest, 64) &&
      isHex(cancellation.signature, 128),
  );
}

function checkOutboxJob(value: unknown): void {
  const job = record(value, [
    'id',
    'logicalId',
    'attempt',
    'conversation',
    'epoch',
    'wire',
    'kind',
    'recipients',
    'metadata',
    'nextPolicy',
  ]);
  const { kind, logicalId, nextPolicy } = job;
  secureId(job.id);
  optional(logicalId, secureId);
  optional(job.attempt, secureId);
  // Only an application message may carry a logical id of its own.
  demand(logicalId === undefined || kind === 'application');
  demand(
    isHex(job.conversation, 64) &&
      isIntegerWithin(job.epoch, 0) &&
      isTextWithin(job.wire, 1, secureMessagingLimits.wire) &&
      isMessageKind(kind),
  );
  const recipients = list(job.recipients, Number.POSITIVE_INFINITY);
  optional(job.metadata, checkRecordText);
  // A commit must bring the policy that comes with it, and the other kinds must have none, so a
  // null there is refused too.
  if (kind === 'commit') checkPolicy(nextPolicy);
  else demand(nextPolicy === undefined);
  for (const recipient of recipients) {
    const { account, device } = record(recipient, ['account', 'device']);
    demand(isHex(account, 64) && isHex(device, 32));
  }
}

function checkInboxEntry(value: unknown): void {
  const { id, message } = record(value, ['id', 'message']);
  secureId(id);
  const { conversation, sender, payload, epoch, recovered } = record(message, [
    'conversation',
    'sender',
    'payload',
    'epoch',
    'recovered',
  ]);
  checkMember(sender);
  // Either true or absent: false is refused, which leaves one way to say no.
  demand(recovered === undefined || recovered === true);
  demand(isHex(conversation, 64) && isTextWithin(payload, 0, secureMessagingLimits.wire) && isIntegerWithin(epoch, 0));
}
