import { isHex, isIntegerWithin, isRecord, isTextWithin, type UnknownRecord } from '@/basics/record-checks';
import { ORDINARY_VIDEO_MAX_BYTES } from '@/core/formats/attachment-limits';
import { plainFileName } from '@/core/formats/plain-name';
import { REPLY_TEXT_LIMIT } from '@/model/messages/message-records';
import { MESSAGE_TEXT_LIMIT } from '../../src/core/formats/message-limits';
import type { BoxBytes } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import type { Server } from '../ground/server';
import { publishedName } from './cards';
import type { PartedFile } from './file-parts';
import { RETENTION_MS, takeEnvelope } from './inbox';
import { readInbox } from './inbox-reply';
import { personByKey } from './people';
import type { Packet, SupportAccount } from './support-account';
import { openedFile } from './support-files';

/** Messages on one page of a talk. */
const PAGE = 30;
/** What is kept of one person's talk: nobody fills the disk with recordings. */
const MOST_KEPT = 300;

/** What came with a request: a recording lies in the message itself, any other file in sealed parts of its own. */
type Attached = {
  readonly name: string;
  readonly bytes: number;
};

type Content = {
  readonly text: string;
  /** The beginning of what it answers. */
  readonly quoted?: string;
  readonly attached?: Attached;
};

type Row = {
  readonly seq: number;
  readonly id: string;
  readonly time: number;
  readonly content: string;
  /** Who has answered; nobody wrote a request. */
  readonly administrator: string | null;
  readonly answered: 0 | 1;
};

/**
 * What people read and write in it is sealed: a copy of the database alone tells nothing. A file goes with its request, however
 * that goes: nobody could ask for it any more.
 */
export const supportJournalTables = `
  CREATE TABLE IF NOT EXISTS support_messages (
    seq INTEGER PRIMARY KEY AUTOINCREMENT,
    person TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    id TEXT NOT NULL,
    time INTEGER NOT NULL,
    content TEXT NOT NULL,
    administrator TEXT,
    answered INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    recording_nonce BLOB,
    recording BLOB,
    UNIQUE (person, id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS support_talks ON support_messages (person, seq, answered, expires);
  CREATE INDEX IF NOT EXISTS unanswered_requests ON support_messages (person, seq) WHERE answered = 0;
  CREATE INDEX IF NOT EXISTS support_messages_by_expiry ON support_messages (expires);
  CREATE TRIGGER IF NOT EXISTS drop_file_of_request AFTER DELETE ON support_messages WHEN OLD.administrator IS NULL BEGIN
    DELETE FROM files WHERE sender = OLD.person AND id = OLD.id;
  END;`;

const ROW = 'SELECT seq, id, time, content, administrator, answered FROM support_messages';

/** Moves what waits for the support into the journal, where all administrators can read it. */
export function takeRequests(server: Server, support: SupportAccount): void {
  for (const { sender, id, kind, ...sealed } of readInbox(server, support.key)) {
    const box = { nonce: Buffer.from(sealed.nonce, 'hex'), ciphertext: Buffer.from(sealed.ciphertext, 'hex') };
    const packet = kind === 'message' ? support.open(sender, box) : undefined;
    const said = packet?.id === id ? readContent(packet) : undefined;
    if (packet && said) {
      const content = { ...said, ...quotedBy(packet) };
      const time = isIntegerWithin(packet.time, 1, server.now()) ? packet.time : server.now();
      keep(server, sender, { id, time, content }, packet.type === 'voice' ? box : undefined);
    }
    for (const deleted of packet ? deletedBy(packet) : []) forgetRequest(server, sender, deleted);
    // The sealed parts of a file stay where they are, until somebody wants to see it.
    takeEnvelope(server, support.key, sender, id);
    if (!said) server.follow.finished(support.key, sender, id);
  }
}

/** The messages that their author has deleted for both sides. */
function deletedBy({ data: { messageDeletion } }: Packet): readonly string[] {
  const ids = isRecord(messageDeletion) ? messageDeletion.ids : undefined;
  return Array.isArray(ids) ? ids.filter(id => isHex(id, 32)) : [];
}

/** Its author has taken a request back: no administrator reads it any more. */
export function forgetRequest({ sql }: Server, person: string, id: string): void {
  sql('DELETE FROM support_messages WHERE person = ? AND id = ? AND administrator IS NULL').run(person, id);
}

function quotedBy({ data: { replyTo } }: Packet): Pick<Content, 'quoted'> {
  const text = isRecord(replyTo) ? replyTo.text : undefined;
  return isTextWithin(text, 1, REPLY_TEXT_LIMIT) ? { quoted: text } : {};
}

/** What people read of a message. Receipts, reactions and the like say nothing to the support. */
function readContent({ type, data }: Packet): Content | undefined {
  const { text, attachment, voice } = data;
  if (type === 'text') return isTextWithin(text, 1, MESSAGE_TEXT_LIMIT) ? { text } : undefined;
  if (type === 'attachment' && isRecord(attachment)) {
    const { name, caption } = attachment;
    return attachedContent(attachment, name, isTextWithin(caption, 1, MESSAGE_TEXT_LIMIT) ? caption : '');
  }
  if (type === 'voice' && isRecord(voice) && isTextWithin(voice.mime, 1, 100)) {
    return attachedContent(voice, `voice.${voice.mime.replace('audio/', '').replace('mp4', 'm4a')}`);
  }
  return undefined;
}

function attachedContent({ bytes }: UnknownRecord, name: unknown, text = ''): Content | undefined {
  if (!isTextWithin(name, 1, 180) || !isIntegerWithin(bytes, 0, ORDINARY_VIDEO_MAX_BYTES)) return undefined;
  return { text, attached: { name: plainFileName(name), bytes } };
}

