/*
 * Serves group chats: their creation, looks, members, roles and presence, and contacts made from
 * within them. Changes that only administrators may make pass through `byAdmin`, which checks
 * membership, role, the revision seen and the hourly budget before the change runs, and then
 * answers with the group as the caller now sees it. Both ways of creating share `createGroup`; an
 * ordinary group then invites its people, while one about a card adds them at once. Reading
 * pictures or presence of a group requires membership first.
 */
import { areDistinct, isOneOf } from '@/basics/record-checks';
import { requireDiskRoom } from '../ground/disk-room';
import { invalid, readId, readJpeg, readKey, readList, readName, readQueryInteger, readText } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { type Area, forPeople, type Request, type Server } from '../ground/server';
import { answeredRequestTables, carryOutOnce } from '../records/answered-requests';
import { FILE_PARTS_OFFER } from '../records/file-part-frames';
import { findPending, invite, settleInvitation } from '../records/group-invitations';
import {
  addMember,
  administratorsOnly,
  changedGroup,
  countChange,
  directoryOf,
  endMemberships,
  findGroup,
  findMember,
  findPicture,
  forgetUnseenGroups,
  type GroupPicture,
  groupFor,
  groupTables,
  isThereByChoice,
  leaveRoomsOf,
  listGroups,
  listMembers,
  type Member,
  requireMember,
  requireSeen,
} from '../records/groups';
import { RETENTION_MS } from '../records/inbox';
import { hasBlocked, isPaired, isReachable, unconnected } from '../records/pairs';
import { connectDirectly } from './contact-codes';

/**
 * Bounds one submitted list of contacts, both at creation and when people are added later.
 */
const MOST_MEMBERS = 1000;
/** Of one person on a day: in the lists of others they stand whether those want them or not. */
const MOST_NEW_GROUPS = 50;
/** Of one person within an hour: with each of them all members read their lists again. */
const MOST_CHANGES = 200;
const LONGEST_TITLE = 80;
const LONGEST_PHOTO = 89_999;
const LONGEST_PICTURE = 400_000;

