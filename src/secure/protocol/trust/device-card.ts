/*
 * Decides whether a device card can be believed at a given time and computes the fingerprint that
 * stands for its device. Parsing checks the shape and ranges first and the signature last, with
 * the key that the card itself names. A valid card therefore proves only that the holder of that
 * key signed it; whose device it is has to be established elsewhere, for instance by comparing
 * fingerprints.
 */
import { ed25519 } from '@noble/curves/ed25519.js';
import { sha512 } from '@noble/hashes/sha2.js';
import { isExactRecord, isHex, isIdentifier, isIntegerWithin } from '@/basics/record-checks';
import { hex, unhex } from '@/core/crypto/codecs';
import type { SecureDeviceCard } from '@/native/secure-engine/records';
import { deviceCardBytes, domainBytes } from '@/native/secure-engine/signed-bytes';
import { trustFailure } from './trust-failure';

const CARD = [
  'v',
  'account',
  'accountId',
  'device',
  'signatureKey',
  'keyPackage',
  'createdAt',
  'expiresAt',
  'signature',
];
/**
 * Counted in hex digits, so it allows 65,536 bytes.
 */
const LONGEST_PACKAGE = 131_072;
const CLOCK_SKEW = 60_000;
const WEEK = 604_800_000;

/** The card when it is sound at `now` and signed by its device. */
export function parseSecureDeviceCard(value: unknown, now: number): SecureDeviceCard {
  if (!isExactRecord(value, CARD)) throw trustFailure();
  const { keyPackage, createdAt, expiresAt, signature } = value;
  // The order matters: `createdAt` is known to be an integer before the bounds of `expiresAt` are
  // computed from it. A card may be dated up to a minute ahead of `now`, but must expire after
  // both moments and within a week of its creation.
  if (
    value.v !== 3 ||
    !isDevice(value) ||
    typeof keyPackage !== 'string' ||
    keyPackage.length < 2 ||
    keyPackage.length > LONGEST_PACKAGE ||
    keyPackage.length % 2 !== 0 ||
    !isHex(keyPackage, keyPackage.length) ||
    !isIntegerWithin(now, 1) ||
    !isIntegerWithin(createdAt, 1, now + CLOCK_SKEW) ||
    !isIntegerWithin(expiresAt, Math.max(now, createdAt) + 1, createdAt + WEEK) ||
    !isHex(signature, 128)
  ) {
    throw trustFailure();
  }
  const card = { ...value } as SecureDeviceCard;
  if (!isSigned(signature, deviceCardBytes(card), card.signatureKey)) throw trustFailure();
  return card;
}

/** What two people compare to know that a device is whose it claims to be. */
export function secureDeviceFingerprint(
  device: Pick<SecureDeviceCard, 'account' | 'accountId' | 'device' | 'signatureKey'>,
): string {
  if (!isDevice(device)) throw trustFailure();
  const { account, accountId, device: id, signatureKey } = device;
  return hex(sha512(domainBytes('device-fingerprint', [account, accountId, id, signatureKey])));
}

function isDevice(
  value: { readonly [Name in 'account' | 'accountId' | 'device' | 'signatureKey']?: unknown },
): boolean {
  return (
    isIdentifier(value.account, 64) &&
    isIdentifier(value.accountId, 32) &&
    isIdentifier(value.device, 32) &&
    isIdentifier(value.signatureKey, 64)
  );
}

/** The hex texts have their lengths. */
export function isSigned(signature: string, bytes: Uint8Array, signatureKey: string): boolean {
  // Bytes that make the library throw count as a wrong signature, so callers have a single failure
  // to handle.
  try {
    return ed25519.verify(unhex(signature), bytes, unhex(signatureKey));
  } catch {
    return false;
  }
}
