import type { SecureLifecycleStatus, SecureMember, SecurePolicy } from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { chatFailure } from './target';

/** The members of a room at one moment. */
export type SecurePolicyCheckpoint = {
  readonly policy: SecurePolicy;
  readonly policyDigest: string;
  readonly epoch: number;
  readonly transcript: string;
};

/** The signed will of this device: it counts as the object that was made for it. */
export type SecureGroupApproval = { readonly digest: string };

export type SecureGroupChange =
  | { readonly action: 'role'; readonly target: string; readonly role: 'admin' | 'member' }
  | { readonly action: 'leave' }
  | { readonly action: 'close' };

/** What groups need of the secure rooms of a profile. */
export type SecureGroupSession = {
  status(): Promise<SecureMessagingStatus | null>;
  readonly coordinator: {
    /** After an exchange with the relay. */
    checkpoint(room: string): Promise<SecurePolicyCheckpoint>;
    /** As this device knows it. */
    localCheckpoint(room: string): Promise<SecurePolicyCheckpoint>;
    /** Also of a room that is being left or closed. */
    prepareGroupLifecycle(room: string): Promise<SecurePolicyCheckpoint>;
    groupLifecycleStatus(room: string): Promise<SecureLifecycleStatus | undefined>;
    groupLifecycle(room: string, approval: SecureGroupApproval): Promise<void>;
    changeMembers(room: string, approval: SecureGroupApproval, cards: readonly never[], now: number): Promise<void>;
    synchronize(): Promise<void>;
  };
};

/*
 * The secure relay isn't reached from here yet. No group is secure without it, so nothing below is called for one that isn't.
 */

export async function secureMessagingSession(_owner: string): Promise<SecureGroupSession> {
  throw chatFailure();
}

export function approveSecureMembership(
  _checkpoint: SecurePolicyCheckpoint,
  _policy: SecurePolicy,
  _devices: readonly never[],
  _actor: SecureMember,
  _instance: string,
): SecureGroupApproval {
  throw chatFailure();
}

export function approveSecureGroupLifecycle(
  _groupId: string,
  _id: string,
  _change: SecureGroupChange,
  _checkpoint: SecurePolicyCheckpoint,
  _actor: SecureMember,
  _instance: string,
): SecureGroupApproval {
  throw chatFailure();
}
