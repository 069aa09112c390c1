/*
 * Supplies tests with devices that hold real Ed25519 keys and sign their own cards, geneses and
 * admissions. Keys and device ids derive from a small number and times from `NOW`, so the same
 * inputs give the same records. Anchors are signed over the bytes of the production signing
 * functions, which means that those rules apply to test data as well.
 */
import { ed25519 } from '@noble/curves/ed25519.js';
import { idOf } from '@/basics/numbered-ids.fixture';
import { hex } from '@/core/crypto/codecs';
import type {
  SecureAdmission,
  SecureDeviceCard,
  SecureGenesis,
  SecureMember,
  SecurePolicy,
} from '@/native/secure-engine/records';
import { deviceCardBytes } from '@/native/secure-engine/signed-bytes';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { secureAdmissionSigningBytes, secureGenesisSigningBytes } from './genesis';

export const NOW = 1_800_000_000_000;

/** A device that signs for itself. */
export class TestDevice {
  readonly #key: Uint8Array;
  readonly member: SecureMember;
  readonly accountId: string;

  /**
   * Give each device its own number, as both the id and the key come from it. A byte array keeps
   * only the low eight bits, so 1 and 257 would share a key.
   */
  constructor(
    readonly account: string,
    number: number,
  ) {
    this.#key = new Uint8Array(32).fill(number);
    const signatureKey = hex(ed25519.getPublicKey(this.#key));
    this.member = { account, device: idOf(number), signatureKey };
    this.accountId = account.slice(0, 32);
  }

  sign(bytes: Uint8Array): string {
    return hex(ed25519.sign(bytes, this.#key));
  }

  /**
   * Changes go in before signing, so an altered card still has a matching signature. To test a bad
   * signature, alter the returned card. The default lifetime is seven days in milliseconds.
   */
  card(changes: Partial<SecureDeviceCard> = {}): SecureDeviceCard {
    const { accountId, member } = this;
    const times = { createdAt: NOW, expiresAt: NOW + 604_800_000 };
    const card = { v: 3, ...member, accountId, keyPackage: 'ab', ...times, ...changes } as const;
    return { ...card, signature: this.sign(deviceCardBytes(card)) };
  }

  /**
   * Throws for an anchor that breaks the signing rules, for example when this device is not an
   * administrator or the revision is not 1.
   */
  genesis(anchor: Omit<SecureGenesis, 'v' | 'creator' | 'signature'>): SecureGenesis {
    const { context, policy, attempt } = anchor;
    const creator = this.member.device;
    const signature = this.sign(secureGenesisSigningBytes(context, policy, creator, attempt));
    return { v: 3, ...anchor, creator, signature };
  }

  admission(anchor: Omit<SecureAdmission, 'v' | 'creator' | 'signature'>): SecureAdmission {
    const admission = { v: 3, ...anchor, creator: this.member.device } as const;
    return { ...admission, signature: this.sign(secureAdmissionSigningBytes(admission)) };
  }

  /** Of its engine. */
  status(changes: Partial<SecureMessagingStatus> = {}): SecureMessagingStatus {
    const { account: owner, member: device } = this;
    // Approvals used together with this status must carry the same instance, unless `changes`
    // replaces it.
    const instance = 'f'.repeat(32);
    const empty = { fences: [], authorities: [], upgradedPeers: [] };
    return { owner, instance, revision: 1, ready: true, device, ...empty, ...changes };
  }
}

/**
 * The first device is the only administrator, so the list must not be empty. Members stay in the
 * order given.
 */
export function policyOf(conversation: string, devices: TestDevice[], revision = 1): SecurePolicy {
  const members = devices.map(({ member }) => member);
  return { conversation, members, administrators: [devices[0]!.member.device], revision };
}
