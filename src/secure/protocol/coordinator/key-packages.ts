/*
 * Handles the key packages by which devices get into rooms, from both sides: it claims those of
 * other devices and keeps the relay stocked with this device's own. Packages from the relay and
 * from the engine alike pass `parseSecureKeyPackage` before they are used. A claim gets its
 * request id from a counter on the shared core, and stocking goes back and forth between the
 * engine's pool and the relay until no package is reported gone or the passes run out. After each
 * relay call the core must still be open.
 */
import { areDistinct, isExactRecord, isHex, isIdentifier, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { encodeMediaBase64, encodeUtf8, hex, unhex } from '@/core/crypto/codecs';
import { isSameMember } from '@/native/secure-engine/policies';
import type { SecureChatContext, SecureKeyPackage, SecureMember, SecurePolicy } from '@/native/secure-engine/records';
import { keyPackageBytes } from '@/native/secure-engine/signed-bytes';
import { sha256 } from '@/platform/sha256';
import { isSigned, parseSecureDeviceCard } from '../trust/device-card';
import type { ReadySecureStatus, SecurePackageClaim } from './contracts';
import type { CoordinatorCore } from './core';
import { demand, SecureConversationError } from './error';

const PACKAGE = [
  'v',
  'account',
  'accountId',
  'device',
  'signatureKey',
  'id',
  'keyPackage',
  'createdAt',
  'expiresAt',
  'signature',
];
const LONGEST_PACKAGE = 32_768;
const CLOCK_SKEW = 60_000;
const WEEK = 604_800_000;
const MOST_PASSES = 4;
const POOL = 8;
const MOST_AVAILABLE = 16;

/** Names one claim, or one recovery: each call gives another id. */
export async function securePackageClaimId(approvalDigest: string, attempt: number): Promise<string> {
  if (!isHex(approvalDigest, 128) || !isIntegerWithin(attempt, 1)) throw new Error('SECURE_INVALID_PACKAGE_CLAIM');
  // The count tells apart two calls within one millisecond. The time tells apart calls of a
  // coordinator opened later, whose count starts from 0 again.
  const text = `Rivu package claim request v3\n${JSON.stringify([approvalDigest, Date.now(), attempt])}`;
  return hex((await sha256(encodeUtf8(text))).subarray(0, 16));
}

export function nextClaimId(core: CoordinatorCore, approvalDigest: string): Promise<string> {
  // Raised before anything is awaited, so overlapping calls get different numbers. The first is 1,
  // the least that is accepted.
  return securePackageClaimId(approvalDigest, ++core.claimAttempts);
}

/** The package when it is sound at `now`, signed by its device, and that device is `pin`. */
export async function parseSecureKeyPackage(
  value: unknown,
  now: number,
  pin?: SecureMember,
): Promise<Readonly<SecureKeyPackage>> {
  const invalid = new Error('SECURE_INVALID_KEY_PACKAGE');
  if (!isExactRecord(value, PACKAGE)) throw invalid;
  const { keyPackage, createdAt, expiresAt, signature } = value;
  // Two hex digits make a byte, hence the even length. With `now` at 1,000,000, `createdAt` may
  // reach 1,060,000, since another device's clock can run ahead by a minute. `expiresAt` must then
  // be at least 1,060,001, later than both times, and at most a week after `createdAt`.
  if (
    value.v !== 3 ||
    !isIdentifier(value.account, 64) ||
    !isIdentifier(value.accountId, 32) ||
    !isIdentifier(value.device, 32) ||
    !isIdentifier(value.signatureKey, 64) ||
    !isIdentifier(value.id, 64) ||
    typeof keyPackage !== 'string' ||
    keyPackage.length < 2 ||
    keyPackage.length > LONGEST_PACKAGE ||
    keyPackage.length % 2 !== 0 ||
    !isHex(keyPackage, keyPackage.length) ||
    !isIntegerWithin(createdAt, 1, now + CLOCK_SKEW) ||
    !isIntegerWithin(expiresAt, Math.max(now, createdAt) + 1, createdAt + WEEK) ||
    !isIdentifier(signature, 128)
  ) {
    throw invalid;
  }
  // The remaining checks and the freezing work on a copy, so the caller's object stays as it was
  // and later changes to it don't reach the result.
  const entry = { ...value } as SecureKeyPackage;
  // The signature only proves that the package fits the key it names itself. The pin ties it to
  // the member that the caller means.
  if (pin && !isSameMember(entry, pin)) throw new Error('SECURE_PACKAGE_PIN_MISMATCH');
  const isSound = isSigned(signature, keyPackageBytes(entry), entry.signatureKey);
  // The id has to be the SHA-256 of the package's bytes, so equal ids mean equal packages.
  if (!isSound || hex(await sha256(unhex(keyPackage))) !== entry.id) throw invalid;
  return Object.freeze(entry);
}

/** Fetches a key package of each target, in their order, as the engine takes them. */
export async function claimLocked(
  core: CoordinatorCore,
  claim: Omit<SecurePackageClaim, 'attempt'>,
  now: number,
  attempt?: string,
): Promise<string[]> {
  const { targets, policy } = claim;
  if (targets.length === 0) return [];
  const reply = await core.relay.claimPackages({ ...claim, ...(attempt !== undefined && { attempt }) });
  core.assertOpen();
  const mismatch = 'SECURE_PACKAGE_MISMATCH';
  demand(isRecord(reply) && reply.ok === true && isHex(reply.claim, 64), mismatch);
  const { room, packages } = reply;
  demand(room === policy.conversation && Array.isArray(packages) && packages.length === targets.length, mismatch);
  const claimed = await Promise.all(
    targets.map(target => {
      // Looked up by device, as the relay may answer in another order, while the result follows
      // `targets`. No package or two for one device fail the whole claim.
      const own = (packages as unknown[]).filter(entry => isRecord(entry) && entry.device === target.device);
      demand(own.length === 1, mismatch);
      return parseSecureKeyPackage(own[0], now, target);
    }),
  );
  // Entries for different devices could still carry the same package bytes, and would then share
  // an id.
  demand(areDistinct(claimed.map(entry => entry.id)), mismatch);
  // The relay's packages are in hex, while the engine is given base64.
  return claimed.map(entry => encodeMediaBase64(unhex(entry.keyPackage)));
}

/** What `claimLocked` is asked with for a change of a room's members. */
export async function claimFor(
  core: CoordinatorCore,
  { device }: ReadySecureStatus,
  kind: SecurePackageClaim['kind'],
  { digest, context, policy }: { digest: string; context: SecureChatContext; policy: SecurePolicy },
  targets: SecureMember[],
  now: number,
  attempt?: string,
): Promise<string[]> {
  // Checked before an id is drawn, so a change that adds nobody doesn't use up a number.
  if (targets.length === 0) return [];
  const request = await nextClaimId(core, digest);
  return claimLocked(core, { device: device.device, request, kind, context, policy, targets }, now, attempt);
}

/** Sees to it that the relay has key packages of this device, by which others let it into their rooms. */
export async function replenishLocked(
  core: CoordinatorCore,
  accountId?: string,
  known: readonly string[] = [],
): Promise<void> {
  if (core.isDeferred) return;
  const { device } = await core.device();
  let claimed = [...known];
  for (let pass = 0; pass < MOST_PASSES; pass++) {
    const account = accountId !== undefined && { accountId };
    // Packages that the relay reported gone in one pass are named to the engine in the next,
    // together with the request for a pool of eight.
    const result = await core.execute({ op: 'package_pool', target: POOL, claimed, ...account });
    const { packagePool: pool } = result.public;
    if (!Array.isArray(pool) || pool.length > POOL) throw new SecureConversationError('SECURE_INVALID_KEY_PACKAGE');
    const now = sharedTime();
    const packages = await Promise.all(pool.map(entry => parseSecureKeyPackage(entry, now, device)));
    // Without an account id the caller may not have registered the device, as `startDevice` does
    // just before. The card then goes out ahead of the first packages, with the account id taken
    // from one of them.
    if (pass === 0 && accountId === undefined && packages[0]) await registerDevice(core, packages[0].accountId, now);
    const reply = await core.relay.publishPackages(device.device, packages);
    core.assertOpen();
    // A reply that isn't a record with `ok` becomes `false` here, which `readPackageCounts`
    // refuses.
    const { claimed: gone } = readPackageCounts(isRecord(reply) && reply.ok === true && reply);
    // The relay may only report packages sent to it in this pass, so no foreign id gets to the
    // engine as claimed.
    demand(areDistinct(gone) && gone.every(id => packages.some(entry => entry.id === id)), 'SECURE_INVALID_RELAY');
    if (gone.length === 0) return;
    claimed = gone;
  }
}

/** How many packages others can still fetch, and which are gone. */
export function readPackageCounts(value: unknown): { available: number; claimed: string[] } {
  demand(isRecord(value), 'SECURE_INVALID_RELAY');
  const { available, claimed } = value;
  demand(
    isIntegerWithin(available, 0, MOST_AVAILABLE) &&
      Array.isArray(claimed) &&
      claimed.length <= MOST_AVAILABLE &&
      claimed.every(id => isHex(id, 64)),
    'SECURE_INVALID_RELAY',
  );
  return { available, claimed };
}

/** Tells the relay of this device, for another week. */
export async function registerDevice(core: CoordinatorCore, accountId: string, createdAt: number) {
  const times = { createdAt, expiresAt: createdAt + WEEK };
  const { deviceCard } = (await core.execute({ op: 'device_card', accountId, ...times })).public;
  // The card is checked as of the time it was made for, not the present one.
  const card = parseSecureDeviceCard(deviceCard, createdAt);
  await core.relay.register(card);
  core.assertOpen();
  return card;
}
