/*
 * Registers devices, takes in their key packages and carries proofs between them. Policy,
 * migration status and revocation have routes in any case; the others exist only while the relay
 * is on. A proof is one row that changes sides: `askForProof` stores a challenge, which the
 * recipient's device finds in its inbox while the box is empty. The handover fills the box, which
 * moves the row to the inbox of the device that asked, and the acknowledgement deletes it. After
 * each of the first two steps an event tells the other side to look.
 */
import { readHex, readId, readInteger, readKey, readList, readRecord, readText } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { type Area, forPeople, OK, type Request, type Route, type Server } from '../ground/server';
import { findMember } from '../records/groups';
import { isReachable } from '../records/pairs';
import type { Person } from '../records/people';
import {
  findDevice,
  foreignDevice,
  listCards,
  packageCounts,
  publishPackages,
  registerDevice,
  requireDevice,
  secureDeviceTables,
} from '../records/secure-devices';

const MOST_OFFERED = 8;
/**
 * Half of it limits each of the two lists in an inbox, 64 apiece; twice as many, 256, is what one
 * person may ask for within the lifetime of a proof.
 */
const MOST_PROOFS = 128;
/** Nobody takes an answer that comes later: it would only stand in the way of others. */
const PROOF_MS = 300_000;
const LONGEST_BOX = 400_000;
const LONGEST_CHALLENGE = 2000;

export const SECURE_PREFIX = '/api/secure-messaging/v3/';

/** The secure devices of people, their key packages, and the proofs that they ask of each other. */
export const secureDevices: Area = {
  tables: `${secureDeviceTables}
    CREATE TABLE IF NOT EXISTS secure_proofs (
      owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      nonce TEXT NOT NULL,
      owner_device TEXT NOT NULL,
      recipient TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      recipient_device TEXT NOT NULL,
      item TEXT NOT NULL,
      box TEXT,
      expires INTEGER NOT NULL,
      UNIQUE (owner, nonce)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS secure_proofs_by_recipient ON secure_proofs (recipient_device);
    CREATE INDEX IF NOT EXISTS secure_proofs_by_owner ON secure_proofs (owner_device);
    CREATE INDEX IF NOT EXISTS secure_proofs_by_expiry ON secure_proofs (expires);`,
  expiring: ['secure_packages', 'secure_proofs'],
  open(server) {
    const { hasSecureRelay } = server.settings;
    return {
      routes: {
        [`GET ${SECURE_PREFIX}policy`]: forPeople(() => ({ enabled: hasSecureRelay, protocol: 3 })),
        [`GET ${SECURE_PREFIX}migration/ordinary-status`]: forPeople((_request, { key }) => ({
          v: 1,
          owner: key,
          ordinaryAllowed: !isInRoom(server, key),
        })),
        [`POST ${SECURE_PREFIX}revoke`]: forPeople(({ body }, caller) => {
          // While the relay is off, nothing is changed and the answer is the same.
          if (hasSecureRelay) revoke(server, caller, readId(body.device));
          return OK;
        }),
        ...(hasSecureRelay && deviceRoutes(server)),
      },
    };
  },
};