/** Common chats: who is in them, what they are called and how they look. */
export const groups: Area = {
  tables: `${groupTables}${answeredRequestTables}`,
  expiring: ['answered_requests'],
  open(server) {
    const { sql } = server;

    /** A change of a group by one of its administrators, who must have seen all that was decided before. */
    const byAdmin = (change: (admin: Member, body: Request['body']) => void) =>
      forPeople(({ body }, { key }) => {
        const groupId = readId(body.groupId);
        // The checks stand inside the callback together with the change, so whenever
        // `carryOutOnce` doesn't run it, no try is spent either. The reply below is read
        // afterwards in both cases.
        carryOutOnce(server, key, body, () => {
          const admin = requireMember(server, groupId, key);
          if (!admin.isAdmin) throw administratorsOnly();
          requireSeen(server, groupId, body.revision, 'settled');
          // Spent last, so a caller who isn't an administrator uses up nothing. The name holds
          // only the person's key: the 200 changes an hour are shared by all their groups.
          server.tries.spend(`changes of groups by ${key}`, MOST_CHANGES, 60 * 60_000);
          change(admin, body);
        });
        return { group: groupFor(server, key, groupId) };
      });

    // An empty string is a valid value and takes the picture away. Room on the disk is required
    // only for a real image, so clearing one doesn't depend on it.
    const readPicture = (value: unknown, longest: number) => {
      const image = value === '' ? '' : readJpeg(value, longest);
      if (image !== '') requireDiskRoom(server, image.length);
      return image;
    };

    const picture = (kind: 'wallpaper' | 'cover') =>
      forPeople(({ query }, caller) => {
        const groupId = readId(query.get('groupId'));
        requireMember(server, groupId, caller.key);
        const asked = readQueryInteger(query.get('revision'), 2 ** 31);
        // A group without such a picture counts as revision 0 with an empty image. The first
        // upload stores revision 1, so a client that asks for 0 after it is told that the group
        // has changed.
        const { revision, image }: GroupPicture = findPicture(server, groupId, kind) ?? { revision: 0, image: '' };
        if (revision !== asked) throw changedGroup();
        return { revision, photo: image };
      });

    return {
      routes: {
        'GET /api/groups/policy': forPeople(() => ({
          protocol: 2,
          groupVideoStream: 1,
          progressiveFiles: 1,
          filePartReadBatch: FILE_PARTS_OFFER,
          messageDeletion: 2,
          deliverySnapshot: 1,
          retentionDays: RETENTION_MS / 86_400_000,
          serverTime: server.now(),
        })),

        'GET /api/groups': forPeople(({ query }, caller) => {
          const { ids, version } = directoryOf(server, caller.key, query.get('includeTogether') === 'true');
          // A client that sends back the version it holds gets a short answer, and `listGroups`
          // isn't run.
          if (query.get('directory') === version) return { unchanged: true, version };
          return { groups: listGroups(server, caller.key, ids), version };
        }),

        'POST /api/groups/create': forPeople(({ body }, { key }) => {
          const groupId = readId(body.groupId);
          carryOutOnce(server, key, body, () => {
            // Read before the group is created, so an unsuitable contact is refused before
            // anything is written. The list may be empty: the creator then starts alone.
            const members = readContacts(body.members, 0, MOST_MEMBERS, other => isPaired(server, key, other));
            createGroup(server, key, groupId, body);
            for (const person of members) invite(server, groupId, key, person);
          });
          return { group: groupFor(server, key, groupId) };
        }),

        // These talk about one card, which all of them have: nobody is asked.
        'POST /api/groups/together/create': forPeople(({ body }, { key }) => {
          const groupId = readId(body.groupId);
          const { tool } = body;
          if (tool !== 'point' && tool !== 'surprise') throw invalid();
          const purpose = { kind: 'together', tool, cardId: readId(body.cardId), creator: key };
          carryOutOnce(server, key, body, () => {
            // The creator isn't in the list, so these make groups of at most 100 and 12 people.
            const most = tool === 'point' ? 99 : 11;
            const isThere = (other: string) => isReachable(server, key, other);
            // At least one other person is needed here. The test is `isReachable` and not
            // `isPaired`, and its refusal has a text of its own that names nobody.
            const members = readContacts(body.members, 1, most, isThere, UNREACHABLE);
            createGroup(server, key, groupId, body, JSON.stringify(purpose));
            for (const person of members) addMember(server, groupId, person);
            // Counted once after the loop, not for each person added.
            countChange(server, groupId, 'members');
          });
          return { group: groupFor(server, key, groupId) };
        }),

        'POST /api/groups/update': byAdmin(({ groupId }, body) => {
          const { title, description, photo, wallpaper, cover } = body;
          // In all fields `undefined` means "leave as it is", so a body with only a title touches
          // nothing else. An empty string is a value and gets written.
          if (title !== undefined) {
            sql('UPDATE group_chats SET title = ? WHERE id = ?').run(readName(title, LONGEST_TITLE), groupId);
          }
          if (description !== undefined) {
            sql('UPDATE group_chats SET description = ? WHERE id = ?').run(readText(description, 0, 500), groupId);
          }
          if (photo !== undefined) {
            sql('UPDATE group_chats SET photo = ? WHERE id = ?').run(readPicture(photo, LONGEST_PHOTO), groupId);
          }
          // The names of the two members become the `kind` of the row. A first picture is stored
          // with revision 1, and each later write adds 1, also when the image is emptied: clients
          // that hold the older revision can then tell that theirs is out of date.
          for (const [kind, image] of Object.entries({ wallpaper, cover })) {
            if (image === undefined) continue;
            sql(
              `INSERT INTO group_pictures VALUES (?, ?, 1, ?)
               ON CONFLICT DO UPDATE SET revision = revision + 1, image = excluded.image`,
            ).run(groupId, kind, readPicture(image, LONGEST_PICTURE));
          }
          countChange(server, groupId, 'settings');
        }),

        'POST /api/groups/members/add': byAdmin(({ groupId, person }, { members }) => {
          for (const other of readContacts(members, 1, MOST_MEMBERS, peer => isPaired(server, person, peer))) {
            // People who are in the group already are passed over without an error, so a list made
            // from slightly old news still works.
            if (!findMember(server, groupId, other)) invite(server, groupId, person, other);
          }
          countChange(server, groupId, 'settings');
        }),

        'POST /api/groups/members/remove': byAdmin(({ groupId, person }, { publicKey }) => {
          const key = readKey(publicKey);
          const member = findMember(server, groupId, key);
          const invitation = findPending(server, groupId, key);
          // One route serves members and people who were only invited. Administrators who remove
          // themselves are noted as having left. If the key is neither a member nor invited,
          // nothing happens and the request still succeeds.
          if (member) endMemberships(server, groupId, [member], key === person ? 'left' : 'removed');
          else if (invitation) settleInvitation(server, invitation, 'canceled');
        }),

        'POST /api/groups/member-role': byAdmin(({ groupId }, { publicKey, role }) => {
          if (!isOneOf(role, ['admin', 'member'])) throw invalid();
          // The other may be the caller too, so administrators can give up their own role.
          const { membership } = requireOther(server, groupId, publicKey);
          sql('UPDATE group_members SET is_admin = ? WHERE membership = ?').run(role === 'admin' ? 1 : 0, membership);
          // Looks at the members after the update. If the only administrator was just made a plain
          // member, nobody is left with `isAdmin` and the change is refused.
          if (!listMembers(server, groupId).some(({ isAdmin }) => isAdmin)) {
            throw new Refusal(409, 'В общем чате должен остаться администратор.');
          }
          countChange(server, groupId, 'settings');
        }),

        // Whoever wants to go needn't know the latest news.
        'POST /api/groups/leave': forPeople(({ body }, { key }) => {
          const groupId = readId(body.groupId);
          carryOutOnce(server, key, body, () => {
            // There is no `requireMember` here: for somebody who has left already, the request
            // does nothing instead of failing.
            const member = findMember(server, groupId, key);
            if (member) endMemberships(server, groupId, [member], 'left');
          });
          return { group: groupFor(server, key, groupId) };
        }),

        'POST /api/groups/delete': byAdmin(({ groupId }) => {
          // Ends the memberships of all at once, the caller's included, with a reason that differs
          // from leaving and removal.
          endMemberships(server, groupId, listMembers(server, groupId), 'deleted');
        }),

        'POST /api/groups/contact': forPeople(({ body }, caller) => {
          const groupId = readId(body.groupId);
          requireMember(server, groupId, caller.key);
          const other = requireOther(server, groupId, body.publicKey);
          const { person } = other;
          if (person === caller.key) throw invalid();
          // The text says only that it didn't work, not that there is a block.
          if (hasBlocked(server, person, caller.key)) throw new Refusal(409, 'Не удалось добавить контакт.');
          // Either is enough: the two are contacts already, or the other is in the group by
          // choice. Only when both are missing is the request refused.
          if (!isPaired(server, person, caller.key) && !isThereByChoice(server, other)) throw unconnected();
          return connectDirectly(server, person, caller.key);
        }),

        'GET /api/groups/presence': forPeople(({ query }, caller) => {
          const groupId = readId(query.get('groupId'));
          requireMember(server, groupId, caller.key);
          // Members who have blocked the caller are reported as offline even while they are
          // connected.
          return {
            members: listMembers(server, groupId).map(({ person }) => ({
              publicKey: person,
              online: server.instances.presence(person).state !== 'offline' && !hasBlocked(server, person, caller.key),
            })),
          };
        }),

        'GET /api/groups/wallpaper': picture('wallpaper'),
        'GET /api/groups/cover': picture('cover'),
        'GET /api/groups/profile-cover': forPeople(({ query }, caller) => {
          const groupId = readId(query.get('groupId'));
          requireMember(server, groupId, caller.key);
          const { person } = requireOther(server, groupId, query.get('peer'));
          // The same refusal as for an outdated revision below, so the caller can't tell a block
          // from a changed cover.
          if (hasBlocked(server, person, caller.key)) throw changedGroup();
          const cover = sql<{ revision: string; updatedAt: number; image: string }>(
            'SELECT revision, updated_at AS updatedAt, image FROM profile_covers WHERE key = ?',
          ).get(person);
          // Also refuses when there is no cover, as `undefined` equals no revision. Unlike the
          // counted revisions of group pictures, this one is an id and is compared as text.
          if (cover?.revision !== readId(query.get('revision'))) throw changedGroup();
          return { ...cover, image: cover.image || null };
        }),
      },
      clear: {
        group(id) {
          forgetUnseenGroups(server, 'group_id', id);
          return false;
        },
      },
      after: {
        pairEnded(one, other) {
          leaveRoomsOf(server, one, other);
          leaveRoomsOf(server, other, one);
        },
      },
    };
  },
};

