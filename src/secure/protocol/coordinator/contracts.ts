import type {
  SecureCancellation,
  SecureChatContext,
  SecureDeviceCard,
  SecureGenesis,
  SecureInvitationReplacement,
  SecureKeyPackage,
  SecureMember,
  SecureOutboxJob,
  SecurePolicy,
  SecureRecoveryArchiveRecord,
  SecureRelayEntry,
} from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import type { SecureUndelivered } from '../chat/received-message';
import type { SecureMessagingBridge } from '../engine/bridge';

/** The engine, as far as a coordinator needs it. One without recovery can't send again what has missed its chance. */
export type SecureCoordinatorStore = Omit<
  SecureMessagingBridge,
  'retire' | 'beginChallenge' | 'recoverable' | 'recoveryArchive'
> &
  Partial<Pick<SecureMessagingBridge, 'recoverable' | 'recoveryArchive'>>;

/** Asks for one key package of each device that is to come into a room. */
export type SecurePackageClaim = {
  device: string;
  request: string;
  kind: 'create' | 'add';
  context: SecureChatContext;
  policy: SecurePolicy;
  targets: SecureMember[];
  attempt?: string;
};

/** A protocol message for the log of a room, behind its item `after`. */
export type SecureAppendRequest = Pick<SecureOutboxJob, 'id' | 'kind' | 'epoch' | 'recipients'> & {
  room: string;
  device: string;
  after: number;
  payload: string;
  metadata: string | null;
  nextPolicy: SecurePolicy | null;
  attempt?: string;
};

/** A room as the relay knows it. `leftSeq` is null as long as the device belongs to it. */
export type SecureRelayRoom = { id: string; epoch: number; lastSeq: number; leftSeq: number | null };

export type SecureStreamItem = {
  seq: number;
  id: string;
  /** The account, and which of its devices. */
  sender: string;
  device: string;
  kind: SecureOutboxJob['kind'];
  payload: string;
  metadata?: string | null;
};

/**
 * Keeps each room as one ordered log, of which it can read nothing. The coordinator checks every answer that it uses, and
 * decides about a refusal by its `status`.
 */
export type SecureMessagingRelay = {
  register(card: SecureDeviceCard): Promise<unknown>;
  prepareMigration(device: string, context: SecureChatContext, policy: SecurePolicy): Promise<unknown>;
  activateMigration(device: string, context: SecureChatContext, policy: SecurePolicy): Promise<unknown>;
  claimPackages(claim: SecurePackageClaim): Promise<unknown>;
  publishPackages(device: string, packages: readonly SecureKeyPackage[]): Promise<unknown>;
  create(genesis: SecureGenesis): Promise<unknown>;
  append(request: SecureAppendRequest): Promise<unknown>;
  rooms(device: string): Promise<unknown>;
  roomHead?(device: string, room: string): Promise<unknown>;
  stream(room: string, device: string, after: number): Promise<unknown>;
  acknowledge(room: string, device: string, seq: number): Promise<unknown>;
  prepareInvitationReplacement?(genesis: SecureGenesis, replacement: SecureInvitationReplacement): Promise<unknown>;
  recoverApplication?(packet: SecureAppendRequest): Promise<unknown>;
  cancelApplication?(cancellation: SecureCancellation): Promise<unknown>;
};

/** The profile as it was when its ordinary chats were checked. */
export type SecureMigrationCheck = { owner: string; instance: string; revision: number };

/** Where the coordinator leaves what it receives and what it couldn't deliver. Whatever fails here comes again. */
export type SecureCoordinatorArchive = {
  /** Only sends, beside the coordinator of the app: all else waits for that one. */
  defer?: boolean;
  /** Asked before the chat of `context` becomes secure. Fails while something of the ordinary chats would be left behind. */
  beforeMigration?(context: SecureChatContext): Promise<SecureMigrationCheck>;
  save(entry: SecureRelayEntry): Promise<void>;
  /** The relay has taken an own message. */
  published?(messageId: string, room: string, seq: number): Promise<void>;
  failed?(failure: SecureUndelivered): Promise<void>;
  recovery?(record: SecureRecoveryArchiveRecord): Promise<void>;
  /** Whether the owner has taken a personal message back before it was delivered. */
  personalWithdrawal?(peer: string, messageId: string): Promise<boolean>;
};

export type ReadySecureStatus = SecureMessagingStatus & { device: SecureMember };