function deviceRoutes(server: Server): Record<string, Route> {
  const { sql, now } = server;
  return {
    [`POST ${SECURE_PREFIX}devices`]: forPeople(({ body }, caller) => {
      registerDevice(server, caller, body);
      return OK;
    }),

    [`GET ${SECURE_PREFIX}devices`]: forPeople(({ query }, { key }) => {
      const account = readKey(query.get('account'));
      // Cards are shown to the person themselves, to those who can reach them and to those who
      // share an active group with them.
      if (account !== key && !isReachable(server, key, account) && !haveGroup(server, key, account)) {
        throw foreignDevice();
      }
      return { devices: listCards(server, account) };
    }),

    [`POST ${SECURE_PREFIX}bind`]: forPeople(({ body }, caller) => {
      const { device } = requireDevice(server, caller, body.device);
      sql('UPDATE secure_devices SET installation = ? WHERE device = ?').run(
        readText(body.installation, 1, 200),
        device,
      );
      return OK;
    }),

    [`POST ${SECURE_PREFIX}key-packages/publish`]: forPeople(({ body }, caller) => {
      const device = requireDevice(server, caller, body.device);
      const claimed = publishPackages(server, caller, device, readList(body.packages, 0, MOST_OFFERED, readRecord));
      // Counted after publishing, so the number includes what was just taken in.
      return { ok: true, available: packageCounts(server, device.device).available, claimed };
    }),

    [`POST ${SECURE_PREFIX}key-packages/status`]: forPeople(({ body }, caller) => ({
      ok: true,
      ...packageCounts(server, requireDevice(server, caller, body.device).device),
    })),

    [`POST ${SECURE_PREFIX}bootstrap/challenge`]: forPeople(({ body }, caller) => {
      askForProof(server, caller, body);
      return OK;
    }),

    [`POST ${SECURE_PREFIX}bootstrap/handover`]: forPeople(({ body }, { key }) => {
      const owner = readKey(body.owner);
      const box = JSON.stringify(readRecord(body.box));
      readText(box, 1, LONGEST_BOX);
      // The first box stays: `coalesce` ignores a later one, yet the row still counts as changed,
      // so a repeated handover succeeds. An unknown nonce, a lapsed proof and one meant for
      // somebody else all end in the same 404.
      const { changes } = sql(
        `UPDATE secure_proofs SET box = coalesce(box, ?) WHERE owner = ? AND nonce = ? AND recipient = ? AND expires > ?`,
      ).run(box, owner, readId(body.nonce), key, now());
      if (changes === 0) throw new Refusal(404, 'Устройство не найдено.');
      server.events.changed([owner], 'secure');
      return OK;
    }),

    [`GET ${SECURE_PREFIX}bootstrap/inbox`]: forPeople(({ query }, caller) => {
      const { device } = requireDevice(server, caller, query.get('device'));
      // Oldest first, and those beyond the limit appear once earlier ones are acknowledged or
      // lapse.
      const handovers = sql<{ item: string; box: string }>(
        `SELECT item, box FROM secure_proofs WHERE owner_device = ? AND box IS NOT NULL AND expires > ?
         ORDER BY rowid LIMIT ${MOST_PROOFS / 2}`,
      ).all(device, now());
      // Whoever asks again and again holds up nobody else.
      const challenges = sql<{ item: string }>(
        `SELECT item FROM secure_proofs WHERE recipient_device = ? AND box IS NULL AND expires > ?
         ORDER BY ROW_NUMBER() OVER (PARTITION BY owner ORDER BY rowid), rowid LIMIT ${MOST_PROOFS / 2}`,
      ).all(device, now());
      // The challenges come in rounds, the first of each owner before the second of anyone: if one
      // owner has 100 waiting and another has a single one, that one is still among the first two.
      // A handover repeats the stored item, so the owner sees which challenge its box answers.
      return {
        challenges: challenges.map(({ item }) => JSON.parse(item)),
        handovers: handovers.map(({ item, box }) => ({ ...JSON.parse(item), box: JSON.parse(box) })),
      };
    }),

    [`POST ${SECURE_PREFIX}bootstrap/ack`]: forPeople(({ body }, { key }) => {
      if (readKey(body.owner) !== key) throw foreignDevice();
      // Deleting nothing is fine, so an acknowledgement may be repeated.
      sql('DELETE FROM secure_proofs WHERE owner = ? AND nonce = ?').run(key, readId(body.nonce));
      return OK;
    }),
  };
}

/** Whether some of a person's chats are secure: their other devices must not write to those in the ordinary way. */
function isInRoom({ sql }: Server, person: string): boolean {
  // Revoked devices and rooms already left don't count. In SQLite, `CROSS JOIN` also fixes the
  // order of the loops: the devices come first, then their stays.
  const row = sql(
    `SELECT 1 FROM secure_devices CROSS JOIN secure_stays USING (device)
     WHERE person = ? AND is_revoked = 0 AND left_seq IS NULL LIMIT 1`,
  ).get(person);
  return row !== undefined;
}

