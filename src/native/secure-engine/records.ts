/*
 * What goes in and out of the engine, beside its status. Accounts, rooms, keys and digests are hex of 64 characters, devices and
 * other identifiers of 32, anchors and signatures of 128. A wire is the base64 text of one protocol message.
 */

/** One device of one account, by the key that it signs with. */
export type SecureMember = { account: string; device: string; signatureKey: string };

/** Who belongs to a room. */
export type SecurePolicy = {
  conversation: string;
  members: SecureMember[];
  /** Devices of members. */
  administrators: string[];
  revision: number;
};

/** What a secure room stands for: a group, or one pairing of two accounts in ascending order. */
export type SecureChatContext =
  | { readonly kind: 'group'; readonly groupId: string }
  | { readonly kind: 'peer'; readonly accounts: readonly [string, string]; readonly pairEpoch: string };

/** One try of an invitation that is issued anew. */
export type SecureAttempt = {
  generation: number;
  id: string;
  /** The anchor that this try takes the place of. */
  replaces: string;
};

/** The founding record of a room. */
export type SecureGenesis = {
  v: 3;
  context: SecureChatContext;
  policy: SecurePolicy;
  creator: string;
  signature: string;
  attempt?: SecureAttempt;
};

/** How an administrator lets devices into a room that is under way. */
export type SecureAdmission = SecureGenesis & {
  previousEpoch: number;
  previousTranscript: string;
  previousPolicy: string;
};

/** What the owner has approved before a room is created or joined. */
export type SecureInitialTrust = {
  v: 3;
  contextKey: string;
  room: string;
  anchorKind: 'genesis' | 'admission';
  /** The digest of the genesis or admission. */
  anchorDigest: string;
  creatorDevice: string;
  creatorSignatureKey: string;
  previousAnchorDigest?: string;
  verification: 'automatic' | 'continuity' | 'fingerprint';
  /** Devices that proved themselves by a challenge of this engine. */
  challenges: { nonce: string; peer: string; device: string; signatureKey: string }[];
};

export type SecureLifecycleStatus = {
  state: 'active' | 'leaving' | 'left' | 'closing' | 'closed';
  operationId?: string;
  seq?: number;
};

export type SecureRoomState = {
  conversation: string;
  epoch: number;
  transcript: string;
  policyDigest: string;
  active: boolean;
  policy: SecurePolicy;
  pendingCommit?: string;
  lifecycle?: SecureLifecycleStatus;
  attempt?: SecureAttempt;
  replacement?: SecureInvitationReplacement;
};

/** A room at one epoch. */
export type SecurePolicyCheckpoint = Pick<SecureRoomState, 'policy' | 'epoch' | 'transcript' | 'policyDigest'>;

/** A protocol message on its way to the relay. */
export type SecureOutboxJob = {
  id: string;
  /** The message that it carries, where that has another id. */
  logicalId?: string;
  attempt?: string;
  conversation: string;
  epoch: number;
  wire: string;
  kind: 'welcome' | 'commit' | 'application';
  recipients: { account: string; device: string }[];
  metadata?: string;
  /** The members after a commit. */
  nextPolicy?: SecurePolicy;
};

export type QueuedOutboxJob = SecureOutboxJob & { queueId: string };

/** A message that was received, or sent from here, on its way to its chat. */
export type SecureRelayEntry = {
  queueId: string;
  id: string;
  message: { conversation: string; sender: SecureMember; payload: string; epoch: number; recovered?: true };
  published?: true;
};

/** A change of a group that a member signed. */
export type SecureLifecycleReceipt = {
  v: 3;
  id: string;
  action: 'role' | 'remove' | 'leave' | 'close';
  actor: string;
  device: string;
  target: string | null;
  role: 'admin' | 'member' | null;
  previous: SecurePolicyCheckpoint;
  policy: SecurePolicy | null;
  wireDigest: string;
  signature: string;
};

/** The operation that a message came with. */
export type SecureOriginalSend = Extract<SecureOperation, { op: 'send' }>;

/** A protocol message that has missed its chance. */
export type SecureRecoverableSend = {
  job: QueuedOutboxJob;
  wireDigest: string;
  originalSend?: SecureOriginalSend;
  /** The room that the message was written for. */
  originalCheckpoint?: SecurePolicyCheckpoint;
};

/** The engine's signed request to replace an invitation that was never published. */
export type SecureInvitationReplacement = {
  v: 3;
  conversation: string;
  account: string;
  device: string;
  id: string;
  oldAnchor: string;
  oldWireId: string;
  oldWireDigest: string;
  attempt: SecureAttempt;
  policyDigest: string;
  signature: string;
};

/** The relay's leave to replace it. */
export type SecureInvitationGrant = {
  ok: true;
  room: string;
  operation: string;
  grant: string;
  oldAnchor: string;
  attempt: SecureAttempt;
  policyDigest: string;
  duplicate: boolean;
};

