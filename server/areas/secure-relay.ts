/*
 * Takes a chat into a secure room and then serves the log of that room. Prepare leaves a row for
 * the chat, claim hands out key packages for the devices to be invited, and create founds the room
 * only against that row; a signed replacement can tie the row to a newer attempt if the room was
 * never founded. Afterwards append, stream and ack pass through to the shared room records, and
 * the recovery routes resend or cancel a single message. Repeated claims and creates are
 * recognised and not carried out twice.
 */
import { createHash } from 'node:crypto';
import { isExactRecord, isOneOf } from '@/basics/record-checks';
import { isSameMember } from '@/native/secure-engine/policies';
import type {
  SecureAttempt,
  SecureCancellation,
  SecureChatContext,
  SecureGenesis,
  SecureInvitationReplacement,
  SecureMember,
  SecurePolicy,
} from '@/native/secure-engine/records';
import { cancellationBytes, genesisBytes, replacementBytes } from '@/native/secure-engine/signed-bytes';
import {
  invalid,
  readHex,
  readId,
  readInteger,
  readKey,
  readList,
  readQueryInteger,
  readRecord,
} from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { randomHex } from '../ground/secret';
import { type Area, forPeople, OK, type Request, type Route, type Server } from '../ground/server';
import type { Person } from '../records/people';
import {
  foreignDevice,
  isSignedBy,
  packageCounts,
  requireDevice,
  type SecureDevice,
  takePackage,
} from '../records/secure-devices';
import { requireRoles } from '../records/secure-groups';
import { readPacket } from '../records/secure-packets';
import {
  acknowledge,
  appendPacket,
  beginStay,
  findKnown,
  findRoom,
  movedOn,
  noteMessage,
  notInRoom,
  readContext,
  readRoomPolicy,
  readStream,
  requireAudience,
  secureRoomTables,
  tellRoom,
} from '../records/secure-rooms';
import { SECURE_PREFIX } from './secure-devices';

const MOST_TARGETS = 100;
/**
 * Claims per person and HOUR; one claim spends one try, however many packages it asks for.
 */
const MOST_CLAIMS = 200;
const MOST_LISTED = 100;
const HOUR = 3_600_000;
/** As long as the key packages that an invitation was made with. */
const PREPARED_MS = 604_800_000;
const LATEST_SEQ = 2 ** 31;

/** The logs of secure rooms. The server decides about their order and about who may write and read, and opens nothing. */
export const secureRelay: Area = {
  tables: `${secureRoomTables}
    CREATE TABLE IF NOT EXISTS secure_claims (
      device TEXT NOT NULL REFERENCES secure_devices ON DELETE CASCADE,
      request TEXT NOT NULL,
      reply TEXT NOT NULL,
      expires INTEGER NOT NULL,
      UNIQUE (device, request)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS secure_claims_by_expiry ON secure_claims (expires);`,
  expiring: ['secure_log', 'secure_messages', 'secure_claims'],
  holdings: [
    {
      table: 'secure_log',
      owner: entry => `${entry}.sender`,
      // `metadata` may be null, and a sum with null is null in SQL: without coalesce the payload
      // of such an entry wouldn't be counted.
      bytes: entry => `length(${entry}.payload) + length(coalesce(${entry}.metadata, ''))`,
    },
  ],
  open: server => ({ routes: server.settings.hasSecureRelay ? relayRoutes(server) : {} }),
};

