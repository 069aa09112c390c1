/*
 * Keeps the devices with which people take part in secure rooms, and the signed key packages
 * through which others reach them. A device is registered by its signed card first, since packages
 * refer to its row; then it publishes packages, which are given out one at a time. A package only
 * moves forward, from free to claimed when somebody takes it, and to known once its device stops
 * offering it. Cards and packages pass the same check of fields, owner, lifetime and signature
 * before anything is written.
 */
import { ed25519 } from '@noble/curves/ed25519.js';
import { isExactRecord } from '@/basics/record-checks';
import type { SecureDeviceCard, SecureKeyPackage, SecureMember } from '@/native/secure-engine/records';
import { deviceCardBytes, keyPackageBytes } from '@/native/secure-engine/signed-bytes';
import { invalid, readHex, readId, readInteger, readKey, readText } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import type { Server } from '../ground/server';
import type { Person } from './people';

/** A device of a person that can take part in secure rooms. A revoked one stays known: it never comes back. */
export type SecureDevice = {
  readonly device: string;
  readonly person: string;
  readonly signatureKey: string;
  readonly isRevoked: 0 | 1;
};

/**
 * secure_packages keeps its rowid, unlike secure_devices: publishPackages needs it to tell older
 * packages from newer ones.
 */
export const secureDeviceTables = `
  CREATE TABLE IF NOT EXISTS secure_devices (
    device TEXT PRIMARY KEY,
    person TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    signature_key TEXT NOT NULL,
    card TEXT NOT NULL,
    card_until INTEGER NOT NULL,
    installation TEXT,
    is_revoked INTEGER NOT NULL DEFAULT 0
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS secure_devices_by_person ON secure_devices (person);
  CREATE TABLE IF NOT EXISTS secure_packages (
    id TEXT PRIMARY KEY,
    device TEXT NOT NULL REFERENCES secure_devices ON DELETE CASCADE,
    package TEXT NOT NULL,
    state INTEGER NOT NULL DEFAULT 0,
    expires INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS secure_packages_by_device ON secure_packages (device, state);
  CREATE INDEX IF NOT EXISTS secure_packages_by_expiry ON secure_packages (expires);`;

/** SQL for whose the device of a row is. */
export const ownerOfDevice = (row: string) => `(SELECT person FROM secure_devices WHERE device = ${row}.device)`;

const MOST_DEVICES = 10;
/** Within a day. */
const MOST_NEW_DEVICES = 50;
/**
 * Counts are reported up to this number, but twice as many free packages are kept. Publishing
 * deletes the 33rd newest and all older ones; with 32 or fewer the subquery finds no row and
 * nothing goes.
 */
const MOST_PACKAGES = 16;
const LONGEST_PACKAGE = 131_072;
const CLOCK_SKEW = 300_000;
const DAY = 86_400_000;
const WEEK = 7 * DAY;

/** Free to be fetched; fetched; fetched, and its device knows it. */
const [FREE, CLAIMED, KNOWN] = [0, 1, 2];

/**
 * The fields that a card and a key package share. readSigned adds the signature, and the id for a
 * package, and demands exactly that set, so a new field has to be listed here too.
 */
const MEMBERS = ['v', 'account', 'accountId', 'device', 'signatureKey', 'keyPackage', 'createdAt', 'expiresAt'];

/** A device of the caller that works. */
export function requireDevice(server: Server, caller: Person, device: unknown): SecureDevice & SecureMember {
  const held = findDevice(server, readId(device));
  // An unknown device, somebody else's and a revoked one get the same refusal.
  if (held?.person !== caller.key || held.isRevoked) throw foreignDevice();
  return { ...held, account: held.person };
}

/**
 * Finds revoked devices as well, so callers must look at isRevoked themselves.
 */
export function findDevice({ sql }: Server, device: string): SecureDevice | undefined {
  return sql<SecureDevice>(
    `SELECT device, person, signature_key AS signatureKey, is_revoked AS isRevoked FROM secure_devices WHERE device = ?`,
  ).get(device);
}

export function registerDevice(server: Server, caller: Person, body: unknown): void {
  const { sql } = server;
  const card = readSigned(server, caller, body, [], deviceCardBytes);
  const held = findDevice(server, card.device);
  // A device id stays bound to its first owner and signature key. That is why the upsert below
  // replaces only the card and its expiry.
  if (held && (held.person !== caller.key || held.signatureKey !== card.signatureKey || held.isRevoked)) {
    throw foreignDevice();
  }
  const { count } = sql<{ count: number }>(
    'SELECT COUNT(*) AS count FROM secure_devices WHERE person = ? AND is_revoked = 0 AND card_until > ?',
  ).get(caller.key, server.now())!;
  // Only a new device is held to the limit: with ten live cards an eleventh device is refused,
  // while a known one can still renew its card.
  if (!held && count >= MOST_DEVICES) throw new Refusal(409, 'У профиля уже слишком много устройств.');
  // None of them is ever forgotten.
  if (!held) server.tries.spend(`secure devices of ${caller.key}`, MOST_NEW_DEVICES, DAY);
  sql(
    `INSERT INTO secure_devices (device, person, signature_key, card, card_until) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET card = excluded.card, card_until = excluded.card_until`,
  ).run(card.device, caller.key, card.signatureKey, JSON.stringify(card), card.expiresAt);
}

export function listCards({ sql, now }: Server, person: string): unknown[] {
  return sql<{ card: string }>(
    `SELECT card FROM secure_devices WHERE person = ? AND is_revoked = 0 AND card_until > ?
     ORDER BY card_until DESC LIMIT ${MOST_DEVICES}`,
  )
    .all(person, now())
    .map(({ card }) => JSON.parse(card));
}

