import { bytesToHex, hexToBytes } from '@noble/ciphers/utils.js';
import { decodeKeyPackage, encodeKeyPackage } from 'ts-mls/keyPackage.js';
import { makeKeyPackage, type OwnKeyPackage, wireOf } from './groups';
import type { SecureDeviceCard, SecureInitialTrust, SecureKeyPackage, SecureMember } from './records';
import { deviceCardBytes, keyPackageBytes } from './signed-bytes';
import { type Draft, jsonKind } from './state';

type Device = {
  signKey: string;
  /** The server's name for the account. */
  accountId?: string;
  /** What the relay has of key packages, as far as it has told. */
  pool: SecureKeyPackage[];
  challenges: { nonce: string; peer: string; expires: number }[];
};

const WEEK_MS = 604_800_000;
const DAY_MS = 86_400_000;
const CHALLENGE_MS = 300_000;

const devices = jsonKind<Device>('device');
/** By their reference. One that others have fetched is kept until it is used: an invitation may wait for long. */
const keyPackages = jsonKind<{ publicPackage: string; initKey: string; leafKey: string }>('key-package');

export async function newDevice(draft: Draft, account: string): Promise<void> {
  const { status, tools } = draft;
  if (status.ready || account !== status.owner) throw new Error('SECURE_DEVICE_EXISTS');
  const { signKey, publicKey } = await tools.suite.signature.keygen();
  const device = { account, device: randomId(draft), signatureKey: bytesToHex(publicKey) };
  draft.put(devices, '', { signKey: bytesToHex(signKey), pool: [], challenges: [] });
  draft.status = { ...status, ready: true, device, legacyBlocked: false, unusedRecovery: false };
}

export function ownMember({ status }: Draft): SecureMember {
  if (!status.device) throw new Error('SECURE_DEVICE_MISSING');
  return status.device;
}

async function ownDevice(draft: Draft): Promise<Device> {
  const device = await draft.get(devices);
  if (!device) throw new Error('SECURE_DEVICE_MISSING');
  return device;
}

/** The record with the signature of this device. */
export async function signed<Fields extends object>(
  draft: Draft,
  fields: Fields,
  bytesOf: (fields: Fields) => Uint8Array,
): Promise<Fields & { signature: string }> {
  const { signKey } = await ownDevice(draft);
  const signature = await draft.tools.suite.signature.sign(hexToBytes(signKey), bytesOf(fields));
  return { ...fields, signature: bytesToHex(signature) };
}

export async function ownKeyPackage(draft: Draft): Promise<OwnKeyPackage> {
  const { signKey } = await ownDevice(draft);
  return makeKeyPackage(draft.tools, ownMember(draft), signKey);
}

/** The bytes of a new key package in hex, once its secrets are kept. */
async function publishedKeyPackage(draft: Draft): Promise<string> {
  const { publicPackage, secret, reference } = await ownKeyPackage(draft);
  draft.put(keyPackages, reference, {
    publicPackage: bytesToHex(encodeKeyPackage(publicPackage)),
    initKey: bytesToHex(secret.initPrivateKey),
    leafKey: bytesToHex(secret.hpkePrivateKey),
  });
  return bytesToHex(wireOf({ wireformat: 'mls_key_package', keyPackage: publicPackage }));
}

/** The package that one of `references` names. It opens one invitation, and is gone with it. */
export async function spendKeyPackage(draft: Draft, references: string[]): Promise<OwnKeyPackage | undefined> {
  for (const reference of references) {
    const held = await draft.get(keyPackages, reference);
    if (!held) continue;
    draft.remove(keyPackages, reference);
    const { signKey } = await ownDevice(draft);
    const secret = {
      initPrivateKey: hexToBytes(held.initKey),
      hpkePrivateKey: hexToBytes(held.leafKey),
      signaturePrivateKey: hexToBytes(signKey),
    };
    return { publicPackage: decodeKeyPackage(hexToBytes(held.publicPackage), 0)![0], secret, reference };
  }
  return undefined;
}

export async function deviceCard(
  draft: Draft,
  { accountId, createdAt, expiresAt }: { accountId: string; createdAt: number; expiresAt: number },
): Promise<SecureDeviceCard> {
  const keyPackage = await publishedKeyPackage(draft);
  draft.put(devices, '', { ...(await ownDevice(draft)), accountId });
  const card = { v: 3, ...ownMember(draft), accountId, keyPackage, createdAt, expiresAt } as const;
  return signed(draft, card, deviceCardBytes);
}

/** What the relay should have: without the packages that it names as fetched, and with new ones for those that expire soon. */
export async function packagePool(
  draft: Draft,
  { target, claimed, accountId }: { target: number; claimed: string[]; accountId?: string },
): Promise<SecureKeyPackage[]> {
  const device = await ownDevice(draft);
  const account = accountId ?? device.accountId;
  if (account === undefined) return [];
  const createdAt = draft.tools.now();
  const pool = device.pool.filter(
    entry => !claimed.includes(entry.id) && entry.accountId === account && entry.expiresAt > createdAt + DAY_MS,
  );
  if (pool.length === device.pool.length && pool.length >= target) return pool;
  while (pool.length < target) {
    const keyPackage = await publishedKeyPackage(draft);
    const id = bytesToHex(await draft.tools.suite.hash.digest(hexToBytes(keyPackage)));
    const times = { createdAt, expiresAt: createdAt + WEEK_MS };
    const entry = { v: 3, ...ownMember(draft), accountId: account, id, keyPackage, ...times } as const;
    pool.push(await signed(draft, entry, keyPackageBytes));
  }
  draft.put(devices, '', { ...device, accountId: account, pool });
  return pool;
}

/** What another device must repeat to prove whose it is. */
export async function beginChallenge(draft: Draft, peer: string): Promise<{ nonce: string; expires: number }> {
  const device = await ownDevice(draft);
  const now = draft.tools.now();
  const challenge = { nonce: randomId(draft), expires: now + CHALLENGE_MS };
  // The proof comes in time, the chat that is built on it a little later.
  const open = device.challenges.filter(({ expires }) => expires > now - DAY_MS);
  draft.put(devices, '', { ...device, challenges: [...open, { ...challenge, peer }] });
  return challenge;
}

/** From now on the owner trusts the devices that have answered. Each challenge proves one of them, once. */
export async function pinProven(draft: Draft, { challenges: proofs }: SecureInitialTrust): Promise<void> {
  if (proofs.length === 0) return;
  const device = await ownDevice(draft);
  let { challenges } = device;
  const pins = new Map(draft.status.authorities.map(({ peer, pins }) => [peer, pins]));
  for (const { nonce, peer, device: proven, signatureKey } of proofs) {
    if (!challenges.some(open => open.nonce === nonce && open.peer === peer))
      throw new Error('SECURE_CHALLENGE_UNKNOWN');
    challenges = challenges.filter(open => open.nonce !== nonce);
    pins.set(peer, [...(pins.get(peer) ?? []), { device: proven, signatureKey }]);
  }
  draft.put(devices, '', { ...device, challenges });
  draft.status = { ...draft.status, authorities: [...pins].map(([peer, pins]) => ({ peer, pins })) };
}

export function randomId({ tools }: Draft): string {
  return bytesToHex(tools.suite.rng.randomBytes(16));
}