function relayRoutes(server: Server): Record<string, Route> {
  return {
    [`POST ${SECURE_PREFIX}key-packages/claim`]: forPeople(({ body }, caller) => claimPackages(server, caller, body)),

    [`POST ${SECURE_PREFIX}migration/prepare`]: forPeople(({ body }, caller) => prepareMove(server, caller, body)),
    [`POST ${SECURE_PREFIX}migration/join`]: forPeople(({ body }, caller) => prepareMove(server, caller, body)),
    [`POST ${SECURE_PREFIX}migration/status`]: forPeople(({ body }, caller) => {
      const { conversation } = readMove(server, caller, body).policy;
      const held = findPreparation(server, conversation);
      return { ready: held !== undefined, room: conversation, ...(held && { prepared: held.preparation }) };
    }),

    [`POST ${SECURE_PREFIX}create`]: forPeople(({ body }, caller) => {
      createRoom(server, caller, body);
      return OK;
    }),

    [`GET ${SECURE_PREFIX}rooms`]: forPeople(({ query }, caller) => {
      const { device } = requireDevice(server, caller, query.get('device'));
      return listRooms(server, device, query.get('room'), query.get('after'));
    }),

    [`POST ${SECURE_PREFIX}append`]: forPeople(({ body }, caller) => {
      const { seq, epoch } = appendPacket(
        server,
        readKey(body.room),
        requireDevice(server, caller, body.device),
        readPacket(body),
      );
      return { ok: true, seq, epoch };
    }),

    [`GET ${SECURE_PREFIX}stream`]: forPeople(({ query }, caller) => {
      const { device } = requireDevice(server, caller, query.get('device'));
      return readStream(server, readKey(query.get('room')), device, readQueryInteger(query.get('after'), LATEST_SEQ));
    }),

    [`POST ${SECURE_PREFIX}ack`]: forPeople(({ body }, caller) => {
      const { device } = requireDevice(server, caller, body.device);
      acknowledge(server, readKey(body.room), device, readInteger(body.seq, 0));
      return OK;
    }),

    [`POST ${SECURE_PREFIX}recovery/invitation`]: forPeople(({ body }, caller) =>
      grantInvitation(server, caller, body),
    ),
    [`POST ${SECURE_PREFIX}recovery/application`]: forPeople(({ body }, caller) => {
      const packet = readRecord(body.packet);
      return recoverMessage(server, caller, packet);
    }),
    [`POST ${SECURE_PREFIX}recovery/cancel`]: forPeople(({ body }, caller) =>
      cancelMessage(server, caller, readRecord(body.authorization)),
    ),
  };
}

type Move = { device: SecureDevice & SecureMember; context: SecureChatContext; policy: SecurePolicy };

/** A chat that is to become secure, and who is to be in its room: the caller's device among them. */
function readMove(server: Server, caller: Person, body: Request['body']): Move {
  const device = requireDevice(server, caller, body.device);
  const context = readContext(body.context);
  const policy = readRoomPolicy(body.policy, context);
  // The device must be a member in the very policy it sends, so nobody can prepare or claim for a
  // room that is only for others.
  if (!policy.members.some(member => isSameMember(member, device))) throw foreignDevice();
  return { device, context, policy };
}

type Preparation = {
  /**
   * Drawn once, at the first prepare. grantInvitation and a first createRoom want it shown again.
   */
  readonly preparation: string;
  /** Only this try to invite others may still found the room. */
  readonly attempt: string | null;
  readonly expires: number;
};

function findPreparation({ sql }: Server, room: string): Preparation | undefined {
  return sql<Preparation>('SELECT preparation, attempt, expires FROM secure_preparations WHERE room = ?').get(room);
}

/** Lets a chat move. What was written in it before is taken in by each device itself, right before this. */
function prepareMove(server: Server, caller: Person, body: Request['body']): object {
  const { context, policy } = readMove(server, caller, body);
  const { conversation: room } = policy;
  requireAudience(server, context, policy.members);
  const expires = server.now() + PREPARED_MS;
  // A second prepare meets the row of the first and moves only its expiry; the number just drawn
  // is thrown away and any attempt stays. Devices that prepare the same chat one after another
  // thus share one preparation, which is why the reply reads the row back.
  server
    .sql(
      `INSERT INTO secure_preparations (room, preparation, expires) VALUES (?, ?, ?)
       ON CONFLICT DO UPDATE SET expires = excluded.expires`,
    )
    .run(room, randomHex(64), expires);
  return { ready: true, room, preparation: findPreparation(server, room)!.preparation };
}

/** Gives one key package of each device that is to come into a room. A repeated request gets the same ones. */
function claimPackages(server: Server, caller: Person, body: Request['body']): object {
  const { sql, now } = server;
  const { device, context, policy } = readMove(server, caller, body);
  const request = readId(body.request);
  const known = sql<{ reply: string }>('SELECT reply FROM secure_claims WHERE device = ? AND request = ?').get(
    device.device,
    request,
  );
  // Returned before the checks, the count of tries and takePackage, so a repeat uses up nothing.
  if (known) return JSON.parse(known.reply);

  if (!isOneOf(body.kind, ['create', 'add'])) throw invalid();
  const targets = readList(body.targets, 1, MOST_TARGETS, item => readRecord(item) as unknown as SecureMember);
  const room = findRoom(server, policy.conversation);
  // For an add, the policy that the room has now says who is an administrator and who is already
  // in; the policy sent along only says who is to be in. For a create the sent policy serves for
  // both.
  const { administrators, members } = body.kind === 'add' ? (room?.policy ?? notInRoom()) : policy;
  // With A and B in the room and A, B and C in the policy sent, A may claim for C, but not for B
  // or itself. In an add the device id alone decides who is already in, so a member whose other
  // fields differ isn't new.
  const isNew = (target: SecureMember) =>
    policy.members.some(member => isSameMember(member, target)) &&
    target.device !== device.device &&
    (body.kind === 'create' || !members.some(member => member.device === target.device));
  if (!administrators.includes(device.device) || !targets.every(isNew)) throw foreignDevice();
  requireAudience(server, context, [device, ...targets]);
  if (body.kind === 'create') requireRoles(server, context, policy);
  // Whoever has none left can't be invited by anybody else.
  server.tries.spend(`packages for ${caller.key}`, MOST_CLAIMS, HOUR);
  const reply = {
    ok: true,
    claim: randomHex(64),
    room: policy.conversation,
    packages: targets.map(target => takePackage(server, target)),
  };
  // Written last: a request refused further up leaves no reply behind and can be sent again under
  // the same id.
  sql('INSERT INTO secure_claims VALUES (?, ?, ?, ?)').run(
    ...[device.device, request, JSON.stringify(reply), now() + PREPARED_MS],
  );
  return reply;
}

