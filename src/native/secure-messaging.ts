import { findNativeModule } from './find-module';
import { secureMessagingStandIn } from './stand-ins/secure-messaging';

/** The engine's view of one profile. */
export type SecureMessagingStatus = {
  owner: string;
  /** Empty only for a placeholder whose state is lost. */
  instance: string;
  /** Counts the changes: each one names the revision that it was made on. */
  revision: number;
  /** The instance has its device. */
  ready: boolean;
  device?: { account: string; device: string; signatureKey: string };
  /** One for each secure chat. */
  fences: { contextKey: string; room: string; anchorKind: 'genesis' | 'admission'; anchorDigest: string }[];
  /** The devices that the owner trusts, by contact. */
  authorities: { peer: string; pins: { device: string; signatureKey: string }[] }[];
  /** Contacts who have moved to secure chats with the owner. */
  upgradedPeers: string[];
  /** Up to where each room has been received. */
  cursors?: { room: string; seq: number }[];
  /** No ordinary write may leave. */
  legacyBlocked?: boolean;
  requiresVerification?: boolean;
  /** Nothing has happened in the instance since it began blocked: the server may release the profile. */
  unusedRecovery?: boolean;
};

/**
 * The engine that holds the protocol state of every secure room. Records travel as JSON texts, absent ones as null.
 * A change made on a state that has moved on fails with a message that is exactly "REVISION_CONFLICT".
 */
export type SecureMessagingModule = {
  beginInstance(owner: string, legacyBlocked: boolean): Promise<string>;
  /** Nothing for an owner without state. */
  status(owner: string): Promise<string | null>;
  execute(
    owner: string,
    instance: string,
    revision: number,
    operation: string,
    trust: string | null,
    relayPosition: string | null,
    recoveryGuard: string | null,
  ): Promise<string>;
  advanceCursor(owner: string, instance: string, room: string, current: number, next: number): Promise<string>;
  beginChallenge(owner: string, instance: string | null, peer: string): Promise<string>;
  /** `archive`: received messages waiting for their chats; otherwise outgoing protocol messages. */
  pending(owner: string, instance: string, archive: boolean, room: string | null): Promise<string>;
  acknowledge(
    owner: string,
    instance: string,
    queueId: string,
    archive: boolean,
    disposition: 'published' | 'accepted-original' | 'retired',
  ): Promise<void>;
  recoverable(owner: string, instance: string, room: string | null): Promise<string>;
  recoveryArchive(owner: string, instance: string): Promise<string>;
  acknowledgeRecoveryArchive(owner: string, instance: string, recordId: string): Promise<void>;
  cancelRecovery(owner: string, instance: string, revision: number, cancellation: string): Promise<string>;
  retire(owner: string): Promise<void>;
};

export function secureMessagingModule(): SecureMessagingModule {
  return findNativeModule<SecureMessagingModule>('RivuSecureMessaging') ?? secureMessagingStandIn;
}

/** Null for an owner that the engine has no state of. */
export async function readSecureMessagingStatus(owner: string): Promise<SecureMessagingStatus | null> {
  const status = await secureMessagingModule().status(owner);
  return status ? JSON.parse(status) : null;
}