/** Takes in what a device offers, and says which of it others have fetched before. */
export function publishPackages(server: Server, caller: Person, { device }: SecureDevice, list: unknown[]): string[] {
  const { sql } = server;
  // Every entry is checked before the first write, so one bad entry leaves the table as it was.
  const offered = list.map(entry => {
    const keyPackage = readSigned(server, caller, entry, ['id'], keyPackageBytes) as SecureKeyPackage;
    if (keyPackage.device !== device) throw foreignDevice();
    return keyPackage;
  });
  const ids = JSON.stringify(offered.map(({ id }) => id));
  // The device has dropped these from its pool.
  sql(
    `UPDATE secure_packages SET state = ${KNOWN} WHERE device = ? AND state = ${CLAIMED}
     AND id NOT IN (SELECT value FROM json_each(?))`,
  ).run(device, ids);
  // An id that is already there keeps its row and state, so offering a fetched package again
  // doesn't make it free.
  const add = sql('INSERT OR IGNORE INTO secure_packages (id, device, package, expires) VALUES (?, ?, ?, ?)');
  for (const entry of offered) add.run(entry.id, device, JSON.stringify(entry), entry.expiresAt);
  // A device offers all that it has, again and again: what is older than so many has left its pool.
  sql(
    `DELETE FROM secure_packages WHERE device = @device AND state = ${FREE} AND rowid <= (
       SELECT rowid FROM secure_packages WHERE device = @device AND state = ${FREE}
       ORDER BY rowid DESC LIMIT 1 OFFSET ${2 * MOST_PACKAGES})`,
  ).run({ device });
  return sql<{ id: string }>(
    `SELECT id FROM secure_packages WHERE device = ? AND state <> ${FREE} AND id IN (SELECT value FROM json_each(?))`,
  )
    .all(device, ids)
    .map(({ id }) => id);
}

/** What the relay has of a device's key packages, and which of them are gone. */
export function packageCounts({ sql, now }: Server, device: string): { available: number; claimed: string[] } {
  const { count } = sql<{ count: number }>(
    `SELECT COUNT(*) AS count FROM secure_packages WHERE device = ? AND state = ${FREE} AND expires > ?`,
  ).get(device, now())!;
  // An id is listed until its device publishes without it, which marks it as known. Beyond 16, the
  // rest show up after that.
  const claimed = sql<{ id: string }>(
    `SELECT id FROM secure_packages WHERE device = ? AND state = ${CLAIMED} LIMIT ${MOST_PACKAGES}`,
  ).all(device);
  return { available: Math.min(count, MOST_PACKAGES), claimed: claimed.map(({ id }) => id) };
}

/** Gives each package out once. */
export function takePackage({ sql, now }: Server, { device }: SecureMember): unknown {
  // What expires soonest goes first, so fewer packages run out unused.
  const free = sql<{ id: string; package: string }>(
    `SELECT id, package FROM secure_packages WHERE device = ? AND state = ${FREE} AND expires > ? ORDER BY expires LIMIT 1`,
  ).get(device, now());
  if (!free) throw new Refusal(409, 'Устройство собеседника пока недоступно. Попробуйте позже.');
  // The row stays without its content: its id must remain taken, or the next publishing would add
  // the package again as free. No await separates this from the select, so no other call in this
  // process can pick the same row in between.
  sql(`UPDATE secure_packages SET state = ${CLAIMED}, package = '' WHERE id = ?`).run(free.id);
  return JSON.parse(free.package);
}

export function foreignDevice(): Refusal {
  return new Refusal(403, 'Это устройство не подтверждено. Откройте Rivu на нём и попробуйте снова.');
}

/** A card or a key package of the caller, signed by the device that it names. */
function readSigned(
  { now }: Server,
  { key, accountId }: Person,
  value: unknown,
  more: string[],
  bytesOf: (record: SecureKeyPackage) => Uint8Array,
): SecureDeviceCard {
  if (!isExactRecord(value, [...MEMBERS, ...more, 'signature']) || value.v !== 3) throw invalid();
  if (value.account !== key || value.accountId !== accountId) throw foreignDevice();
  const createdAt = readInteger(value.createdAt, 1, now() + CLOCK_SKEW);
  // The record must still be valid and may last at most a week from its creation. For one created
  // eight days ago the lower bound is now + 1 and the upper one lies a day back, so no expiry
  // fits.
  readInteger(value.expiresAt, Math.max(createdAt, now()) + 1, createdAt + WEEK);
  readId(value.device);
  if (more.includes('id')) readKey(value.id);
  const keyPackage = readText(value.keyPackage, 2, LONGEST_PACKAGE);
  // Passing the text's own length leaves only the check that it is hex; its size was limited just
  // above.
  readHex(keyPackage, keyPackage.length);
  const signer = readKey(value.signatureKey);
  if (!isSignedBy(signer, readHex(value.signature, 128), bytesOf(value as SecureKeyPackage))) throw invalid();
  return value as SecureDeviceCard;
}

/** All three are hex, or bytes, of the right length. */
export function isSignedBy(signatureKey: string, signature: string, bytes: Uint8Array): boolean {
  try {
    return ed25519.verify(Buffer.from(signature, 'hex'), bytes, Buffer.from(signatureKey, 'hex'));
  } catch {
    // Malformed input makes the library throw; here it counts as a wrong signature, so callers
    // have only false to handle.
    return false;
  }
}