/** A founding record that the caller's device has signed. */
function readGenesis(server: Server, caller: Person, value: unknown): { genesis: SecureGenesis; member: SecureMember } {
  if (!isExactRecord(value, ['v', 'context', 'policy', 'creator', 'signature'], ['attempt']) || value.v !== 3) {
    throw invalid();
  }
  const member = requireDevice(server, caller, value.creator);
  const context = readContext(value.context);
  const policy = readRoomPolicy(value.policy, context);
  const attempt = value.attempt === undefined ? undefined : readAttempt(value.attempt);
  // Built from the values as read, so that genesisBytes encodes what was checked; the signature
  // holds only if that comes to the bytes which the device signed.
  const genesis = { ...value, context, policy, ...(attempt && { attempt }) } as SecureGenesis;
  const isSound =
    policy.revision === 1 &&
    policy.administrators.includes(member.device) &&
    policy.members.some(known => isSameMember(known, member)) &&
    isSignedBy(member.signatureKey, readHex(value.signature, 128), genesisBytes(genesis));
  if (!isSound) throw invalid();
  return { genesis, member };
}

function readAttempt(value: unknown): SecureAttempt {
  const { generation, id, replaces } = readRecord(value);
  return { generation: readInteger(generation, 1), id: readId(id), replaces: readHex(replaces, 128) };
}

function createRoom(server: Server, caller: Person, body: Request['body']): void {
  const { genesis, member } = readGenesis(server, caller, body.genesis);
  const { context, policy, attempt, signature } = genesis;
  const { conversation: room } = policy;
  const held = findRoom(server, room);
  if (held) {
    // The signature stands for the whole founding record: the same one again is a repeat and
    // counts as done, any other comes too late for this room.
    if (JSON.parse(held.genesis).signature === signature) return;
    throw movedOn();
  }
  requireAudience(server, context, policy.members);
  requireRoles(server, context, policy);
  const prepared = findPreparation(server, room);
  // A first founding shows the preparation; one with an attempt shows the id of that attempt
  // instead.
  const isPrepared = attempt ? body.replacement === attempt.id : prepared?.preparation === body.preparation;
  // The row must name the same attempt, or null for a first founding. Once grantInvitation has set
  // it to `b`, neither a record without an attempt nor one with attempt `a` gets through.
  // `!prepared` is needed too: with no row and no preparation in the body, the comparison above is
  // undefined with undefined, which is true.
  if (!prepared || !isPrepared || prepared.attempt !== (attempt?.id ?? null)) throw movedOn();
  if (prepared.expires <= server.now()) throw new Refusal(410, 'Срок приглашения истёк.');
  server
    .sql('INSERT INTO secure_rooms (id, context, genesis, policy) VALUES (?, ?, ?, ?)')
    .run(room, JSON.stringify(context), JSON.stringify(genesis), JSON.stringify(policy));
  // Only the founder's device begins its stay here, at 0; the other members of the policy get none
  // from this method.
  beginStay(server, room, member.device, 0);
  tellRoom(server, room);
}

