import { clearAway } from '../ground/clearing';
import { readInteger } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { digest, randomHex } from '../ground/secret';
import type { Server } from '../ground/server';
import { publishedName } from './cards';
import { hasBlocked } from './pairs';

export type GroupEnd = 'left' | 'removed' | 'deleted';

export type Group = {
  readonly id: string;
  readonly title: string;
  readonly description: string;
  /** What a group about one shared card is for, as JSON. */
  readonly purpose: string | null;
  readonly photo: string | null;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly revision: number;
  /** The last revision that whoever changes the group must have seen. People's new names and photos don't count. */
  readonly settled: number;
  /** Since this revision its members are the same. */
  readonly audience: number;
};

/**
 * One stay in a group. Who leaves and returns begins another one, with another epoch, and never sees what was between. It
 * begins as "invited": what is written from then on waits for them, sealed for the stay that they begin by joining.
 */
export type Member = {
  readonly membership: number;
  readonly groupId: string;
  readonly person: string;
  readonly epoch: string;
  readonly name: string;
  readonly color: number;
  readonly isAdmin: 0 | 1;
  /** 0 as long as the person is only invited. */
  readonly joinedAt: number;
};

/*
 * `farewell` is the group as a former member last sees it: nothing that changes later reaches them. A membership stays as
 * long as something names it: what was sent keeps the name and colour of its author.
 *
 * Whoever looks for some of `former_members` also says "state <> 'active'": else its index isn't used.
 */
export const groupTables = `
  CREATE TABLE IF NOT EXISTS group_chats (
    id TEXT PRIMARY KEY,
    title TEXT NOT NULL,
    description TEXT NOT NULL,
    purpose TEXT,
    photo TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    revision INTEGER NOT NULL,
    settled INTEGER NOT NULL,
    audience INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS group_pictures (
    group_id TEXT NOT NULL REFERENCES group_chats ON DELETE CASCADE,
    kind TEXT NOT NULL,
    revision INTEGER NOT NULL,
    image TEXT NOT NULL,
    PRIMARY KEY (group_id, kind)
  ) STRICT;
  CREATE TABLE IF NOT EXISTS group_members (
    membership INTEGER PRIMARY KEY,
    group_id TEXT NOT NULL REFERENCES group_chats ON DELETE CASCADE,
    person TEXT NOT NULL,
    epoch TEXT NOT NULL,
    name TEXT NOT NULL,
    color INTEGER NOT NULL,
    is_admin INTEGER NOT NULL,
    joined_at INTEGER NOT NULL,
    state TEXT NOT NULL DEFAULT 'active',
    ended_at INTEGER,
    farewell TEXT,
    last_seq INTEGER NOT NULL DEFAULT 0,
    last_deletion INTEGER NOT NULL DEFAULT 0,
    cutoff INTEGER NOT NULL DEFAULT 0,
    visibility INTEGER NOT NULL DEFAULT 0
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS present_members ON group_members (group_id, person) WHERE state = 'active';
  CREATE INDEX IF NOT EXISTS former_members ON group_members (group_id, ended_at) WHERE state <> 'active';
  CREATE INDEX IF NOT EXISTS memberships ON group_members (person);
  CREATE TABLE IF NOT EXISTS group_invitations (
    id TEXT PRIMARY KEY,
    group_id TEXT NOT NULL REFERENCES group_chats ON DELETE CASCADE,
    inviter TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    invitee TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    state TEXT NOT NULL DEFAULT 'pending',
    seen TEXT,
    created_at INTEGER NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS pending_members ON group_invitations (group_id, invitee) WHERE state = 'pending';
  CREATE INDEX IF NOT EXISTS invitations_by_inviter ON group_invitations (inviter);
  CREATE INDEX IF NOT EXISTS invitations_by_invitee ON group_invitations (invitee);`;

/** Revisions that a server may lose with its newest data, and how often within an hour devices may tell it of some. */
const MOST_FORGOTTEN = 10_000;
const MOST_REMINDERS = 20;

const GROUP = `SELECT id, title, description, purpose, photo, created_at AS createdAt, updated_at AS updatedAt, revision, settled,
  audience FROM group_chats WHERE id = ?`;
