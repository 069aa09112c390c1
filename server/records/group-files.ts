/*
 * Defines the tables for files sent to groups, checks the size an upload declares, and ties a
 * stored file to the message that announces it. A file and its message share group, sender and id,
 * which is how the row is found again. The declared size is held in that row, and a message has to
 * repeat it before the file's expiry is set anew.
 */
import { ORDINARY_FILE_MAX_BYTES, ORDINARY_VIDEO_MAX_BYTES, partCount } from '@/core/formats/attachment-limits';
import { invalid, readInteger } from '../ground/fields';
import { INVALID_REQUEST, Refusal } from '../ground/refusal';
import type { Request, Server } from '../ground/server';
import { type PartedFile, partTable } from './file-parts';
import type { Member } from './groups';
import { RETENTION_MS } from './inbox';

/** A file lies here once for the whole group, under the id of its message. */
export const groupFileTables = `
  CREATE TABLE IF NOT EXISTS group_files (
    file INTEGER PRIMARY KEY,
    group_id TEXT NOT NULL REFERENCES group_chats ON DELETE CASCADE,
    sender TEXT NOT NULL,
    id TEXT NOT NULL,
    bytes INTEGER NOT NULL,
    parts INTEGER NOT NULL,
    is_complete INTEGER NOT NULL DEFAULT 0,
    expires INTEGER NOT NULL,
    UNIQUE (group_id, sender, id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS group_files_by_sender ON group_files (sender, parts);
  CREATE INDEX IF NOT EXISTS group_files_by_expiry ON group_files (expires);
  ${partTable('group_file_parts', 'group_files')}`;

export type GroupFile = PartedFile & {
  readonly isComplete: 0 | 1;
};

export function findGroupFile({ sql }: Server, groupId: string, sender: string, id: string): GroupFile | undefined {
  // At most one row can match, because the table keeps group, sender and id unique together.
  return sql<GroupFile>(
    `SELECT file, id, bytes, parts, is_complete AS isComplete FROM group_files
     WHERE group_id = ? AND sender = ? AND id = ?`,
  ).get(groupId, sender, id);
}

/** The size that an upload declares. */
export function readFileSize({ bytes, parts, mediaKind }: Request['body']): { bytes: number; parts: number } {
  if (mediaKind !== undefined && mediaKind !== 'video') throw invalid();
  const size = readInteger(bytes, 0);
  // Past the first check `mediaKind` is either absent or 'video', so its mere presence picks the
  // video limit.
  if (size > (mediaKind ? ORDINARY_VIDEO_MAX_BYTES : ORDINARY_FILE_MAX_BYTES)) {
    throw new Refusal(413, 'Файл слишком большой.');
  }
  // The part count must be exactly what the size yields, since `requireFitting` later bounds part
  // numbers and lengths by these two values.
  if (parts !== partCount(size)) throw invalid();
  return { bytes: size, parts };
}

/** A message comes after its file, or while that is still under way when its author says so. The file then stays as long. */
export function requireUploaded(
  server: Server,
  { groupId, person }: Member,
  id: string,
  { bytes, parts }: Request['body'],
  isEarly: boolean,
): void {
  const file = findGroupFile(server, groupId, person, id);
  if (file?.bytes !== bytes || file?.parts !== parts) throw new Refusal(409, INVALID_REQUEST);
  // `isEarly` waives only completeness: size and part count have been compared by then.
  if (!file?.isComplete && !isEarly) throw new Refusal(409, 'Файл ещё загружается.');
  // The term starts again from now with the same span that `postToGroup` gives a message,
  // replacing whatever expiry the upload had.
  server.sql('UPDATE group_files SET expires = ? WHERE file = ?').run(server.now() + RETENTION_MS, file!.file);
}