/** Keeps an answer. It counts for the requests up to `through`: what came later hasn't been read by its author. */
export function keepAnswer(
  server: Server,
  person: string,
  answer: { id: string; time: number; text: string; administrator: string; through: number },
): void {
  const { id, time, text, administrator, through } = answer;
  keep(server, person, { id, time, content: { text }, administrator });
  server
    .sql('UPDATE support_messages SET answered = 1 WHERE person = ? AND answered = 0 AND seq <= ?')
    .run(person, through);
}

function keep(
  { sql, secret, now }: Server,
  person: string,
  message: { id: string; time: number; content: Content; administrator?: string },
  recording?: BoxBytes,
): void {
  const { id, time, content, administrator } = message;
  sql(
    `INSERT OR IGNORE INTO support_messages
       (person, id, time, content, administrator, answered, expires, recording_nonce, recording)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  ).run(
    person,
    id,
    time,
    secret.seal(JSON.stringify(content)),
    administrator ?? null,
    administrator ? 1 : 0,
    now() + RETENTION_MS,
    recording?.nonce ?? null,
    recording?.ciphertext ?? null,
  );
  sql(
    `DELETE FROM support_messages WHERE person = @person AND seq <=
       (SELECT seq FROM support_messages WHERE person = @person ORDER BY seq DESC LIMIT 1 OFFSET ${MOST_KEPT})`,
  ).run({ person });
}

/** Nothing when the server's key was replaced since. */
function contentOf({ secret }: Server, { content }: Row): Content {
  return JSON.parse(secret.unseal(content) ?? '{"text":""}') as Content;
}

/** The text of an answer that was given already; `undefined` when the id is free, `null` when a request has it. */
export function answerUnder(server: Server, person: string, id: string): string | null | undefined {
  const row = server.sql<Row>(`${ROW} WHERE person = ? AND id = ?`).get(person, id);
  return row && (row.administrator === null ? null : contentOf(server, row).text);
}

/** The `seq` of the newest request that nobody has answered; 0 when there is none. */
export function newestUnanswered({ sql }: Server): number {
  // Without its index, all talks would be read where everybody has an answer.
  const find = 'SELECT MAX(seq) AS seq FROM support_messages INDEXED BY unanswered_requests WHERE answered = 0';
  return sql<{ seq: number | null }>(find).get()!.seq ?? 0;
}

/** Everybody who has written lately: first whoever has waited longest for an answer, then the latest. */
export function listTalks(server: Server): object[] {
  const talks = server
    .sql<{ person: string; pending: number }>(
      `SELECT person, SUM(answered = 0) AS pending, MIN(CASE WHEN answered = 0 THEN seq END) AS first
       FROM support_messages WHERE expires > ? GROUP BY person ORDER BY first IS NULL, first, MAX(seq) DESC`,
    )
    .all(server.now());
  return talks.map(({ person, pending }) => ({ publicKey: person, ...namesOf(server, person), pending, latest: true }));
}

function namesOf(server: Server, person: string) {
  return { name: publishedName(server, person), login: personByKey(server, person)?.login ?? '' };
}

/** The newest messages with a person, or the newest of those before `before`. */
export function readTalk(server: Server, person: string, before: number): object {
  const { sql, now } = server;
  const rows = sql<Row>(`${ROW} WHERE person = ? AND seq < ? AND expires > ? ORDER BY seq DESC LIMIT ${PAGE + 1}`).all(
    person,
    before,
    now(),
  );
  const page = rows.slice(0, PAGE).reverse();
  const { last } = sql<{ last: number | null }>(
    'SELECT MAX(seq) AS last FROM support_messages WHERE person = ? AND administrator IS NULL',
  ).get(person)!;
  const names = namesOf(server, person);
  return {
    user: person,
    items: page.map(row => messageOf(server, row, names)),
    ...(last !== null && { lastIncoming: last }),
    ...(rows.length > PAGE && { nextBefore: page[0]!.seq }),
  };
}

function messageOf(server: Server, row: Row, names: { name: string; login: string }): object {
  const { seq, time, administrator, answered } = row;
  const { text, quoted, attached } = contentOf(server, row);
  return {
    seq,
    direction: administrator === null ? 'in' : 'out',
    ...names,
    time,
    text,
    ...(quoted && { quoted }),
    attachments: attached ? [{ part: 0, ...attached }] : [],
    ...(administrator === null ? { answered: answered === 1 } : { actor: publishedName(server, administrator) }),
  };
}

/** The file of a request, opened: its name and its content. */
export function readAttached(server: Server, support: SupportAccount, seq: number): object {
  const { sql } = server;
  const row = sql<Row & { person: string; recording_nonce: Buffer | null; recording: Buffer | null }>(
    'SELECT * FROM support_messages WHERE seq = ?',
  ).get(seq);
  const attached = row && contentOf(server, row).attached;
  if (!attached) throw goneFile();
  const { name } = attached;
  const { person, id, recording_nonce: nonce, recording: ciphertext } = row;
  if (nonce && ciphertext) {
    const voice = support.open(person, { nonce, ciphertext })?.data.voice;
    if (!isRecord(voice) || typeof voice.base64 !== 'string') throw goneFile();
    return { name, base64: voice.base64 };
  }
  const file = sql<PartedFile>(
    `SELECT file, id, bytes, parts FROM files WHERE sender = ? AND id = ? AND recipient = ? AND state = 'open'`,
  ).get(person, id, support.key);
  if (!file) throw goneFile();
  return openedFile(server, support, { ...file, name, person });
}

const goneFile = () => new Refusal(410, 'Этого файла больше нет на сервере.');
