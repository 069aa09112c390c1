/*
 * Turns unknown values into members, policies, checkpoints and attempts, or throws the common
 * trust failure. Members and policies are left to the engine's readers, whose empty result becomes
 * that failure; checkpoints and attempts are checked here and rebuilt field by field, so their key
 * order does not depend on the input.
 */
import { isExactRecord, isIdentifier, isIntegerWithin } from '@/basics/record-checks';
import { readMember, readPolicy } from '@/native/secure-engine/policies';
import type { SecureAttempt, SecureMember, SecurePolicy, SecurePolicyCheckpoint } from '@/native/secure-engine/records';
import { trustFailure } from './trust-failure';

export function parseSecureMember(value: unknown): SecureMember {
  return readMember(value) ?? refuse();
}

/** Gives the members and administrators in their one order. */
export function parseSecurePolicy(value: unknown): SecurePolicy {
  return readPolicy(value) ?? refuse();
}

export function parseSecureCheckpoint(value: unknown): SecurePolicyCheckpoint {
  if (
    !isExactRecord(value, ['policy', 'epoch', 'transcript', 'policyDigest']) ||
    !isIntegerWithin(value.epoch, 1) ||
    !isIdentifier(value.transcript, 64) ||
    !isIdentifier(value.policyDigest, 64)
  ) {
    throw trustFailure();
  }
  const { epoch, transcript, policyDigest } = value;
  // The check above covers only the presence of `policy`; its contents are judged here and can
  // still cause a refusal.
  return { policy: parseSecurePolicy(value.policy), epoch, transcript, policyDigest };
}

/** What an approval rests on names something: unlike on the wire, zeros only are refused. */
export function parseSecureAttempt(value: unknown): SecureAttempt {
  if (
    !isExactRecord(value, ['generation', 'id', 'replaces']) ||
    !isIntegerWithin(value.generation, 1) ||
    !isIdentifier(value.id, 32) ||
    !isIdentifier(value.replaces, 128)
  ) {
    throw trustFailure();
  }
  return { generation: value.generation, id: value.id, replaces: value.replaces };
}

/**
 * A `throw` statement cannot follow `??`, so this wraps it; the `never` type leaves the parsers'
 * result types free of null.
 */
function refuse(): never {
  throw trustFailure();
}
