import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { deleteOne } from '../ground/clearing';
import { requireSenderRoom } from '../ground/disk-room';
import { readId, readKey } from '../ground/fields';
import { type Area, forPeople, OK, type Request, type Server } from '../ground/server';
import {
  BATCH_OFFERS,
  FILE_PARTS_TYPE,
  GROUP_UPLOAD_TYPE,
  LONGEST_BATCH,
  LONGEST_GROUP_UPLOAD,
  type PartBytes,
} from '../records/file-part-frames';
import {
  goneFile,
  heldParts,
  keepParts,
  missingFile,
  partReply,
  partsReply,
  readPart,
  readPartBatch,
  requireFitting,
  storedParts,
} from '../records/file-parts';
import { findGroupFile, type GroupFile, groupFileTables, readFileSize } from '../records/group-files';
import { findMessage, findReadableRow, isAuthorThere } from '../records/group-messages';
import { type Member, requireMember, requireSeen } from '../records/groups';
import { idTaken } from '../records/inbox';

/** How long an upload waits for its message, or to be continued. */
const UPLOAD_MS = 2 * 86_400_000;

const TABLE = 'group_file_parts';

/** Files of common chats: the author uploads one once, and everybody who has its message fetches it. */
export const groupFiles: Area = {
  tables: groupFileTables,
  expiring: ['group_files'],
  holdings: [{ table: 'group_files', owner: file => `${file}.sender`, ...heldParts(TABLE) }],
  open(server) {
    return {
      routes: {
        'POST /api/groups/history/files/start': forPeople(({ body }, { key }) => {
          const author = requireMember(server, readId(body.groupId), key);
          if (body.stream !== undefined) return streamFile(server, author, body);
          const file = startFile(server, author, body);
          return {
            committed: file.isComplete === 1,
            uploaded: storedParts(server, TABLE, file.file),
            progressiveFiles: 1,
            ...BATCH_OFFERS,
            groupFilePartUpload4: 1,
          };
        }),

        'POST /api/groups/history/files/part': forPeople(({ body }, { key }) => {
          storeParts(server, requireMember(server, readId(body.groupId), key), readId(body.id), [readPart(body)]);
          return OK;
        }),

        'POST /api/groups/history/files/parts': forPeople(
          (request, { key }) => {
            const groupId = readId(request.bytes ? request.query.get('groupId') : request.body.groupId);
            const author = requireMember(server, groupId, key);
            const { id, parts } = readPartBatch(request, 4);
            storeParts(server, author, id, parts);
            return { ok: true, uploaded: parts.map(({ part }) => part) };
          },
          {
            binary: new Map([
              [FILE_PARTS_TYPE, LONGEST_BATCH],
              [GROUP_UPLOAD_TYPE, LONGEST_GROUP_UPLOAD],
            ]),
          },
        ),

        'GET /api/groups/history/files/status': forPeople(({ query }, { key }) => {
          const file = requireReadable(server, key, query);
          return {
            ready: file.isComplete === 1,
            ...(query.get('includeParts') === '1' && { uploaded: storedParts(server, TABLE, file.file) }),
          };
        }),

        'GET /api/groups/history/files/part': forPeople((request, { key }) =>
          partReply(server, TABLE, requireReadable(server, key, request.query), request),
        ),

        'GET /api/groups/history/files/parts': forPeople(({ query }, { key }) =>
          partsReply(server, TABLE, requireReadable(server, key, query), query),
        ),
      },
      clear: {
        group: id => deleteOne(server, 'group_files WHERE group_id = ?', id),
        person: key => deleteOne(server, 'group_files WHERE sender = ?', key),
      },
    };
  },
};

/** Begins an upload, or goes on with it: one whose message is out already goes on whoever has come or gone since. */
function startFile(server: Server, author: Member, body: Request['body']): GroupFile {
  const { sql } = server;
  const { groupId, person } = author;
  const id = readId(body.id);
  const size = readFileSize(body);
  const message = findMessage(server, groupId, person, id);
  const held = findGroupFile(server, groupId, person, id);
  // Nor does a text get a file afterwards: as long as one is uploaded, its author may take the message back from everybody.
  if (message && (message.isWithdrawn || !held)) throw goneFile();
  if (held && (held.bytes !== size.bytes || held.parts !== size.parts)) throw idTaken();
  // Parts are sealed for the members of one moment: for others they would be uploaded in vain.
  if (!message) requireSeen(server, groupId, body.revision, 'audience');
  const expires = server.now() + UPLOAD_MS;
  if (held) {
    if (!message) sql('UPDATE group_files SET expires = ? WHERE file = ?').run(expires, held.file);
    return held;
  }
  requireSenderRoom(server, person, size.parts * FILE_PART_BYTES);
  sql('INSERT INTO group_files (group_id, sender, id, bytes, parts, expires) VALUES (?, ?, ?, ?, ?, ?)').run(
    ...[groupId, person, id, size.bytes, size.parts, expires],
  );
  return findGroupFile(server, groupId, person, id)!;
}

/** A video that is uploaded while it is still compressed: it reserves the most that it can become, and says its size last. */
function streamFile(server: Server, author: Member, body: Request['body']): object {
  const { sql } = server;
  const { groupId, person } = author;
  const id = readId(body.id);
  if (body.stream === 'reserve') {
    const file = startFile(server, author, body);
    if (storedParts(server, TABLE, file.file).length > 0) throw idTaken();
    return { groupVideoStream: 1, groupFilePartUpload4: 1, committed: false, uploaded: [] };
  }
  const held = findGroupFile(server, groupId, person, id);
  const isOut = findMessage(server, groupId, person, id) !== undefined;
  if (body.stream === 'finish') {
    const { bytes, parts } = readFileSize(body);
    if (!held) throw missingFile();
    if (bytes > held.bytes || (isOut && bytes !== held.bytes)) throw idTaken();
    sql('UPDATE group_files SET bytes = ?, parts = ? WHERE file = ?').run(bytes, parts, held.file);
    sql('DELETE FROM group_file_parts WHERE file = ? AND part >= ?').run(held.file, parts);
    noteProgress(server, held.file);
  } else if (held && !isOut) {
    sql('DELETE FROM group_files WHERE file = ?').run(held.file);
  }
  return OK;
}

function storeParts(server: Server, { groupId, person }: Member, id: string, parts: readonly PartBytes[]): void {
  const file = findGroupFile(server, groupId, person, id);
  if (!file) throw missingFile();
  requireFitting(file, parts);
  if (file.isComplete) return;
  keepParts(server, TABLE, file.file, parts);
  noteProgress(server, file.file);
}

function noteProgress({ sql }: Server, file: number): void {
  sql(
    `UPDATE group_files SET is_complete = parts = (SELECT COUNT(*) FROM group_file_parts WHERE file = @file)
     WHERE file = @file`,
  ).run({ file });
}

/**
 * The file of a message that the caller may read: who came later, or has left, gets none of it. One whose author has left while
 * it was uploaded will never be whole.
 */
function requireReadable(server: Server, person: string, query: URLSearchParams): GroupFile {
  const groupId = readId(query.get('groupId'));
  const member = requireMember(server, groupId, person, readId(query.get('epoch')));
  const sender = readKey(query.get('sender'));
  const id = readId(query.get('id'));
  const row = findReadableRow(server, member, sender, id);
  const file = row && findGroupFile(server, groupId, sender, id);
  if (!file || !(file.isComplete || isAuthorThere(server, row.message))) throw goneFile();
  return file;
}