/** Lets the creator of a room that was never published found it anew. The old invitation can't any more. */
function grantInvitation(server: Server, caller: Person, body: Request['body']): object {
  const { genesis, member } = readGenesis(server, caller, body.genesis);
  const { conversation: room } = genesis.policy;
  const replacement = readRecord(body.authorization) as unknown as SecureInvitationReplacement;
  const { id: operation, oldAnchor, policyDigest } = replacement;
  const attempt = readAttempt(replacement.attempt);
  // A digest of the old founding record. The signed authorization must give it twice, as oldAnchor
  // and in the attempt, so it can't be used for another record.
  const anchor = createHash('sha512').update(genesisBytes(genesis)).digest('hex');
  const isSound =
    replacement.conversation === room &&
    replacement.device === member.device &&
    oldAnchor === anchor &&
    attempt.replaces === anchor &&
    isSignedBy(member.signatureKey, readHex(replacement.signature, 128), replacementBytes(replacement));
  if (!isSound) throw invalid();
  readId(operation);
  readHex(policyDigest, 64);
  // Read before the update, because `duplicate` compares the new attempt with the one held until
  // then.
  const prepared = findPreparation(server, room);
  if (findRoom(server, room) || !prepared || prepared.preparation !== body.preparation) throw movedOn();
  // This shuts out the older invitation, since createRoom compares the attempt, and gives the new
  // one the full time again.
  server
    .sql('UPDATE secure_preparations SET attempt = ?, expires = ? WHERE room = ?')
    .run(attempt.id, server.now() + PREPARED_MS, room);
  const grant = server.secret.derive('invitation', `${room} ${attempt.id}`);
  return {
    ok: true,
    room,
    operation,
    grant,
    oldAnchor,
    attempt,
    policyDigest,
    duplicate: prepared.attempt === attempt.id,
  };
}

type RoomRow = {
  readonly id: string;
  readonly epoch: number;
  readonly lastSeq: number;
  readonly leftSeq: number | null;
  readonly genesis: string;
};

/** All rooms in which the device is or was, or one of them. */
function listRooms(server: Server, device: string, only: string | null, after: string | null): object {
  // Asks for one row more than a page holds, just to learn whether there is a next page. With 130
  // rooms the first call reads 101, lists 100 and gives the id of the hundredth as nextAfter; the
  // second call starts after it, lists 30 and gives none.
  const rows = server
    .sql<RoomRow>(
      `SELECT id, epoch, last_seq AS lastSeq, left_seq AS leftSeq, genesis
       FROM secure_stays JOIN secure_rooms ON id = room
       WHERE device = @device AND ${only === null ? 'room > @from' : 'room = @from'} ORDER BY room LIMIT ${MOST_LISTED + 1}`,
    )
    .all({ device, from: only === null ? (after ?? '') : readKey(only) });
  const listed = rows.slice(0, MOST_LISTED);
  return {
    roomDirectory: 1,
    rooms: listed.map(({ genesis, ...room }) => ({ ...room, genesis: JSON.parse(genesis) })),
    ...(rows.length > listed.length && { nextAfter: listed.at(-1)!.id }),
    ...(only === null && { keyPackages: packageCounts(server, device) }),
  };
}

/** Appends what was written anew for a message, unless an earlier wire of that message is there. */
function recoverMessage(server: Server, caller: Person, body: Request['body']): object {
  const packet = readPacket(body);
  const room = readKey(body.room);
  const sender = requireDevice(server, caller, body.device);
  // A message written anew needs a wire id of its own; if that equals the message id, it is no
  // second writing.
  if (packet.message === packet.id) throw invalid();
  const { wire, seq, epoch } = appendPacket(server, room, sender, packet);
  // appendPacket names the wire that stands for the message. Say `w2` is sent to replace `w1`:
  // `w2` back means that it was recovered, anything else means that the message had already
  // arrived, and the reply names `w1`.
  const isRecovered = wire === packet.id;
  return {
    ok: true,
    room,
    id: packet.message,
    seq,
    epoch,
    status: isRecovered ? 'recovered' : 'accepted',
    wireId: isRecovered ? wire : packet.replaces,
  };
}

/** From now on the message is refused, unless it is there already. */
function cancelMessage(server: Server, caller: Person, value: Request['body']): object {
  const cancellation = value as unknown as SecureCancellation;
  const sender = requireDevice(server, caller, value.device);
  const room = readKey(value.conversation);
  const id = readId(value.id);
  const wireId = readId(value.oldWireId);
  if (!isSignedBy(sender.signatureKey, readHex(value.signature, 128), cancellationBytes(cancellation))) throw invalid();
  const { epoch } = findRoom(server, room) ?? notInRoom();
  const known = findKnown(server, room, sender.device, id);
  const reply = { ok: true, room, id, wireId };
  // A seq means that the message is in the log and can't be called back.
  if (known && known.seq !== null) return { ...reply, status: 'accepted', seq: known.seq };
  // A null seq marks a message that never got into the log. A repeated cancel finds this note and
  // writes no second one, but answers the same.
  if (!known) noteMessage(server, room, sender.device, { message: id, wire: wireId, seq: null, epoch });
  return { ...reply, status: 'cancelled' };
}
