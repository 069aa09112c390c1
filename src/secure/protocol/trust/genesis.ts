/*
 * Produces the bytes that are signed for a genesis or an admission, and the digest by which such a
 * signed anchor is known. Signing and checking share one path: a fingerprint function rebuilds the
 * bytes through the matching signing function, verifies the signature over them and hashes them
 * with SHA-512. `parseAnchor` holds the rules common to both kinds, while the signing functions
 * add those on the revision.
 */
import { sha512 } from '@noble/hashes/sha2.js';
import { isExactRecord, isHex, isIdentifier, isIntegerWithin, type UnknownRecord } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import type { SecureAdmission, SecureAttempt, SecureChatContext, SecurePolicy } from '@/native/secure-engine/records';
import { admissionBytes, genesisBytes } from '@/native/secure-engine/signed-bytes';
import { conversationContext, secureConversationId } from './chat-context';
import { isSigned } from './device-card';
import { parseSecureAttempt, parseSecurePolicy } from './policy';
import { requireTrust, trustFailure } from './trust-failure';

type Anchor = { context: SecureChatContext; policy: SecurePolicy; creator: string; attempt?: SecureAttempt };

const GENESIS = ['v', 'context', 'policy', 'creator', 'signature'];
const ADMISSION = [...GENESIS, 'previousEpoch', 'previousTranscript', 'previousPolicy'];

/** What the creator of a room signs, once context, policy and creator go together. */
export function secureGenesisSigningBytes(
  context: unknown,
  policy: unknown,
  creator: unknown,
  attempt?: unknown,
): Uint8Array {
  const anchor = parseAnchor({ context, policy, creator, attempt });
  if (anchor.policy.revision !== 1) throw trustFailure();
  return genesisBytes({ v: 3, ...anchor });
}

/** What an administrator signs who lets devices into a room that is under way. */
export function secureAdmissionSigningBytes(admission: Omit<SecureAdmission, 'signature'>): Uint8Array {
  const { v, previousEpoch, previousTranscript, previousPolicy } = admission;
  const anchor = parseAnchor(admission);
  // A genesis takes revision 1 only and an admission starts at 2, so one policy can never serve
  // for both.
  if (
    v !== 3 ||
    anchor.policy.revision < 2 ||
    !isIntegerWithin(previousEpoch, 1) ||
    !isIdentifier(previousTranscript, 64) ||
    !isIdentifier(previousPolicy, 64)
  ) {
    throw trustFailure();
  }
  return admissionBytes({ v, ...anchor, previousEpoch, previousTranscript, previousPolicy });
}

/** The anchor of the room that a signed genesis founds. */
export function secureGenesisFingerprint(genesis: unknown): string {
  // Unknown fields are refused because the signature would not cover them. `v` is checked here
  // since the signing function writes its own 3 instead of taking this one.
  requireTrust(isExactRecord(genesis, GENESIS, ['attempt']) && genesis.v === 3);
  const { context, policy, creator, attempt } = genesis;
  return signedDigest(genesis, secureGenesisSigningBytes(context, policy, creator, attempt));
}

/** The anchor of a device that a signed admission lets in. */
export function secureAdmissionFingerprint(admission: unknown): string {
  if (!isExactRecord(admission, ADMISSION, ['attempt'])) throw trustFailure();
  return signedDigest(admission, secureAdmissionSigningBytes(admission as SecureAdmission));
}

/**
 * The key comes from the policy's entry for the creator. That the creator is an administrator was
 * settled when `bytes` was made, so the bytes must be built first, as both callers do.
 */
function signedDigest({ policy, creator, signature }: UnknownRecord, bytes: Uint8Array): string {
  const signer = parseSecurePolicy(policy).members.find(member => member.device === creator);
  requireTrust(signer !== undefined && isHex(signature, 128) && isSigned(signature, bytes, signer.signatureKey));
  // The signature is not part of the digest, which therefore names the content that was signed.
  return hex(sha512(bytes));
}

/**
 * Ties the policy to the room: its conversation must be the one derived from the context. For a
 * peer chat, accounts are counted and not devices, so members of accounts A, A and B still count
 * as two.
 */
function parseAnchor(value: UnknownRecord): Anchor {
  const context = conversationContext(value.context);
  const policy = parseSecurePolicy(value.policy);
  const { creator } = value;
  const accounts = new Set(policy.members.map(member => member.account));
  if (
    policy.conversation !== secureConversationId(context) ||
    !isIdentifier(creator, 32) ||
    !policy.administrators.includes(creator) ||
    (context.kind === 'peer' && !(accounts.size === 2 && context.accounts.every(account => accounts.has(account))))
  ) {
    throw trustFailure();
  }
  return {
    context,
    policy,
    creator,
    ...(value.attempt !== undefined && { attempt: parseSecureAttempt(value.attempt) }),
  };
}
