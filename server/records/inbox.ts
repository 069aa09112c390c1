import { clearAway, deleteSome } from '../ground/clearing';
import { LONGEST_TEXT, requireSenderRoom } from '../ground/disk-room';
import type { BoxBytes } from '../ground/fields';
import { Refusal, tooMuchWaiting } from '../ground/refusal';
import { digest } from '../ground/secret';
import type { Server } from '../ground/server';
import {
  findDevice,
  isWaitedFor,
  keepForOthers,
  lateEnvelopeTables,
  silentDevice,
  stopWaiting,
} from './late-envelopes';
import { isPaired } from './pairs';

const DAY_MS = 86_400_000;
export const RETENTION_MS = 30 * DAY_MS;
/** What was sent to one person waits for them as long as that, wherever they are. */
export const WAITING_MS = 365 * DAY_MS;
const SIGNAL_MS = 120_000;

/** Signals of one sender that may wait for one person: a call takes a few dozen. */
const MOST_WAITING_SIGNALS = 500;
/** Hex characters of the longest ciphertext that a device opens, which is that of a recording. It fits into a reply. */
export const LONGEST_CIPHERTEXT = 7_500_032;

/** States of an envelope. */
export const WAITING = 0;
export const TAKEN = 1;
const WITHDRAWN = 2;

/** One device has taken it, and others haven't. */
const IS_LATE = `state = ${TAKEN} AND ciphertext IS NOT NULL`;
export const IS_LATE_RECORDING = `${IS_LATE} AND length(ciphertext) > ${LONGEST_TEXT}`;

/*
 * An envelope that was taken or withdrawn leaves its row: a late repeat must neither be delivered again nor fail. Its
 * content goes with it, once no other device waits for that.
 */
export const inboxTables = `
  CREATE TABLE IF NOT EXISTS envelopes (
    seq INTEGER PRIMARY KEY,
    recipient TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    sender TEXT NOT NULL,
    id TEXT NOT NULL,
    state INTEGER NOT NULL,
    is_message INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    digest TEXT NOT NULL,
    nonce BLOB,
    ciphertext BLOB,
    UNIQUE (recipient, sender, id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS waiting_by_sender ON envelopes (recipient, sender, is_message, seq)
    WHERE state = ${WAITING};
  CREATE INDEX IF NOT EXISTS late_by_sender ON envelopes (recipient, sender, seq) WHERE ${IS_LATE};
  CREATE INDEX IF NOT EXISTS late_recordings ON envelopes (expires) WHERE ${IS_LATE_RECORDING};
  CREATE INDEX IF NOT EXISTS envelopes_by_expiry ON envelopes (expires);
  ${lateEnvelopeTables}`;

export type Post = {
  readonly recipient: string;
  readonly sender: string;
  readonly id: string;
  readonly kind: 'message' | 'signal';
  readonly box: BoxBytes;
  /** A signal that tells of a missed call waits as long as a message. */
  readonly isCallLog?: boolean;
};

/** Puts an envelope into the recipient's inbox, once: the same again is fine, other content under its id is refused. */
export function postEnvelope(server: Server, { recipient, sender, id, kind, box, isCallLog }: Post): void {
  const { sql } = server;
  const content = digest(kind, box.nonce, box.ciphertext);
  const held = findEnvelope(server, recipient, sender, id);
  if (held?.state === WITHDRAWN) throw new Refusal(410, 'Сообщение отозвано.');
  if (held && held.digest !== content) throw idTaken();
  if (held) return;

  requireSenderRoom(server, sender, box.ciphertext.length);
  if (kind === 'signal' && waitingSignals(server, recipient, sender) >= MOST_WAITING_SIGNALS) throw tooMuchWaiting();
  const isBrief = kind === 'signal' && !isCallLog;
  sql(
    `INSERT INTO envelopes (recipient, sender, id, state, is_message, expires, digest, nonce, ciphertext)
     VALUES (?, ?, ?, ${WAITING}, ?, ?, ?, ?, ?)`,
  ).run(
    recipient,
    sender,
    id,
    kind === 'message' ? 1 : 0,
    server.now() + (isBrief ? SIGNAL_MS : WAITING_MS),
    content,
    box.nonce,
    box.ciphertext,
  );
  server.events.changed([recipient], 'personal');
}

/** Clients tell it by `isTaken` from the other conflicts: what they have sent is here in another form. */
export const idTaken = () =>
  new Refusal(409, 'Под этим номером уже отправлено другое сообщение.', { details: { isTaken: true } });

function waitingSignals({ sql, now }: Server, recipient: string, sender: string): number {
  return sql<{ count: number }>(
    `SELECT COUNT(*) AS count FROM envelopes
     WHERE recipient = ? AND sender = ? AND is_message = 0 AND state = ${WAITING} AND expires > ?`,
  ).get(recipient, sender, now())!.count;
}

/**
 * The recipient has the envelope, at least on one device. The others still get it: who says no name takes it for all of them.
 * What stays of a message outlives every repeat that its sender may still make.
 */
export function acknowledgeEnvelope(
  server: Server,
  recipient: string,
  sender: string,
  id: string,
  installation?: string,
): void {
  const device = installation === undefined ? undefined : findDevice(server, recipient, installation);
  const held = findEnvelope(server, recipient, sender, id);
  if (held) {
    // A call that one device has taken must not ring late on another.
    const isBrief = held.is_message === 0 && held.expires <= server.now() + SIGNAL_MS;
    if (device !== undefined && held.state === WAITING && !isBrief) keepForOthers(server, recipient, device, held.seq);
    else stopWaiting(server, held.seq, device);
  }
  server.follow.acknowledged(recipient, sender, id);
  if (!held || !isWaitedFor(server, held.seq)) finish(server, recipient, sender, id);
  else if (held.state === WAITING) server.sql(`UPDATE envelopes SET state = ${TAKEN} WHERE seq = ?`).run(held.seq);
}