const STAY = `SELECT membership, group_id AS groupId, person, epoch, name, color, is_admin AS isAdmin, joined_at AS joinedAt
  FROM group_members`;
const MEMBER = `${STAY} WHERE state = 'active'`;

export function findGroup({ sql }: Server, id: string): Group | undefined {
  return sql<Group>(GROUP).get(id);
}

export function findMember({ sql }: Server, groupId: string, person: string): Member | undefined {
  return sql<Member>(`${MEMBER} AND group_id = ? AND person = ?`).get(groupId, person);
}

/** Also whoever has left since. */
export function wasMember({ sql }: Server, groupId: string, person: string): boolean {
  const stay = 'SELECT 1 FROM group_members WHERE group_id = ? AND person = ? AND joined_at > 0';
  return sql(stay).get(groupId, person) !== undefined;
}

/** Everybody in a group, whoever is there for the longest time first. */
export function listMembers({ sql }: Server, groupId: string): Member[] {
  return sql<Member>(`${MEMBER} AND group_id = ? ORDER BY joined_at, membership`).all(groupId);
}

/** The stays that begin once somebody accepts an invitation. One that was declined keeps its place for the next. */
export function listInvited({ sql }: Server, groupId: string): Member[] {
  return sql<Member>(`${STAY} WHERE state <> 'active' AND state = 'invited' AND group_id = ?`).all(groupId);
}

/**
 * The present stay of a person in a group, which is what every answer about the group hangs on. A device that still means
 * an earlier one has to look at its list of groups first.
 */
export function requireMember(server: Server, groupId: string, person: string, epoch?: string): Member {
  const member = findMember(server, groupId, person);
  if (!member) throw new Refusal(404, 'Вы больше не участвуете в этом общем чате.');
  if (epoch !== undefined && epoch !== member.epoch) {
    throw new Refusal(409, 'Участник или версия общего чата изменились.');
  }
  return member;
}

export const administratorsOnly = () => new Refusal(403, 'Менять общий чат могут только его администраторы.');

export const changedGroup = (options = {}) =>
  new Refusal(409, 'Состав или настройки чата изменились. Обновите чат.', options);

/** Refuses what was made for an earlier state of a group, by its members (`audience`) or all that was decided (`settled`). */
export function requireSeen(server: Server, groupId: string, revision: unknown, since: 'audience' | 'settled'): void {
  const group = findGroup(server, groupId)!;
  const seen = readInteger(revision, 1);
  if (seen < group[since]) throw changedGroup();
  if (seen <= group.revision) return;
  // The server was set back to an older copy. Devices take what it knows once that counts as newer than what they have.
  if (seen > group.revision + MOST_FORGOTTEN) throw changedGroup();
  server.tries.spend(`forgotten changes of ${groupId}`, MOST_REMINDERS, 60 * 60_000);
  server.sql('UPDATE group_chats SET revision = ? WHERE id = ?').run(seen, groupId);
  countChange(server, groupId, 'members');
  throw changedGroup({ keepsChanges: true });
}

/** Raises the revision of a group after a change, and tells everybody in it. */
export function countChange(server: Server, groupId: string, change: 'members' | 'settings' | 'profile'): void {
  server
    .sql(
      `UPDATE group_chats SET revision = revision + 1, updated_at = @now,
         settled = CASE WHEN @change = 'profile' THEN settled ELSE revision + 1 END,
         audience = CASE WHEN @change = 'members' THEN revision + 1 ELSE audience END
       WHERE id = @groupId`,
    )
    .run({ now: server.now(), change, groupId });
  server.events.changed(
    listMembers(server, groupId).map(({ person }) => person),
    'groups',
  );
}

/** Keeps a place for a person who is asked into a group. */
export function holdPlace(server: Server, groupId: string, person: string): void {
  server
    .sql(
      `INSERT INTO group_members (group_id, person, epoch, name, color, is_admin, joined_at, state)
       SELECT @groupId, @person, @epoch, '', 0, 0, 0, 'invited' WHERE NOT EXISTS (
         SELECT 1 FROM group_members WHERE group_id = @groupId AND person = @person AND state = 'invited')`,
    )
    .run({ groupId, person, epoch: randomHex(32) });
}

