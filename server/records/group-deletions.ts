import type { Server } from '../ground/server';
import { listInvited, listMembers, type Member } from './groups';

/*
 * What each member must drop from their history. It stays as long as the membership: a device that was away for months still
 * learns of all of it.
 */
export const groupDeletionTables = `
  CREATE TABLE IF NOT EXISTS group_deletions (
    membership INTEGER NOT NULL REFERENCES group_members ON DELETE CASCADE,
    seq INTEGER NOT NULL,
    sender TEXT NOT NULL,
    id TEXT NOT NULL,
    scope TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (membership, seq)
  ) STRICT, WITHOUT ROWID;`;

export type MessageRef = {
  readonly sender: string;
  readonly id: string;
};

export type DeletionScope = 'me' | 'all';

export function logDeletion(
  { sql, now }: Server,
  membership: number,
  { sender, id }: MessageRef,
  scope: DeletionScope,
): void {
  const { seq } = sql<{ seq: number }>(
    'UPDATE group_members SET last_deletion = last_deletion + 1 WHERE membership = ? RETURNING last_deletion AS seq',
  ).get(membership)!;
  sql('INSERT INTO group_deletions VALUES (?, ?, ?, ?, ?, ?)').run(membership, seq, sender, id, scope, now());
}

/**
 * Lets everybody in the group drop a message, and tells them. Also whoever never had it, or is only invited: it may stand in answers
 * that they get.
 */
export function logForAll(server: Server, groupId: string, ref: MessageRef): void {
  const members = listMembers(server, groupId);
  const readers = [...members, ...listInvited(server, groupId)];
  for (const { membership } of readers) logDeletion(server, membership, ref, 'all');
  server.events.changed(
    members.map(({ person }) => person),
    'groups',
  );
}

/** Clears away what somebody has written in groups whose account is deleted. The others are told as of any deletion. */
export function eraseNext(server: Server, author: string): boolean {
  const next = server
    .sql<MessageRef & { message: number; groupId: string; kind: string }>(
      `SELECT message, group_messages.group_id AS groupId, sender, id, kind
       FROM group_members CROSS JOIN group_messages ON author = membership WHERE person = ? LIMIT 1`,
    )
    .get(author);
  if (!next) return false;
  if (['text', 'voice', 'attachment'].includes(next.kind)) logForAll(server, next.groupId, next);
  server.sql('DELETE FROM group_messages WHERE message = ?').run(next.message);
  return true;
}

const MOST_AT_ONCE = 100;

/** What was deleted for a member behind a place in their list. */
export function readDeletions({ sql }: Server, { membership, epoch }: Member, after: number): object {
  const rows = sql<MessageRef & { seq: number; scope: DeletionScope; createdAt: number }>(
    `SELECT seq, sender, id, scope, created_at AS createdAt FROM group_deletions
     WHERE membership = ? AND seq > ? ORDER BY seq LIMIT ?`,
  ).all(membership, after, MOST_AT_ONCE + 1);
  const items = rows.slice(0, MOST_AT_ONCE).map(row => ({ ...row, deleteLocal: true }));
  return { epoch, items, afterCursor: items.at(-1)?.seq ?? after, hasMore: rows.length > MOST_AT_ONCE };
}

/** The newest deletions are enough here: devices read all of them from the list. */
const MOST_HIDDEN = 100;

/** What a member no longer sees of the history. */
export function visibilityOf({ sql }: Server, { membership, epoch }: Member): object {
  const state = sql<{ visibilityRevision: number; cutoff: number }>(
    'SELECT visibility AS visibilityRevision, cutoff FROM group_members WHERE membership = ?',
  ).get(membership)!;
  const hiddenIds = sql<MessageRef>(
    `SELECT sender, id FROM group_deletions WHERE membership = ? ORDER BY seq DESC LIMIT ${MOST_HIDDEN}`,
  ).all(membership);
  return { epoch, ...state, hiddenIds };
}