/** All devices that are waited for have the envelope. */
export function finish(server: Server, recipient: string, sender: string, id: string): void {
  takeEnvelope(server, recipient, sender, id);
  server.follow.finished(recipient, sender, id);
}

/** Only the envelope is taken: what belongs to it stays. */
export function takeEnvelope(server: Server, recipient: string, sender: string, id: string): void {
  settle(server, TAKEN, recipient, sender, id);
}

/**
 * The sender takes back what hasn't arrived yet, or not on all devices. From now on the id is refused, also when it never came.
 */
export function withdrawEnvelope(server: Server, recipient: string, sender: string, id: string): void {
  settle(server, WITHDRAWN, recipient, sender, id);
  // From anybody else it would be refused anyway.
  if (isPaired(server, sender, recipient)) {
    server
      .sql(
        `INSERT OR IGNORE INTO envelopes (recipient, sender, id, state, is_message, expires, digest)
         VALUES (?, ?, ?, ${WITHDRAWN}, 1, ?, '')`,
      )
      .run(recipient, sender, id, server.now() + RETENTION_MS);
  }
  server.follow.withdrawn(recipient, sender, id);
}

/** Drops the content. What somebody has taken stays taken. */
function settle(server: Server, state: number, recipient: string, sender: string, id: string): void {
  const held = findEnvelope(server, recipient, sender, id);
  if (!held || held.isEmpty === 1) return;
  stopWaiting(server, held.seq);
  server
    .sql(
      `UPDATE envelopes SET state = iif(state = ${WAITING}, ?, state), nonce = NULL, ciphertext = NULL,
         expires = CASE WHEN is_message THEN ? ELSE MAX(expires, ?) END WHERE seq = ?`,
    )
    .run(state, server.now() + RETENTION_MS, server.now() + DAY_MS, held.seq);
}

type HeldEnvelope = {
  readonly seq: number;
  readonly state: number;
  readonly digest: string;
  readonly is_message: 0 | 1;
  readonly expires: number;
  readonly isEmpty: 0 | 1;
};

function findEnvelope({ sql }: Server, recipient: string, sender: string, id: string): HeldEnvelope | undefined {
  return sql<HeldEnvelope>(
    `SELECT seq, state, digest, is_message, expires, ciphertext IS NULL AS isEmpty FROM envelopes
     WHERE recipient = ? AND sender = ? AND id = ?`,
  ).get(recipient, sender, id);
}

/** What became of an envelope, as far as the server still knows. */
export function envelopeState(
  server: Server,
  recipient: string,
  sender: string,
  id: string,
): 'waiting' | 'taken' | 'withdrawn' | undefined {
  const held = findEnvelope(server, recipient, sender, id);
  return held && (['waiting', 'taken', 'withdrawn'] as const)[held.state];
}

/**
 * Somebody has sent the whole of what never came into the inbox, since they are blocked: nobody will fetch it. They aren't told.
 */
export function dropUnwanted(server: Server, recipient: string, sender: string, id: string): void {
  if (!findEnvelope(server, recipient, sender, id)) server.follow.finished(recipient, sender, id);
}

/** Clears away what was sent between two people who have parted. */
export function dropEnvelopesBetween(server: Server, one: string, other: string): boolean {
  const between = 'envelopes WHERE recipient = ? AND sender = ? AND';
  const drop = (recipient: string, sender: string) =>
    deleteSome(server, `${between} state = ${WAITING}`, recipient, sender) ||
    deleteSome(server, `${between} ${IS_LATE}`, recipient, sender);
  return drop(one, other) || drop(other, one);
}

/** The sender deletes what has arrived: who hasn't seen it yet needn't. */
export function dropLateEnvelope(server: Server, sender: string, id: string): void {
  const recipients = server.sql<{ recipient: string }>(
    `SELECT recipient FROM pairs CROSS JOIN envelopes ON recipient = peer
     WHERE owner = @sender AND sender = @sender AND id = @id AND state = ${TAKEN}`,
  );
  for (const { recipient } of recipients.all({ sender, id })) settle(server, TAKEN, recipient, sender, id);
}

/** A person's device that was silent for too long loses what others of theirs have. Should it come back, it is a new one. */
export function giveUpSilentDevice(server: Server, silence = WAITING_MS): void {
  const device = silentDevice(server, silence);
  if (device === undefined) return;
  server.sql('UPDATE inbox_devices SET installation = device WHERE device = ?').run(device);
  clearAway(server, 'device', String(device));
}

/** Clears away what waits for a device alone, and then the device. */
export function dropDevice(server: Server, device: string): boolean {
  const late = server
    .sql<{ seq: number; recipient: string; sender: string; id: string }>(
      `SELECT seq, recipient, envelopes.sender, id FROM late_envelopes CROSS JOIN envelopes USING (seq)
       WHERE device = ? LIMIT 1`,
    )
    .get(device);
  if (!late) {
    server.sql('DELETE FROM inbox_devices WHERE device = ?').run(device);
    return false;
  }
  const { seq, recipient, sender, id } = late;
  stopWaiting(server, seq, Number(device));
  if (!isWaitedFor(server, seq)) finish(server, recipient, sender, id);
  return true;
}
