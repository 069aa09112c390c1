/*
 * Stores files of personal chats until their recipient has them. Starting an upload makes a row
 * with the sealed header, parts are then added to it, and announcing posts the header as an
 * envelope. The recipient asks for the status and fetches parts while the row is open. When the
 * file is delivered or withdrawn, its content goes but the row stays for a while, so that a
 * repeated request still gets a fitting answer.
 */
import {
  FILE_PART_BYTES,
  ORDINARY_FILE_MAX_BYTES,
  ORDINARY_VIDEO_MAX_BYTES,
  partCount,
} from '@/core/formats/attachment-limits';
import { requireSenderRoom } from '../ground/disk-room';
import { invalid, readBox, readId, readInteger, readKey, readList } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { digest } from '../ground/secret';
import { type Area, forPeople, OK, type Request, type Server } from '../ground/server';
import { clearsContent, endsWithEnvelope } from '../records/envelope-content';
import {
  BATCH_OFFERS,
  FILE_PARTS_OFFER,
  FILE_PARTS_TYPE,
  LONGEST_BATCH,
  type PartBytes,
} from '../records/file-part-frames';
import {
  goneFile,
  heldParts,
  keepParts,
  missingFile,
  partReply,
  partsReply,
  partTable,
  readPart,
  readPartBatch,
  requireFitting,
  storedParts,
} from '../records/file-parts';
import { envelopeState, idTaken, LONGEST_CIPHERTEXT, postEnvelope, RETENTION_MS, WAITING_MS } from '../records/inbox';
import { hasBlocked, isPaired, requirePair } from '../records/pairs';

/** From the last start of its upload on. Its message is posted when that ends, and must not outlive it. */
const FILE_MS = WAITING_MS + 86_400_000;

/**
 * Shared by the holding below, which spreads it and also calls its bytes to add the header to
 * them.
 */
const PARTS = heldParts('file_parts');

/**
 * A file starts as 'open' and leaves that state once; endFile changes neither of the other two.
 */
type State = 'open' | 'delivered' | 'withdrawn';

/**
 * The header's nonce and ciphertext are left out, so ordinary lookups don't load them; announcing
 * reads them separately.
 */
type FileRow = {
  readonly file: number;
  readonly sender: string;
  readonly recipient: string;
  readonly id: string;
  readonly state: State;
  readonly bytes: number;
  readonly parts: number;
  readonly header_digest: string;
};