/** Lets a person in. Whoever calls it counts the change. */
export function addMember(server: Server, groupId: string, person: string, isAdmin = false): void {
  const colors = new Set(listMembers(server, groupId).map(({ color }) => color));
  let color = 0;
  while (colors.has(color)) color++;
  server.sql('UPDATE group_members SET farewell = NULL WHERE person = ? AND group_id = ?').run(person, groupId);
  const name = publishedName(server, person);
  const { changes } = server
    .sql(
      `UPDATE group_members SET state = 'active', name = ?, color = ?, joined_at = ?
       WHERE group_id = ? AND person = ? AND state = 'invited'`,
    )
    .run(name, color, server.now(), groupId, person);
  if (changes > 0) return;
  server
    .sql(
      `INSERT INTO group_members (group_id, person, epoch, name, color, is_admin, joined_at) VALUES (?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(groupId, person, randomHex(32), name, color, isAdmin ? 1 : 0, server.now());
}

/** Ends stays in a group. Somebody who remains becomes its administrator, and without anybody the group is over. */
export function endMemberships(server: Server, groupId: string, members: readonly Member[], state: GroupEnd): void {
  const { sql } = server;
  for (const { membership } of members) {
    sql('UPDATE group_members SET state = ?, ended_at = ? WHERE membership = ?').run(state, server.now(), membership);
  }
  const rest = listMembers(server, groupId);
  if (rest[0] && !rest.some(({ isAdmin }) => isAdmin)) {
    sql('UPDATE group_members SET is_admin = 1 WHERE membership = ?').run(rest[0].membership);
  }
  countChange(server, groupId, 'members');
  const { id, title, description, purpose, revision, createdAt, updatedAt } = findGroup(server, groupId)!;
  const farewell = JSON.stringify({
    ...{ id, title, description, revision, createdAt, updatedAt, state, members: [] },
    ...(purpose && { purpose: JSON.parse(purpose) }),
  });
  for (const { membership } of members) {
    sql('UPDATE group_members SET farewell = ? WHERE membership = ?').run(farewell, membership);
  }
  // Only an answer closes the window of whoever is asked into it, and there is nothing left to answer.
  const isOver = rest.length === 0;
  const reached = isOver ? [...members, ...listInvited(server, groupId)] : members;
  server.events.changed(
    reached.map(({ person }) => person),
    'groups',
  );
  if (isOver) endGroup(server, groupId);
}

/** SQL for all stays in a group that is over. By them its rows are found in the order in which they lie on the disk. */
export const STAYS_IN_OVER = `SELECT membership FROM group_members WHERE group_id = ? AND state <> 'active'`;

/** Nobody can read any of it again. */
function endGroup(server: Server, groupId: string): void {
  const { sql } = server;
  sql('DELETE FROM group_pictures WHERE group_id = ?').run(groupId);
  sql('DELETE FROM group_invitations WHERE group_id = ?').run(groupId);
  sql('UPDATE group_chats SET photo = NULL WHERE id = ?').run(groupId);
  clearAway(server, 'group', groupId);
}

/** The groups in which a person is, or to which they are invited. */
function groupsAround({ sql }: Server, person: string): string[] {
  return sql<{ id: string }>(
    `SELECT group_id AS id FROM group_members WHERE person = @person AND state = 'active'
     UNION SELECT group_id FROM group_invitations WHERE invitee = @person AND state = 'pending'`,
  )
    .all({ person })
    .map(({ id }) => id);
}

/** A person has published another name, photo or cover. */
export function refreshMember(server: Server, person: string): void {
  server
    .sql(`UPDATE group_members SET name = ? WHERE person = ? AND state = 'active'`)
    .run(publishedName(server, person), person);
  for (const groupId of groupsAround(server, person)) countChange(server, groupId, 'profile');
}

/** Takes a person whose account ends out of all groups. Whoever has the key next must not learn where they were. */
export function leaveAllGroups(server: Server, person: string): void {
  const { sql } = server;
  const groups = groupsAround(server, person);
  sql(`DELETE FROM group_invitations WHERE invitee = ? AND state = 'pending'`).run(person);
  for (const groupId of groups) {
    const member = findMember(server, groupId, person);
    if (member) endMemberships(server, groupId, [member], 'left');
    else countChange(server, groupId, 'settings');
  }
  sql('UPDATE group_members SET farewell = NULL WHERE person = ?').run(person);
}

/**
 * Once all who were in a group have deleted their accounts, and their messages are gone, nothing tells any more that they were
 * there together. Looks at one group, or at those of one person.
 */
export function forgetUnseenGroups({ sql }: Server, by: 'group_id' | 'person', value: string): void {
  const unseen = sql<{ id: string }>(
    `SELECT DISTINCT group_id AS id FROM group_members AS own WHERE ${by} = ? AND state <> 'active'
     AND NOT EXISTS (SELECT 1 FROM group_members WHERE group_id = own.group_id AND state = 'active')
     AND NOT EXISTS (
       SELECT 1 FROM group_members WHERE group_id = own.group_id AND state <> 'active' AND farewell IS NOT NULL)
     AND NOT EXISTS (SELECT 1 FROM group_messages WHERE group_id = own.group_id)`,
  );
  for (const { id } of unseen.all(value)) {
    sql(`DELETE FROM group_members WHERE group_id = ? AND state <> 'active'`).run(id);
    sql(`UPDATE group_chats SET title = '', description = '', purpose = NULL WHERE id = ?`).run(id);
  }
}

/**
 * Whether somebody is in a group by their own decision. Into a room for a shared card others bring them unasked, and mostly unseen:
 * there they have to have written something.
 */
export function isThereByChoice({ sql }: Server, { groupId, person }: Member): boolean {
  const choice = sql(
    `SELECT 1 FROM group_chats WHERE id = @groupId AND (purpose IS NULL OR purpose ->> 'creator' = @person OR EXISTS (
       SELECT 1 FROM group_messages WHERE group_id = @groupId AND sender = @person AND kind IN ('text', 'voice', 'attachment')))`,
  );
  return choice.get({ groupId, person }) !== undefined;
}

/** Takes a person out of the rooms for shared cards that `creator` has made: no list shows them, and nobody else could. */
export function leaveRoomsOf(server: Server, creator: string, person: string): void {
  const stays = server
    .sql<Member>(
      `${MEMBER} AND person = ? AND EXISTS (SELECT 1 FROM group_chats WHERE id = group_id AND purpose ->> 'creator' = ?)`,
    )
    .all(person, creator);
  for (const member of stays) endMemberships(server, member.groupId, [member], 'removed');
}

/** A picture that is too large to travel with its group. */
export type GroupPicture = {
  readonly revision: number;
  readonly image: string;
};

export function findPicture({ sql }: Server, groupId: string, kind: 'wallpaper' | 'cover'): GroupPicture | undefined {
  return sql<GroupPicture>('SELECT revision, image FROM group_pictures WHERE group_id = ? AND kind = ?').get(
    groupId,
    kind,
  );
}

const NOTICE_MS = 30 * 86_400_000;
const MOST_NOTICES = 32;
/**
 * Letters of all photos in one list. A contact brings people into rooms for shared cards unasked, and any strangers along: their
 * photos alone would soon be more than a phone can hold.
 */
const LONGEST_PHOTOS = 2 ** 25;

/** A person's groups in this order. Once there is no more room for photos, people and groups come without. */
export function listGroups(server: Server, person: string, ids: readonly string[]): object[] {
  let length = 0;
  const takes = (photo: string) => {
    length += photo.length;
    return length <= LONGEST_PHOTOS;
  };
  return ids.map(id => groupFor(server, person, id, takes));
}

/** A group as this person's devices list it, with the photos that `takes` lets in. */
export function groupFor(
  server: Server,
  person: string,
  groupId: string,
  takes: (photo: string) => boolean = () => true,
): object {
  const viewer = findMember(server, groupId, person);
  if (viewer) return presentGroup(server, viewer, takes);
  const former = server
    .sql<{ farewell: string }>(
      'SELECT farewell FROM group_members WHERE person = ? AND group_id = ? AND farewell IS NOT NULL',
    )
    .get(person, groupId);
  if (!former) throw new Refusal(404, 'Общий чат не найден.');
  return JSON.parse(former.farewell) as object;
}

function presentGroup(server: Server, viewer: Member, takes: (photo: string) => boolean): object {
  const { sql, now } = server;
  const { id, title, description, purpose, photo, revision, createdAt, updatedAt } = findGroup(server, viewer.groupId)!;
  const profiles = sql<{ photo: string | null; revision: string | null; updatedAt: number; removed: 0 | 1 }>(
    `SELECT photo, profile_covers.revision, updated_at AS updatedAt, image = '' AS removed
     FROM profiles LEFT JOIN profile_covers USING (key) WHERE key = ?`,
  );
  const members = listMembers(server, id).map(({ person, name, isAdmin, epoch, color, joinedAt }) => {
    const profile = profiles.get(person);
    return {
      ...{ publicKey: person, name, role: isAdmin ? 'admin' : 'member', epoch, colorIndex: color, joinedAt },
      ...(profile?.photo != null && takes(profile.photo) && { photo: profile.photo }),
      ...(profile?.revision &&
        !hasBlocked(server, person, viewer.person) && {
          cover: {
            revision: profile.revision,
            updatedAt: profile.updatedAt,
            ...(profile.removed === 1 && { removed: true }),
          },
        }),
    };
  });
  const places = new Map(listInvited(server, id).map(({ person, epoch }) => [person, epoch]));
  const pendingMembers = sql<{ publicKey: string; invitedAt: number }>(
    `SELECT invitee AS publicKey, created_at AS invitedAt FROM group_invitations
     WHERE group_id = ? AND state = 'pending' ORDER BY rowid`,
  )
    .all(id)
    .map(({ publicKey, invitedAt }) => {
      const epoch = places.get(publicKey);
      return { publicKey, name: publishedName(server, publicKey), invitedAt, ...(epoch && { epoch }) };
    });
  // Who came later isn't told who left before. Of who has come back nothing is told.
  const membershipNotices = sql(
    `SELECT epoch AS id, state AS kind, name, ended_at AS time FROM group_members AS gone
     WHERE group_id = ? AND state <> 'active' AND state IN ('left', 'removed') AND ended_at >= ? AND NOT EXISTS (
       SELECT 1 FROM group_members WHERE group_id = gone.group_id AND person = gone.person AND state = 'active')
     ORDER BY ended_at DESC LIMIT ${MOST_NOTICES}`,
  ).all(id, Math.max(viewer.joinedAt, now() - NOTICE_MS));
  // The pictures themselves are large, and fetched one by one.
  const picture = sql<{ revision: number; isThere: 0 | 1 }>(
    `SELECT revision, image <> '' AS isThere FROM group_pictures WHERE group_id = ? AND kind = ?`,
  );
  const wallpaper = picture.get(id, 'wallpaper');
  const cover = picture.get(id, 'cover');
  return {
    ...{ id, title, description, revision, createdAt, updatedAt, state: 'active', members, pendingMembers },
    membershipNotices,
    ...(purpose && { purpose: JSON.parse(purpose) }),
    ...(photo !== null && takes(photo) && { photo }),
    ...(wallpaper && { wallpaperRevision: wallpaper.revision, hasWallpaper: wallpaper.isThere === 1 }),
    ...(cover && { coverRevision: cover.revision, hasCover: cover.isThere === 1 }),
  };
}

/**
 * The groups of a person, those that are over for them too, and the version by which a device names this list. The rooms for shared
 * cards come last, the newest first.
 */
export function directoryOf({ sql }: Server, person: string, withTogether: boolean) {
  const rows = sql<{ id: string; epoch: string; state: string; revision: number }>(
    `SELECT group_chats.id, epoch, state, CASE WHEN state = 'active' THEN revision ELSE 0 END AS revision
     FROM group_members JOIN group_chats ON group_chats.id = group_id
     WHERE person = ? AND (state = 'active' OR farewell IS NOT NULL) AND (purpose IS NULL OR ?)
     ORDER BY purpose IS NOT NULL, iif(purpose IS NULL, membership, -membership)`,
  ).all(person, withTogether ? 1 : 0);
  return { ids: rows.map(({ id }) => id), version: digest(JSON.stringify(rows)) };
}