/** Nobody is told who has blocked them. */
const UNREACHABLE = 'Кого-то из выбранных сейчас не позвать. Выберите других.';

/**
 * The first step of both ways to create a group. It makes the creator its first member and
 * administrator; the calling route brings in the others afterwards. `purpose` is the JSON text of
 * a group about a card and is stored as NULL for ordinary ones.
 */
function createGroup(server: Server, creator: string, id: string, body: Request['body'], purpose?: string): void {
  // The client chooses the id, so it may be taken. This is checked before a try is spent.
  if (findGroup(server, id)) throw changedGroup();
  server.tries.spend(
    `groups of ${creator}`,
    MOST_NEW_GROUPS,
    86_400_000,
    'Сегодня вы создали много общих чатов. Новый можно будет создать завтра.',
  );
  const now = server.now();
  // The values go in by position, without column names: their order must stay that of the table in
  // `groupTables`. The two `now` are one reading of the clock and thus equal.
  server
    .sql('INSERT INTO group_chats VALUES (?, ?, ?, ?, NULL, ?, ?, 1, 1, 1)')
    .run(id, readName(body.title, LONGEST_TITLE), readText(body.description, 0, 500), purpose ?? null, now, now);
  addMember(server, id, creator, true);
  server.events.changed([creator], 'groups');
}

/** The people whom somebody brings along, each one once. Nobody is a contact of their own. */
function readContacts(
  value: unknown,
  fewest: number,
  most: number,
  isContact: (key: string) => boolean,
  otherwise = 'Обновите список контактов и повторите действие.',
): string[] {
  const people = readList(value, fewest, most, readKey);
  // Duplicates are refused, not dropped: a list of a, b, a is invalid as a whole.
  if (!areDistinct(people)) throw invalid();
  // One unsuitable person refuses the whole list. An empty list passes, if `fewest` allowed it.
  if (!people.every(isContact)) throw new Refusal(409, otherwise);
  return people;
}

/**
 * Somebody who isn't in the group gives `changedGroup` and not `invalid`, because the caller's
 * list of members may simply be out of date. A malformed key is left to `readKey`.
 */
function requireOther(server: Server, groupId: string, key: unknown): Member {
  const member = findMember(server, groupId, readKey(key));
  if (!member) throw changedGroup();
  return member;
}