/** The device leaves all rooms, and never comes back. */
function revoke(server: Server, { key }: Person, device: string): void {
  const { sql } = server;
  // A device of somebody else is refused just like one that doesn't exist.
  if (findDevice(server, device)?.person !== key) throw new Refusal(404, 'Устройство не найдено.');
  sql('UPDATE secure_devices SET is_revoked = 1 WHERE device = ?').run(device);
  // Nobody is to start anything with a package of a device that is gone.
  sql('DELETE FROM secure_packages WHERE device = ?').run(device);
  // Leaving and acknowledging are set to the same point: in a room whose last number is 42, both
  // become 42, so nothing up to there is still owed to the device. Stays that ended earlier keep
  // their numbers, even if the revocation is repeated.
  sql(
    `UPDATE secure_stays SET left_seq = (SELECT last_seq FROM secure_rooms WHERE id = room), acked_seq = (
       SELECT last_seq FROM secure_rooms WHERE id = room) WHERE device = ? AND left_seq IS NULL`,
  ).run(device);
}

/**
 * Both must be active in the same group; an entry in any other state doesn't count.
 */
function haveGroup({ sql }: Server, one: string, other: string): boolean {
  const row = sql(
    `SELECT 1 FROM group_members AS own JOIN group_members AS others USING (group_id)
     WHERE own.person = ? AND others.person = ? AND own.state = 'active' AND others.state = 'active' LIMIT 1`,
  ).get(one, other);
  return row !== undefined;
}

function askForProof(server: Server, caller: Person, body: Request['body']): void {
  const recipient = readKey(body.recipient);
  const recipientDevice = readId(body.recipientDevice);
  const challenge = readRecord(body.challenge);
  readText(JSON.stringify(challenge), 1, LONGEST_CHALLENGE);
  const nonce = readId(challenge.nonce);
  // These two are checked for their form alone and passed on to the recipient. How long the row
  // lives depends on the server's clock and `PROOF_MS`, not on `expiresAt`.
  readHex(challenge.peer, 64);
  readInteger(challenge.expiresAt, 1);
  const { device } = requireDevice(server, caller, challenge.ownerDevice);
  const groupId = body.groupId === undefined ? undefined : readId(body.groupId);
  // Within a group, both people must be found there, and being reachable isn't asked for; without
  // a group, it is the only condition.
  const isAllowed =
    groupId === undefined
      ? isReachable(server, caller.key, recipient)
      : findMember(server, groupId, caller.key) && findMember(server, groupId, recipient);
  const asked = findDevice(server, recipientDevice);
  // One refusal for all cases, so the caller doesn't learn whether the device is unknown, revoked
  // or another person's.
  if (!isAllowed || challenge.owner !== caller.key || asked?.person !== recipient || asked.isRevoked) {
    throw foreignDevice();
  }
  // Devices ask again until they are answered.
  const isKnown = server.sql('SELECT 1 FROM secure_proofs WHERE owner = ? AND nonce = ?').get(caller.key, nonce);
  // Returns before a try is spent, so asking again costs nothing. The first row stays as it was,
  // with its original expiry.
  if (isKnown) return;
  server.tries.spend(`proofs asked by ${caller.key}`, 2 * MOST_PROOFS, PROOF_MS);
  // This is what the inbox shows later; the columns beside it serve for finding the row.
  const item = { recipient, recipientDevice, challenge, ...(groupId && { groupId }) };
  server
    .sql(
      `INSERT INTO secure_proofs (owner, nonce, owner_device, recipient, recipient_device, item, expires)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(caller.key, nonce, device, recipient, recipientDevice, JSON.stringify(item), server.now() + PROOF_MS);
  // Sent after the row is stored, so that a recipient who looks at once finds it.
  server.events.changed([recipient], 'secure');
}
