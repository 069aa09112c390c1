import { isHex, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { decodeBase64, decodeUtf8, encodeMediaBase64, encodeUtf8 } from '@/core/crypto/codecs';
import type {
  SecureAdmission,
  SecureGenesis,
  SecureInitialTrust,
  SecureLifecycleReceipt,
  SecureOperation,
  SecurePolicyCheckpoint,
  SecurePublicState,
  SecureRecoveryGuard,
  SecureRoomState,
} from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { parseSecurePolicy } from '../trust/policy';
import type {
  ReadySecureStatus,
  SecureCoordinatorArchive,
  SecureCoordinatorStore,
  SecureMessagingRelay,
} from './contracts';
import { demand, SecureConversationError } from './error';

/** Up to where a room was received whole, and when that was looked at last. */
type SecureReceivedHead = { instance: string; device: string; seq: number; checkedAt: number };

/** What stands beside a wire for the relay and for those who decide about it. */
export type SecureMetadata = {
  genesis?: SecureGenesis;
  admission?: SecureAdmission;
  lifecycle?: SecureLifecycleReceipt;
  recovery?: { oldWireId: string };
  /** Of a commit that the engine offers by itself: the place of the one that nobody could open. */
  instead?: number;
};

const MOST_TRIES = 4;
const MOST_BATCHES = 10;
const LONGEST_METADATA = 200_000;

/**
 * The engine, the relay and the archive of one profile, and what is remembered of its rooms as long as the coordinator is open.
 * The operations of a coordinator are functions over this, one at a time: those named `…Locked` are steps of an operation, and never
 * wait for its turn.
 */
export class CoordinatorCore {
  /** Messages since the last renewal of the room's keys. Without an entry they are renewed before the next one. */
  readonly updateCounts = new Map<string, number>();
  /** Rooms in which another commit has won over an own one. */
  readonly discardedUpdates = new Set<string>();
  /** Why a room takes no new work. */
  readonly deliveryBlocks = new Map<string, string>();
  /** Rooms for which the relay wouldn't take what waits, when it was offered last. */
  refusedRooms: ReadonlySet<string> = new Set();
  /** The state of each room that its lifecycle was last moved on in. */
  readonly lifecycleEpochs = new Map<string, string>();
  /** The state of the engine in which all lifecycles were moved on: there is nothing to do in it. */
  progressedLifecycles = '';
  readonly receivedHeads = new Map<string, SecureReceivedHead>();
  resumeLifecycle = true;
  claimAttempts = 0;
  #isClosed = false;
  #rooms: { instance: string; revision: number; groups: SecureRoomState[] } | undefined;

  constructor(
    readonly owner: string,
    readonly store: SecureCoordinatorStore,
    readonly relay: SecureMessagingRelay,
    readonly archive: SecureCoordinatorArchive,
  ) {
    demand(isHex(owner, 64), 'SECURE_INVALID_OWNER');
  }

  get isDeferred(): boolean {
    return this.archive.defer === true;
  }

  close(): void {
    this.#isClosed = true;
    this.receivedHeads.clear();
  }

  assertOpen(): void {
    demand(!this.#isClosed, 'SECURE_CLOSED');
  }

  async status(): Promise<SecureMessagingStatus | null> {
    this.assertOpen();
    const status = await this.store.status(this.owner);
    this.assertOpen();
    return status;
  }

  async device(): Promise<ReadySecureStatus> {
    const status = await this.status();
    if (!status?.ready || !status.device || !isHex(status.instance, 32)) {
      throw new SecureConversationError('SECURE_DEVICE_VERIFICATION_REQUIRED');
    }
    return { ...status, device: status.device };
  }

  /** Tries again when somebody else has changed the engine's state meanwhile. */
  async execute(
    operation: SecureOperation,
    trust?: SecureInitialTrust,
    position?: { room: string; seq: number },
  ): Promise<{ instance: string; revision: number; public: SecurePublicState }> {
    for (let tries = 1; ; tries++) {
      const status = await this.status();
      if (!status?.instance) throw new SecureConversationError('SECURE_DEVICE_VERIFICATION_REQUIRED');
      try {
        return await this.store.execute(this.owner, status.instance, status.revision, operation, trust, position);
      } catch (error) {
        const isConflict = error instanceof Error && error.message === 'REVISION_CONFLICT';
        if (!isConflict || tries === MOST_TRIES) throw error;
      }
    }
  }

  /** Only on the state that the caller has decided by. */
  async executeAt(
    { instance, revision }: { instance: string; revision: number },
    operation: SecureOperation,
    {
      trust,
      position,
      guard,
    }: {
      trust?: SecureInitialTrust;
      position?: { room: string; seq: number };
      guard?: SecureRecoveryGuard;
    } = {},
  ): Promise<SecurePublicState> {
    const result = await this.store.execute(this.owner, instance, revision, operation, trust, position, guard);
    return result.public;
  }

  /** Read anew when the engine's state has changed: it takes its time with many rooms. */
  async groups(): Promise<readonly SecureRoomState[]> {
    const status = await this.status();
    const known = this.#rooms;
    if (known && status?.instance === known.instance && status.revision === known.revision) return known.groups;
    const { instance, revision, public: state } = await this.execute({ op: 'status' });
    const { groups } = state;
    if (!Array.isArray(groups)) throw new SecureConversationError('SECURE_INVALID_STATUS');
    this.#rooms = { instance, revision, groups };
    return groups;
  }

  async room(conversation: string): Promise<SecureRoomState | undefined> {
    return (await this.groups()).find(room => room.conversation === conversation);
  }

  /** Leaves received messages with their chats, and takes them out of the engine once they are there. */
  async drainArchiveLocked(): Promise<void> {
    if (this.isDeferred) return;
    const { instance } = await this.device();
    for (let batch = 0; batch < MOST_BATCHES; batch++) {
      const entries = await this.store.pending(this.owner, instance, true);
      if (entries.length === 0) return;
      for (const entry of entries) {
        this.assertOpen();
        await this.archive.save(entry);
        this.assertOpen();
        await this.store.acknowledge(this.owner, instance, entry.queueId, true);
      }
    }
    throw new SecureConversationError('SECURE_ARCHIVE_BACKLOG');
  }

  assertDeliveryReady(room: string): void {
    const code = this.deliveryBlocks.get(room);
    if (code !== undefined) throw new SecureConversationError(code, { room });
  }
}

export function asCheckpoint({ policy, epoch, transcript, policyDigest }: SecureRoomState): SecurePolicyCheckpoint {
  return { policy: parseSecurePolicy(policy), epoch, transcript, policyDigest };
}

export function cursorOf({ cursors }: SecureMessagingStatus, room: string): number {
  return cursors?.find(cursor => cursor.room === room)?.seq ?? 0;
}

export function readMetadata(metadata: string | null | undefined): SecureMetadata {
  return metadata ? (decodeJSON(metadata) as SecureMetadata) : {};
}

/** A record in base64. Bytes that aren't UTF-8 fail, unlike in a text for people. */
export function decodeJSON(text: unknown): unknown {
  try {
    if (typeof text === 'string' && text.length <= LONGEST_METADATA) {
      const json = decodeUtf8(decodeBase64(text));
      const value: unknown = encodeMediaBase64(encodeUtf8(json)) === text && JSON.parse(json);
      if (isRecord(value)) return value;
    }
  } catch {
    // Refused below.
  }
  throw new SecureConversationError('SECURE_INVALID_METADATA');
}

export function isSequence(value: unknown): value is number {
  return isIntegerWithin(value, 1);
}
