/*
 * Takes files into secure rooms part by part and gives them back one part at a time. A sending
 * device starts a file, which makes its row, then stores parts under that row, then commits it;
 * the commit is refused until the parts are complete, and reading is refused until the commit.
 * Each step finds the row by room, sending device and file id, so an upload can be broken off and
 * taken up later.
 */
import type { UnknownRecord } from '@/basics/record-checks';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { requireSenderRoom } from '../ground/disk-room';
import { readId, readKey, readQueryInteger, readRecord } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { type Area, forPeople, OK, type Request, type Route, type Server } from '../ground/server';
import { FILE_PARTS_OFFER, FILE_PARTS_TYPE, LONGEST_BATCH, type PartBytes } from '../records/file-part-frames';
import {
  frameReply,
  goneFile,
  heldParts,
  keepParts,
  loadPart,
  missingFile,
  type PartedFile,
  partTable,
  readPart,
  readPartBatch,
  requireFitting,
  storedParts,
} from '../records/file-parts';
import { readFileSize } from '../records/group-files';
import { idTaken, RETENTION_MS } from '../records/inbox';
import type { Person } from '../records/people';
import { findDevice, ownerOfDevice, requireDevice } from '../records/secure-devices';
import { requireAddressed, requireStay } from '../records/secure-rooms';
import { SECURE_PREFIX } from './secure-devices';

type SecureFile = PartedFile & {
  readonly isCommitted: 0 | 1;
  /** Up to where the room's log was when the file came. */
  readonly seq: number;
};

const TABLE = 'secure_file_parts';

/** Files of secure rooms. Their keys travel inside the messages. */
export const secureFiles: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS secure_files (
      file INTEGER PRIMARY KEY,
      room TEXT NOT NULL REFERENCES secure_rooms ON DELETE CASCADE,
      device TEXT NOT NULL,
      id TEXT NOT NULL,
      bytes INTEGER NOT NULL,
      parts INTEGER NOT NULL,
      seq INTEGER NOT NULL,
      is_committed INTEGER NOT NULL DEFAULT 0,
      expires INTEGER NOT NULL,
      UNIQUE (room, device, id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS secure_files_by_expiry ON secure_files (expires);
    ${partTable(TABLE, 'secure_files')}`,
  expiring: ['secure_files'],
  holdings: [{ table: 'secure_files', owner: ownerOfDevice, ...heldParts(TABLE) }],
  open: server => ({ routes: server.settings.hasSecureRelay ? fileRoutes(server) : {} }),
};

function fileRoutes(server: Server): Record<string, Route> {
  // Uses the device that requireDevice gives back for this caller, not the bare field, so start,
  // part and commit reach only files of the caller's own device.
  const own = (caller: Person, address: UnknownRecord) => {
    const { device } = requireDevice(server, caller, address.device);
    return { room: readKey(address.room), device, id: readId(address.id) };
  };
  return {
    [`POST ${SECURE_PREFIX}files/start`]: forPeople(({ body }, caller) => {
      const { room, device, id } = own(caller, body);
      const file = startFile(server, room, device, id, body);
      return {
        uploaded: storedParts(server, TABLE, file.file),
        committed: file.isCommitted === 1,
        filePartBinary: FILE_PARTS_OFFER,
      };
    }),

    [`POST ${SECURE_PREFIX}files/part`]: forPeople(
      (request, caller) => {
        const { bytes, body, query } = request;
        // A binary request has its frames in the body, which leaves the query for the address. A
        // JSON request carries the address and its single part together.
        const address = bytes ? Object.fromEntries(query) : body;
        const { room, device, id } = own(caller, address);
        const parts = bytes ? readPartBatch(request, 1).parts : [readPart({ ...readRecord(body), part: body.index })];
        storeParts(server, findFile(server, room, device, id), parts);
        return OK;
      },
      { binary: new Map([[FILE_PARTS_TYPE, LONGEST_BATCH]]) },
    ),

    [`POST ${SECURE_PREFIX}files/commit`]: forPeople(({ body }, caller) => {
      const { room, device, id } = own(caller, body);
      const file = findFile(server, room, device, id);
      if (!file) throw missingFile();
      // With 4 of 5 parts stored this refuses; readers could otherwise meet a committed file with
      // a hole in it.
      if (storedParts(server, TABLE, file.file).length < file.parts) throw new Refusal(409, 'Файл ещё загружается.');
      server.sql('UPDATE secure_files SET is_committed = 1 WHERE file = ?').run(file.file);
      return OK;
    }),

    [`GET ${SECURE_PREFIX}files/read`]: forPeople(({ query, headers }, caller) => {
      const reader = requireDevice(server, caller, query.get('device')).device;
      const room = readKey(query.get('room'));
      const { leftSeq } = requireStay(server, room, reader);
      const file = findFile(server, room, readId(query.get('sender')), readId(query.get('id')));
      // A missing file and one not yet committed get the same answer. For a device that left at
      // 40, a file with seq 39 can still be read and one with seq 40 can't; null means that it
      // hasn't left.
      if (!file?.isCommitted || (leftSeq !== null && file.seq >= leftSeq)) throw goneFile();
      const part = loadPart(server, TABLE, file, readQueryInteger(query.get('index'), file.parts - 1));
      if (headers.accept?.includes(FILE_PARTS_TYPE)) return frameReply(file.id, [part]);
      return { index: part.part, nonce: part.nonce.toString('hex'), ciphertext: part.ciphertext.toString('hex') };
    }),
  };
}

function findFile({ sql }: Server, room: string, device: string, id: string): SecureFile | undefined {
  return sql<SecureFile>(
    `SELECT file, id, bytes, parts, seq, is_committed AS isCommitted FROM secure_files
     WHERE room = ? AND device = ? AND id = ?`,
  ).get(room, device, id);
}

/** Begins an upload, or goes on with it. It must be meant for those who are in the room now. */
function startFile(server: Server, room: string, device: string, id: string, body: Request['body']): SecureFile {
  const { sql, now } = server;
  const { bytes, parts } = readFileSize(body);
  const held = findFile(server, room, device, id);
  // The same id with another size is another file. With the same size the held row is returned as
  // it is: its seq and expiry stay those of the first start, and the checks below aren't made
  // again.
  if (held && held.bytes !== bytes) throw idTaken();
  if (held) return held;
  const { lastSeq } = requireAddressed(server, room, device, body);
  // Counts whole parts, so a short last part is reckoned at full size.
  requireSenderRoom(server, findDevice(server, device)!.person, parts * FILE_PART_BYTES);
  sql('INSERT INTO secure_files (room, device, id, bytes, parts, seq, expires) VALUES (?, ?, ?, ?, ?, ?, ?)').run(
    ...[room, device, id, bytes, parts, lastSeq, now() + RETENTION_MS],
  );
  // Read back for the `file` number that the database gave, under which the parts are stored.
  return findFile(server, room, device, id)!;
}

function storeParts(server: Server, file: SecureFile | undefined, parts: readonly PartBytes[]): void {
  if (!file) throw missingFile();
  requireFitting(file, parts);
  // Parts that come after the commit are checked and then dropped without an error, so a late
  // repeat gets OK and can't change what readers fetch.
  if (!file.isCommitted) keepParts(server, TABLE, file.file, parts);
}
