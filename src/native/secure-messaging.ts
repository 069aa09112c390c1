import { findNativeModule } from './find-module';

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
  const module = findNativeModule<SecureMessagingModule>('RivuSecureMessaging');
  if (!module) throw new Error('The secure messaging engine is missing');
  return module;
}