/** Files of personal chats: a sealed header that travels as an envelope, and sealed parts that the recipient fetches. */
export const files: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS files (
      file INTEGER PRIMARY KEY,
      sender TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      recipient TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      id TEXT NOT NULL,
      state TEXT NOT NULL,
      bytes INTEGER NOT NULL,
      parts INTEGER NOT NULL,
      expires INTEGER NOT NULL,
      header_digest TEXT NOT NULL,
      nonce BLOB,
      ciphertext BLOB,
      UNIQUE (sender, id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS files_between ON files (recipient, sender);
    CREATE INDEX IF NOT EXISTS open_files ON files (expires) WHERE state = 'open';
    CREATE INDEX IF NOT EXISTS files_by_expiry ON files (expires);${partTable('file_parts', 'files')}`,
  expiring: ['files'],
  holdings: [
    {
      table: 'files',
      // Stored bytes count for the sender, not for the recipient who has yet to fetch them.
      owner: file => `${file}.sender`,
      ...PARTS,
      // Must stay below the spread, or the bytes from there would win and the header wouldn't
      // count. An ended file has a NULL ciphertext, and its length would turn the whole sum into
      // NULL, hence the plain 0.
      bytes: file => `iif(${file}.state = 'open', ${PARTS.bytes(file)} + length(${file}.ciphertext), 0)`,
    },
  ],
  open(server) {
    const { sql } = server;

    return {
      routes: {
        'POST /api/files/start': forPeople((request, caller) => startFile(server, caller.key, request)),

        'POST /api/files/announce': forPeople(({ body }, caller) => {
          const file = requireOwnFile(server, caller.key, readId(body.id));
          // An ended file or a block posts nothing, yet the answer is the same, so the sender
          // can't tell a block from it.
          if (file.state === 'open' && !hasBlocked(server, file.recipient, caller.key)) {
            const box = sql<{ nonce: Buffer; ciphertext: Buffer }>(
              'SELECT nonce, ciphertext FROM files WHERE file = ?',
            ).get(file.file)!;
            postEnvelope(server, { ...file, kind: 'message', box });
          }
          return { announced: true };
        }),

        'POST /api/files/part': forPeople(({ body }, caller) => {
          storeParts(server, caller.key, readId(body.id), [readPart(body)]);
          return OK;
        }),

        'POST /api/files/parts': forPeople(
          (request, caller) => {
            const batch = readPartBatch(request, 2);
            storeParts(server, caller.key, batch.id, batch.parts);
            // Names the parts of this batch, not all that are stored; the status and a repeated
            // start tell those.
            return { ok: true, uploaded: batch.parts.map(({ part }) => part) };
          },
          { binary: new Map([[FILE_PARTS_TYPE, LONGEST_BATCH]]) },
        ),

        'GET /api/files/status': forPeople(({ query }, caller) => {
          const file = requireReceivedFile(server, caller.key, query);
          // With 3 parts expected and 2 stored, ready is false, but the recipient can already
          // fetch those two.
          const uploaded = storedParts(server, 'file_parts', file.file);
          return {
            ready: uploaded.length === file.parts,
            progressiveParts: 1,
            ...(query.get('includeParts') === '1' && { uploaded }),
            filePartReadBatch: FILE_PARTS_OFFER,
          };
        }),

        'GET /api/files/part': forPeople((request, caller) =>
          partReply(server, 'file_parts', requireReceivedFile(server, caller.key, request.query), request),
        ),

        'GET /api/files/parts': forPeople(({ query }, caller) =>
          partsReply(server, 'file_parts', requireReceivedFile(server, caller.key, query), query),
        ),

        // Nobody is woken from outside, so there are no wakes to end.
        'POST /api/files/header-ack': forPeople(({ body }) => {
          readKey(body.sender);
          readId(body.id);
          return OK;
        }),

        'POST /api/files/revoke': forPeople(({ body }, caller) => {
          // The caller goes along as the sender, so an id can only mean something of their own.
          for (const id of readList(body.ids, 1, 100, readId)) server.follow.revoked(caller.key, id);
          return OK;
        }),

        'GET /api/video-file-policy': forPeople(() => ({
          version: 1,
          revision: 1,
          maxFileBytes: ORDINARY_VIDEO_MAX_BYTES,
        })),
      },

      after: endsWithEnvelope(server, findFile, endFile),
      clear: clearsContent(server, 'files'),
    };
  },
};

/**
 * Begins an upload or resumes one: the same request may come again and learns which parts are
 * already here. Checks of the fields and the pair come first, then those against an earlier upload
 * under this id, and only then is anything written.
 */
function startFile(server: Server, sender: string, { body }: Request): unknown {
  const { sql } = server;
  const recipient = readKey(body.recipient);
  const id = readId(body.id);
  // Naming either media kind raises the size limit to that for videos; without one the ordinary
  // limit holds.
  const isLarge = body.mediaKind !== undefined;
  if (isLarge && body.mediaKind !== 'video' && body.mediaKind !== 'envelope') throw invalid();
  const bytes = readInteger(body.bytes, 0);
  if (bytes > (isLarge ? ORDINARY_VIDEO_MAX_BYTES : ORDINARY_FILE_MAX_BYTES)) {
    throw new Refusal(413, 'Файл слишком большой.');
  }
  // Both sides must cut the file alike, since parts are later checked against the stored row.
  const parts = partCount(bytes);
  if (body.parts !== parts) throw invalid();
  const header = readBox(body, LONGEST_CIPHERTEXT);
  // Outlives the header itself, which is dropped at the end, so a late repeat can still be
  // compared with the first upload.
  const headerDigest = digest(header.nonce, header.ciphertext);
  requirePair(server, sender, recipient, body.pairEpoch);

  let file = findFile(server, sender, id);
  const envelope = envelopeState(server, recipient, sender, id);
  // The envelope is asked too, because a withdrawal may be known there while no file row exists.
  if (file?.state === 'withdrawn' || envelope === 'withdrawn') throw goneFile();
  // False when there is no file. The number of parts needs no comparing, as it follows from the
  // bytes.
  const isSameFile = file?.recipient === recipient && file.bytes === bytes && file.header_digest === headerDigest;
  if (file && !isSameFile) throw idTaken();
  // Only an open file gets more time; an ended one keeps the date that endFile gave it.
  if (file?.state === 'open') {
    sql('UPDATE files SET expires = ? WHERE file = ?').run(server.now() + FILE_MS, file.file);
  }
  // A taken envelope without a row means there is nothing left to upload: no row is made, file
  // stays undefined, and the answer is delivered with an empty list.
  if (!file && envelope !== 'taken') {
    // Room is asked for the whole file before its first part, with a shorter last part counted as
    // a full one.
    requireSenderRoom(server, sender, parts * FILE_PART_BYTES + header.ciphertext.length);
    sql(
      `INSERT INTO files (sender, recipient, id, state, bytes, parts, expires, header_digest, nonce, ciphertext)
       VALUES (?, ?, ?, 'open', ?, ?, ?, ?, ?, ?)`,
    ).run(sender, recipient, id, bytes, parts, server.now() + FILE_MS, headerDigest, header.nonce, header.ciphertext);
    // Read back for the row number, under which the parts are stored.
    file = findFile(server, sender, id);
  }
  const uploaded = file ? storedParts(server, 'file_parts', file.file) : [];
  return {
    uploaded,
    // Whoever deletes it halfway on one device still gets all of it on the others.
    delivered: file?.state !== 'open' || (envelope === 'taken' && uploaded.length === parts),
    progressiveFile: 1,
    ...BATCH_OFFERS,
  };
}

/** Nothing is left for those who have parted. */
function findFile(server: Server, sender: string, id: string): FileRow | undefined {
  const file = server
    .sql<FileRow>(
      'SELECT file, sender, recipient, id, state, bytes, parts, header_digest FROM files WHERE sender = ? AND id = ?',
    )
    .get(sender, id);
  // Once the pair has ended, the row looks to all callers as if it had never been there.
  return file && isPaired(server, sender, file.recipient) ? file : undefined;
}

/**
 * Lets delivered files through, so callers that touch the content must check for 'open'
 * themselves.
 */
function requireOwnFile(server: Server, sender: string, id: string): FileRow {
  const file = findFile(server, sender, id);
  if (!file) throw missingFile();
  if (file.state === 'withdrawn') throw goneFile();
  return file;
}

/**
 * The sender comes from the query and the recipient is the caller. An unknown file, somebody
 * else's and an ended one are refused differently, in this order; what is returned is open.
 */
function requireReceivedFile(server: Server, recipient: string, query: URLSearchParams): FileRow {
  const file = findFile(server, readKey(query.get('sender')), readId(query.get('id')));
  if (!file) throw goneFile(404);
  if (file.recipient !== recipient) throw new Refusal(403, 'Этот файл отправлен не вам.');
  if (file.state !== 'open') throw goneFile();
  return file;
}

/**
 * Parts are checked even when the file is delivered, so a wrong one is still refused. Fitting ones
 * are then accepted without being stored, which lets a late repeat finish quietly.
 */
function storeParts(server: Server, sender: string, id: string, parts: readonly PartBytes[]): void {
  const file = requireOwnFile(server, sender, id);
  requireFitting(file, parts);
  if (file.state === 'open') keepParts(server, 'file_parts', file.file, parts);
}

/** Drops the content. What stays answers a late repeat of the upload. */
function endFile({ sql, now }: Server, { file, state }: FileRow, end: State): void {
  // The first end wins: a delivered file that is revoked later stays 'delivered', and its expiry
  // isn't moved.
  if (state !== 'open') return;
  // The row stays, so no cascade would remove the parts.
  sql('DELETE FROM file_parts WHERE file = ?').run(file);
  sql('UPDATE files SET state = ?, nonce = NULL, ciphertext = NULL, expires = ? WHERE file = ?').run(
    end,
    now() + RETENTION_MS,
    file,
  );
}
