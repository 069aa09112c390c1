import { isHex, isIntegerWithin } from '@/basics/record-checks';
import type {
  QueuedOutboxJob,
  SecureInitialTrust,
  SecureOperation,
  SecurePublicState,
  SecureRecoverableSend,
  SecureRecoveryArchiveRecord,
  SecureRecoveryGuard,
  SecureRelayEntry,
} from '@/native/secure-engine/records';
import {
  type SecureMessagingModule,
  type SecureMessagingStatus,
  secureMessagingModule,
} from '@/native/secure-messaging';
import { secureOwner } from '../records/identifiers';

/** Where an operation has led. The next one names this instance and revision. */
export type SecureEngineResult = { instance: string; revision: number; public: SecurePublicState };

export type QueueDisposition = 'published' | 'accepted-original' | 'retired';

/** Resolves when the engine can be asked, which it can from the start. */
export async function readySecureMessaging(): Promise<void> {}

export type SecureMessagingBridge = ReturnType<typeof createSecureMessagingBridge>;

/**
 * The road to an engine that holds the secure state of profiles. An operation on a state that has moved on fails with
 * "REVISION_CONFLICT": read the status and try again.
 */
export function createSecureMessagingBridge(engine: () => SecureMessagingModule) {
  async function pending(owner: string, instance: string, archive: true, room?: string): Promise<SecureRelayEntry[]>;
  async function pending(owner: string, instance: string, archive?: false, room?: string): Promise<QueuedOutboxJob[]>;
  async function pending(owner: string, instance: string, archive = false, room?: string): Promise<unknown[]> {
    checkInstance(owner, instance);
    return JSON.parse(await engine().pending(owner, instance, archive, room ?? null));
  }

  return {
    /** With `legacyBlocked` a placeholder that keeps ordinary writes back; without it the beginning of a new device. */
    async beginInstance(owner: string, legacyBlocked = false): Promise<SecureMessagingStatus> {
      secureOwner(owner);
      return JSON.parse(await engine().beginInstance(owner, legacyBlocked));
    },

    async status(owner: string): Promise<SecureMessagingStatus | null> {
      secureOwner(owner);
      const status = await engine().status(owner);
      return status ? JSON.parse(status) : null;
    },

    async execute(
      owner: string,
      instance: string,
      revision: number,
      operation: SecureOperation,
      trust?: SecureInitialTrust,
      relayPosition?: { room: string; seq: number },
      recoveryGuard?: SecureRecoveryGuard,
    ): Promise<SecureEngineResult> {
      checkInstance(owner, instance);
      checkRevision(revision);
      const result = await engine().execute(
        owner,
        instance,
        revision,
        JSON.stringify(operation),
        jsonOrNull(trust),
        jsonOrNull(relayPosition),
        jsonOrNull(recoveryGuard),
      );
      return JSON.parse(result);
    },

    async advanceCursor(
      owner: string,
      instance: string,
      room: string,
      current: number,
      next: number,
    ): Promise<unknown> {
      checkInstance(owner, instance);
      return JSON.parse(await engine().advanceCursor(owner, instance, room, current, next));
    },

    async beginChallenge(
      owner: string,
      instance: string | undefined,
      peer: string,
    ): Promise<{ nonce: string; expires: number }> {
      secureOwner(owner, instance);
      if (!isHex(peer, 64)) throw new Error('INVALID_SECURE_DEVICE');
      return JSON.parse(await engine().beginChallenge(owner, instance ?? null, peer));
    },

    /** Received messages that wait for their chats with `archive`, else protocol messages that wait for the relay: in their order. */
    pending,

    async acknowledge(
      owner: string,
      instance: string,
      queueId: string,
      archive = false,
      disposition: QueueDisposition = 'published',
    ): Promise<void> {
      checkInstance(owner, instance);
      await engine().acknowledge(owner, instance, queueId, archive, disposition);
    },

    async recoverable(owner: string, instance: string, room?: string): Promise<SecureRecoverableSend[]> {
      checkInstance(owner, instance);
      return JSON.parse(await engine().recoverable(owner, instance, room ?? null));
    },

    async recoveryArchive(owner: string, instance: string): Promise<SecureRecoveryArchiveRecord[]> {
      checkInstance(owner, instance);
      return JSON.parse(await engine().recoveryArchive(owner, instance));
    },

    async acknowledgeRecoveryArchive(owner: string, instance: string, recordId: string): Promise<void> {
      checkInstance(owner, instance);
      await engine().acknowledgeRecoveryArchive(owner, instance, recordId);
    },

    async cancelRecovery(owner: string, instance: string, revision: number, cancellation: object): Promise<unknown> {
      checkInstance(owner, instance);
      return JSON.parse(await engine().cancelRecovery(owner, instance, revision, JSON.stringify(cancellation)));
    },

    /** Ends the owner's device with its rooms and queues. */
    async retire(owner: string): Promise<void> {
      secureOwner(owner);
      await engine().retire(owner);
    },
  };
}

/** The app's own. */
export const secureMessaging = createSecureMessagingBridge(secureMessagingModule);

/** Unlike `secureOwner`, which lets a missing instance pass. */
function checkInstance(owner: string, instance: string): void {
  secureOwner(owner, instance ?? '');
}

function checkRevision(revision: number): void {
  if (!isIntegerWithin(revision, 0)) throw new Error('INVALID_SECURE_REVISION');
}

function jsonOrNull(record: object | undefined): string | null {
  return record === undefined ? null : JSON.stringify(record);
}