/** What a recovery was decided on: the waiting message and the room as it was. */
export type SecureRecoveryGuard = {
  v: 3;
  kind: SecureOutboxJob['kind'];
  operation: string;
  oldQueueId: string;
  oldWireDigest: string;
  epoch: number;
  policyDigest: string;
  grant?: SecureInvitationGrant;
  trust?: SecureInitialTrust;
  /** The owner agrees to other recipients than the message was written for. */
  approvedPolicy?: SecurePolicy;
};

/** What became of a protocol message that was given up, or replaced by another. */
export type SecureRecoveryReceipt = {
  v: 3;
  owner: string;
  instance: string;
  operation: string;
  kind: SecureOutboxJob['kind'];
  room: string;
  device: string;
  oldQueueId: string;
  oldWireId: string;
  oldWireDigest: string;
  oldEpoch: number;
  epoch: number;
  policyDigest: string;
  disposition: 'superseded' | 'retired';
  logicalId?: string;
  newQueueId?: string;
  newWireId?: string;
  newWireDigest?: string;
  previousAnchor?: string;
  newAnchor?: string;
  attempt?: SecureAttempt;
};

export type SecureRecoveryArchiveRecord = {
  v: 3;
  id: string;
  receipt: SecureRecoveryReceipt;
  wire: SecureOutboxJob;
  originalSend?: SecureOriginalSend;
};

/** Asks the relay never to publish a message. */
export type SecureCancellation = {
  v: 3;
  conversation: string;
  account: string;
  device: string;
  id: string;
  kind: SecureOutboxJob['kind'];
  oldWireId: string;
  oldWireDigest: string;
  signature: string;
};

/** Makes a device known to others. */
export type SecureDeviceCard = SecureMember & {
  v: 3;
  accountId: string;
  keyPackage: string;
  createdAt: number;
  expiresAt: number;
  signature: string;
};

/** Lets others bring a device into one room. Each is used once. */
export type SecureKeyPackage = SecureDeviceCard & { id: string };

/** What the engine tells after an operation: each one fills the members that concern it. */
export type SecurePublicState = {
  operation: string;
  device: SecureMember;
  keyPackage?: string;
  deviceCard?: SecureDeviceCard;
  packagePool?: SecureKeyPackage[];
  lifecycle?: SecureLifecycleStatus;
  lifecycleReceipt?: SecureLifecycleReceipt;
  conversation?: string;
  transcript?: string;
  policyDigest?: string;
  epoch?: number;
  policy?: SecurePolicy | null;
  active?: boolean;
  outbox?: SecureOutboxJob[];
  inbox?: Pick<SecureRelayEntry, 'id' | 'message'>[];
  groups?: SecureRoomState[];
  retention?: object;
  genesis?: string;
  admission?: string;
  pendingCommit?: string;
  discardedCommit?: string;
  replacement?: SecureInvitationReplacement;
  recovery?: object;
  cancellation?: SecureCancellation;
  attempt?: SecureAttempt;
};

type OldWire = { oldWireId: string; oldWireDigest: string };

/** What the engine can be asked for. Key packages, payloads and wires are base64 texts. */
export type SecureOperation =
  | { op: 'new_device'; account: string }
  | { op: 'device_card'; accountId: string; createdAt: number; expiresAt: number }
  | { op: 'status' }
  | { op: 'package_pool'; target: number; claimed: string[]; accountId?: string }
  | {
      op: 'create';
      conversation: string;
      context: SecureChatContext;
      policy: SecurePolicy;
      keyPackages: string[];
    }
  | {
      op: 'join';
      conversation: string;
      policy: SecurePolicy;
      genesis: SecureGenesis | null;
      admission: SecureAdmission | null;
      welcome: string;
    }
  | { op: 'send'; conversation: string; id: string; payload: string; notify: boolean }
  | {
      op: 'receive';
      conversation: string;
      wire: string;
      metadata?: string | null;
      /** What the relay takes it for. */
      kind?: SecureOutboxJob['kind'];
    }
  | { op: 'self_update' | 'refresh_lifecycle' | 'commit_leave'; conversation: string }
  | { op: 'add'; conversation: string; policy: SecurePolicy; keyPackages: string[] }
  | { op: 'remove'; conversation: string; policy: SecurePolicy }
  | {
      op: 'update_policy';
      conversation: string;
      id: string;
      target: string;
      role: 'admin' | 'member';
      policy: SecurePolicy;
    }
  | { op: 'request_leave' | 'close' | 'ack_commit' | 'discard_commit'; conversation: string; id: string }
  | { op: 'ack_close'; conversation: string; id: string; seq: number }
  | ({ op: 'prepare_replace_unpublished'; conversation: string; id: string; oldGenesis: SecureGenesis } & OldWire)
  | ({
      op: 'replace_unpublished';
      conversation: string;
      id: string;
      oldGenesis: SecureGenesis;
      attempt: SecureAttempt;
      policy: SecurePolicy;
      keyPackages: string[];
    } & OldWire)
  | ({
      op: 'recover_send';
      conversation: string;
      id: string;
      payload: string;
      notify: boolean;
      expectedEpoch: number;
      expectedPolicyDigest: string;
      recoveryAttempt: string;
    } & OldWire)
  | ({ op: 'cancel_send'; conversation: string; id: string; kind: SecureOutboxJob['kind'] } & OldWire);
