/*
 * Keeps sealed photos and videos for a limited time and shows each one to the people named when
 * its upload began. An upload goes through start, files/part and commit; `startStory` makes the
 * story's row and one row per viewer, and a story can be seen once it is committed. Reads go
 * through the `SEEN` condition, so the author too needs a viewer row to find their own story. A
 * start that repeats the same request goes on with the upload it finds. Deleting leaves a row
 * without content that holds the id against a late upload. The v3 routes differ at the start,
 * where rooms and devices take the place of sealed boxes.
 */
import { FILE_PART_BYTES, ORDINARY_FILE_MAX_BYTES, partCount } from '@/core/formats/attachment-limits';
import { MAX_STORIES, STATUS_STORY_DURATION_MS } from '@/core/formats/status-limits';
import { isReaction } from '@/model/messages/reactions';
import { deleteOne } from '../ground/clearing';
import { requireSenderRoom } from '../ground/disk-room';
import {
  invalid,
  readBox,
  readHex,
  readId,
  readInteger,
  readKey,
  readList,
  readQueryInteger,
  readRecord,
  readText,
} from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { digest } from '../ground/secret';
import { type Area, forPeople, OK, type Request, type Route, type Server } from '../ground/server';
import { heldParts, keepParts, loadPart, type PartTable, partTable, storedParts } from '../records/file-parts';
import { idTaken } from '../records/inbox';
import { isPaired } from '../records/pairs';
import type { Person } from '../records/people';
import { requireDevice } from '../records/secure-devices';
import { findRoom, notInRoom } from '../records/secure-rooms';

/**
 * The table's creation, the storage count and the reading and writing of parts must all use this
 * one name.
 */
const PARTS: PartTable = 'story_parts';
/** Around the bytes of each sealed part. */
const SEAL_BYTES = 16;
/**
 * The index puts the caller's own stories first, so this limit can't cut them off.
 */
const MOST_OWNERS = 100;
/** Everybody whom a person may have as a contact, and the person. */
const MOST_VIEWERS = 1001;
/**
 * Counts the others only: `startSecureStory` adds the author, so a full list makes 101 viewers.
 */
const MOST_SECURE_VIEWERS = 100;
const LONGEST_MANIFEST = 40_000;
/** By one person on a day: each is remembered, and counted with what they upload. */
const MOST_DELETED = 1000;
/** The author's clock may run ahead. */
const CLOCK_TOLERANCE_MS = 300_000;
/** Another device may be at it: its parts and those of a new upload must not be mixed. */
const UPLOAD_PAUSE_MS = 300_000;

/**
 * One viewer's own box, stored in their `story_viewers` row, so each viewer gets a different one
 * for the same parts.
 */
type SealedManifest = { readonly nonce: Buffer; readonly ciphertext: Buffer };

/**
 * Fills the NOT NULL columns of a secure story's viewers. `itemOf` knows a secure story by the
 * zero length, so an ordinary box must never be stored empty.
 */
const NOTHING_SEALED: SealedManifest = { nonce: Buffer.alloc(0), ciphertext: Buffer.alloc(0) };

/**
 * The names must match the column aliases in the listing's SELECT: the type parameter of `sql`
 * can't check them.
 */
type ListedRow = SealedManifest & {
  readonly file: number;
  readonly id: string;
  readonly owner: string;
  readonly createdAt: number;
  readonly expiresAt: number;
};

/**
 * An open story takes parts and is hidden from viewers, a committed one is visible and keeps its
 * parts as they are, and a deleted one is an empty row that reserves its id until it expires.
 */
type State = 'open' | 'committed' | 'deleted';

/**
 * `bytes` is the size before sealing, `digest` identifies the request that began the upload, and
 * `touched` is the time of the start or of the last part kept.
 */
type StoryRow = {
  readonly file: number;
  readonly id: string;
  readonly state: State;
  readonly bytes: number;
  readonly parts: number;
  readonly digest: string;
  readonly touched: number;
};

/** What a caller may see: the stories that name them, as long as neither side has blocked the other. */
const SEEN = `
  FROM story_viewers JOIN stories USING (file)
  WHERE viewer = ? AND state = 'committed' AND expires > ?
  AND NOT EXISTS (SELECT 1 FROM blocks WHERE blocks.owner = stories.owner AND blocks.peer = viewer)
  AND NOT EXISTS (SELECT 1 FROM blocks WHERE blocks.owner = viewer AND blocks.peer = stories.owner)`;

/** Photos and videos that a person's contacts may look at for a day. */
export const stories: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS stories (
      file INTEGER PRIMARY KEY,
      owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      id TEXT NOT NULL,
      state TEXT NOT NULL,
      created INTEGER NOT NULL,
      expires INTEGER NOT NULL,
      bytes INTEGER NOT NULL,
      parts INTEGER NOT NULL,
      digest TEXT NOT NULL,
      touched INTEGER NOT NULL,
      UNIQUE (owner, id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS stories_by_expiry ON stories (expires);
    CREATE TABLE IF NOT EXISTS story_viewers (
      file INTEGER NOT NULL REFERENCES stories ON DELETE CASCADE,
      viewer TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      nonce BLOB NOT NULL,
      ciphertext BLOB NOT NULL,
      viewed_at INTEGER,
      reaction TEXT NOT NULL,
      PRIMARY KEY (file, viewer)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX IF NOT EXISTS stories_by_viewer ON story_viewers (viewer);
    CREATE TABLE IF NOT EXISTS secure_story_rooms (
      file INTEGER NOT NULL REFERENCES stories ON DELETE CASCADE,
      viewer TEXT NOT NULL,
      room TEXT NOT NULL,
      device TEXT NOT NULL,
      PRIMARY KEY (file, viewer)
    ) STRICT, WITHOUT ROWID;${partTable(PARTS, 'stories')}`,
  expiring: ['stories'],
  holdings: [{ table: 'stories', owner: row => `${row}.owner`, ...heldParts(PARTS) }],
  open(server) {
    const { sql, now } = server;

    /** A story that the caller may look at. */
    const findSeen = (viewer: string, owner: unknown, id: unknown) =>
      sql<StoryRow & { reaction: string }>(
        `SELECT file, id, parts, reaction ${SEEN} AND stories.owner = ? AND id = ?`,
      ).get(viewer, now(), readKey(owner), readId(id));

    return {
      routes: {
        'GET /api/stories/index': forPeople((_request, { key }) => {
          // The two placeholders in `SEEN` come first, viewer and then time, so further conditions
          // must add their values after these. The comma that joins the ids is also what splits
          // them below, so an id must not contain one.
          const rows = sql<{ owner: string; ids: string }>(
            `SELECT stories.owner, group_concat(id) AS ids ${SEEN}
             GROUP BY stories.owner ORDER BY stories.owner = viewer DESC, max(created) DESC LIMIT ${MOST_OWNERS}`,
          ).all(key, now());
          return { peers: rows.map(({ owner, ids }) => ({ owner, ids: ids.split(',') })) };
        }),

        'GET /api/stories': forPeople(({ query }, { key }) => {
          // Oldest first; `file` settles the order of stories with the same creation time.
          const rows = sql<ListedRow>(
            `SELECT file, id, stories.owner, created AS createdAt, expires AS expiresAt, nonce, ciphertext
             ${SEEN} AND stories.owner = ? ORDER BY created, file LIMIT ${MAX_STORIES}`,
          ).all(key, now(), readKey(query.get('owner')));
          return { items: rows.map(row => itemOf(server, row, key)) };
        }),

        'GET /api/stories/files/part': forPeople(({ query }, { key }) => {
          // `findSeen` selects `file`, `id`, `parts` and `reaction`, so these are the fields to
          // rely on in its result.
          const story = findSeen(key, query.get('owner'), query.get('id'));
          if (!story) throw gone();
          // Parts are numbered from 0: a story of 3 parts has 0, 1 and 2.
          const part = loadPart(server, PARTS, story, readQueryInteger(query.get('part'), story.parts - 1));
          return { nonce: part.nonce.toString('hex'), ciphertext: part.ciphertext.toString('base64') };
        }),

        'POST /api/stories/files/start': forPeople(({ body }, { key }) => {
          // The map keeps one box for a peer named twice, the later one. Two would break the
          // primary key of `story_viewers`.
          const viewers = new Map(
            readList(body.recipients, 1, MOST_VIEWERS, item => {
              const record = readRecord(item);
              return [readKey(record.peer), readBox(record, LONGEST_MANIFEST)] as const;
            }),
          );
          // Without a row of their own, authors could neither list their story nor ask who has
          // looked at it.
          if (!viewers.has(key)) throw invalid();
          // True when a repeated start meets a story that is already finished, so no parts need to
          // be sent again.
          return { committed: startStory(server, key, body, viewers).state === 'committed' };
        }),
        'POST /api/stories/v3/files/start': forPeople((request, caller) => startSecureStory(server, caller, request)),

        ...forBoth('files/part', ({ body }, { key }) => {
          const story = requireOwn(server, key, body.id);
          const part = readInteger(body.part, 0, story.parts - 1);
          const nonce = Buffer.from(readHex(body.nonce, 48), 'hex');
          const ciphertext = Buffer.from(readText(body.ciphertext, 1, 2 * FILE_PART_BYTES), 'base64');
          // Each part is full except perhaps the last. With 2 * FILE_PART_BYTES + 10 bytes, parts
          // 0 and 1 hold FILE_PART_BYTES each and part 2 holds 10, so its ciphertext must be 26
          // bytes long.
          const length = Math.min(FILE_PART_BYTES, story.bytes - part * FILE_PART_BYTES);
          if (ciphertext.length !== length + SEAL_BYTES) throw invalid();
          // A part repeated after the commit is accepted but not stored, so what viewers fetch
          // doesn't change.
          if (story.state === 'committed') return OK;
          keepParts(server, PARTS, story.file, [{ part, nonce, ciphertext }]);
          // Puts off the moment when another start may replace this upload, and keeps it from
          // being among the oldest that are cleared.
          sql('UPDATE stories SET touched = ? WHERE file = ?').run(now(), story.file);
          return OK;
        }),

        ...forBoth('commit', ({ body }, { key }) => {
          const { file, state, parts } = requireOwn(server, key, body.id);
          // Must come before `requireRoom`: the story itself counts there by now, so repeating the
          // commit of the last one allowed would be refused.
          if (state === 'committed') return OK;
          // A refused commit leaves the story open, and the upload can go on.
          if (storedParts(server, PARTS, file).length !== parts) throw invalid();
          // Checked at the start as well, but several uploads can be open at once, and each of
          // them may have passed that check before the others were committed.
          requireRoom(server, key);
          sql(`UPDATE stories SET state = 'committed' WHERE file = ?`).run(file);
          return OK;
        }),

        'POST /api/stories/delete': forPeople(({ body }, { key }) => {
          // Read before the day's count is charged, so a malformed id costs nothing.
          const id = readId(body.id);
          server.tries.spend(`stories deleted by ${key}`, MOST_DELETED, 86_400_000);
          // Viewers and rooms go with the row by cascade. The row has to go before the next
          // insert, as owner and id are unique together.
          sql('DELETE FROM stories WHERE owner = ? AND id = ?').run(key, id);
          // Its upload may still be on its way, and would bring it back.
          const expires = now() + STATUS_STORY_DURATION_MS + CLOCK_TOLERANCE_MS;
          // Written even if no such story was known. An upload's creation time may be at most
          // CLOCK_TOLERANCE_MS ahead, so it has expired by the time this row does, and
          // `startStory` then refuses it for its age.
          sql(
            `INSERT INTO stories (owner, id, state, created, expires, bytes, parts, digest, touched)
             VALUES (?, ?, 'deleted', 0, ?, 0, 0, '', 0)`,
          ).run(key, id, expires);
          return OK;
        }),

        'POST /api/stories/view': forPeople(({ body }, { key }) => {
          // A look at a story that is gone is ignored without an error, unlike a reaction to it.
          const story = findSeen(key, body.owner, body.id);
          if (story) noteView(server, story, key);
          return OK;
        }),

        'POST /api/stories/reaction': forPeople(({ body }, { key }) => {
          const { emoji } = body;
          if (!isReaction(emoji)) throw invalid();
          const story = findSeen(key, body.owner, body.id);
          if (!story) throw gone();
          // A reaction counts as a look. Otherwise the author wouldn't see it, since the
          // engagement list leaves out rows without `viewed_at`.
          noteView(server, story, key);
          sql('UPDATE story_viewers SET reaction = ? WHERE file = ? AND viewer = ?').run(emoji, story.file, key);
          return OK;
        }),

        'GET /api/stories/engagement': forPeople(({ query }, { key }) => {
          const owner = query.get('owner');
          const story = findSeen(key, owner, query.get('id'));
          if (!story) throw gone();
          // Anyone but the author gets an empty list and a count of 0, along with their own
          // reaction.
          const viewers =
            owner === key
              ? sql(
                  `SELECT viewer AS publicKey, viewed_at AS viewedAt, reaction FROM story_viewers
                   WHERE file = ? AND viewer <> ? AND viewed_at IS NOT NULL ORDER BY viewed_at DESC`,
                ).all(story.file, key)
              : [];
          return { viewCount: viewers.length, viewers, myReaction: story.reaction };
        }),
      },

      after: {
        // Works in both directions and leaves the stories to their other viewers. Viewer rows are
        // added only when an upload begins, so becoming contacts again doesn't bring these back.
        pairEnded(one, other) {
          const forget = sql(
            'DELETE FROM story_viewers WHERE viewer = ? AND file IN (SELECT file FROM stories WHERE owner = ?)',
          );
          forget.run(one, other);
          forget.run(other, one);
        },
      },
      clear: { person: key => deleteOne(server, 'stories WHERE owner = ?', key) },
    };
  },
};

/**
 * Begins an upload, or goes on with it. The viewers are those named who are contacts by now: a device repeats the very same
 * request, so one who has gone meanwhile must not end it.
 */
function startStory(
  server: Server,
  owner: string,
  body: Request['body'],
  viewers: ReadonlyMap<string, SealedManifest>,
): { readonly file: number | bigint; readonly state: State } {
  const { sql, now } = server;
  const id = readId(body.id);
  // A creation time may lie up to 5 minutes ahead of the server's clock.
  const created = readInteger(body.createdAt, 1, now() + CLOCK_TOLERANCE_MS);
  const expires = readInteger(body.expiresAt, 1);
  const bytes = readInteger(body.bytes, 1, ORDINARY_FILE_MAX_BYTES);
  // The lifetime must match exactly, so nobody can choose a longer one. The strict comparison also
  // proves that `body.parts` is the right number before it is used in the calculation and the
  // insert below.
  if (expires !== created + STATUS_STORY_DURATION_MS || body.parts !== partCount(bytes)) throw invalid();
  if (expires <= now()) throw new Refusal(410, 'Срок статуса истёк.');

  // Covers the recipients as they were sent, with their order and boxes, so a device that goes on
  // must repeat its request unchanged. `expires` is left out because it follows from `created`.
  const content = digest(JSON.stringify([created, bytes, body.recipients]));
  const held = findOwn(server, owner, id);
  if (held?.state === 'deleted') throw gone();
  // Returns before the limits are checked: an upload that has begun isn't refused for lack of room
  // when its start is repeated.
  if (held?.digest === content) return held;
  // The same id with other content. An open upload touched at 1,000,000 blocks this until
  // 1,300,000; from then on it is replaced.
  if (held) {
    // An app that was killed has lost the keys of its upload, and begins anew.
    if (held.state === 'committed' || held.touched + UPLOAD_PAUSE_MS > now()) throw idTaken();
    sql('DELETE FROM stories WHERE file = ?').run(held.file);
  }
  requireRoom(server, owner);
  // Asks for room in whole parts, so a last part of a few bytes counts as a full one.
  requireSenderRoom(server, owner, body.parts * FILE_PART_BYTES);
  // Of uploads that were given up, the oldest go first.
  sql(
    `DELETE FROM stories WHERE file IN (
       SELECT file FROM stories WHERE owner = ? AND state = 'open' ORDER BY touched DESC LIMIT -1 OFFSET ${MAX_STORIES - 1}
     )`,
  ).run(owner);
  // The step above keeps at most MAX_STORIES - 1 open uploads, so this one brings them to
  // MAX_STORIES at most.
  const { lastInsertRowid: file } = sql(
    `INSERT INTO stories (owner, id, state, created, expires, bytes, parts, digest, touched)
     VALUES (?, ?, 'open', ?, ?, ?, ?, ?, ?)`,
  ).run(owner, id, created, expires, bytes, body.parts, content, now());
  // The values go by position and must follow the column order of the table: not viewed yet, no
  // reaction yet.
  const add = sql(`INSERT INTO story_viewers VALUES (?, ?, ?, ?, NULL, '')`);
  for (const [viewer, { nonce, ciphertext }] of viewers) {
    // The author is let in without a pair. Others who aren't contacts are left out silently.
    if (viewer === owner || isPaired(server, owner, viewer)) add.run(file, viewer, nonce, ciphertext);
  }
  return { file, state: 'open' };
}

/** Its viewers get the key through their rooms with the author, and nothing is sealed for them here. */
function startSecureStory(server: Server, caller: Person, { body }: Request): { committed: boolean } {
  // The list may be empty, which makes a story that only its author sees.
  const ways = readList(body.recipients, 0, MOST_SECURE_VIEWERS, item => {
    const { peer, room, device } = readRecord(item);
    const way = { viewer: readKey(peer), room: readKey(room), device: requireDevice(server, caller, device).device };
    // The room must be one between two people and include both the caller and this viewer, so that
    // nobody is pointed to a room that isn't theirs.
    const context = findRoom(server, way.room)?.context;
    const isTheirs = context?.kind === 'peer' && [caller.key, way.viewer].every(key => context.accounts.includes(key));
    return isTheirs ? way : notInRoom();
  });
  // The author isn't required in the list and is added here; the map drops repeated names.
  const viewers = new Map([caller.key, ...ways.map(({ viewer }) => viewer)].map(viewer => [viewer, NOTHING_SEALED]));
  const { file, state } = startStory(server, caller.key, body, viewers);
  // A repeated start gets the same `file` back, with these rows already there, hence OR IGNORE. A
  // named peer who isn't a contact gets a row too, but `itemOf` doesn't reach it, since it works
  // on stories that `SEEN` has let through.
  const add = server.sql('INSERT OR IGNORE INTO secure_story_rooms VALUES (?, ?, ?, ?)');
  for (const { viewer, room, device } of ways) add.run(file, viewer, room, device);
  return { committed: state === 'committed' };
}

/** Ordinary statuses and secure ones are uploaded in the same way. */
function forBoth(step: string, handle: Parameters<typeof forPeople>[0]): Record<string, Route> {
  // One handler under two paths: `commit` becomes /api/stories/commit and /api/stories/v3/commit.
  const route = forPeople(handle);
  return { [`POST /api/stories/${step}`]: route, [`POST /api/stories/v3/${step}`]: route };
}

/**
 * Gives an ordinary story with the viewer's box, or a secure one with the room and device through
 * which its key comes.
 */
function itemOf({ sql }: Server, row: ListedRow, viewer: string): object {
  const { file, id, owner, createdAt, expiresAt, nonce, ciphertext } = row;
  const story = { id, createdAt, expiresAt };
  if (ciphertext.length > 0) {
    return { ...story, nonce: nonce.toString('hex'), ciphertext: ciphertext.toString('hex') };
  }
  const way = sql<{ room: string; senderDevice: string }>(
    'SELECT room, device AS senderDevice FROM secure_story_rooms WHERE file = ? AND viewer = ?',
  );
  // Where no room was stored, as for an author who didn't list themselves, `get` finds nothing and
  // the spread adds no fields.
  return { ...story, owner, protocol: 3, ...way.get(file, viewer) };
}

/**
 * Finds the row in whatever state, deleted ones included, so callers must check `state`
 * themselves.
 */
function findOwn({ sql }: Server, owner: string, id: string): StoryRow | undefined {
  return sql<StoryRow>('SELECT * FROM stories WHERE owner = ? AND id = ?').get(owner, id);
}

function requireOwn(server: Server, owner: string, id: unknown): StoryRow {
  const story = findOwn(server, owner, readId(id));
  if (!story || story.state === 'deleted') throw gone();
  return story;
}

/**
 * Open uploads don't count, nor do expired stories whose rows are still there. `count(*)` gives a
 * row even when nothing matches, which is why the result is taken as present.
 */
function requireRoom({ sql, now }: Server, owner: string): void {
  const { count } = sql<{ count: number }>(
    `SELECT count(*) AS count FROM stories WHERE owner = ? AND state = 'committed' AND expires > ?`,
  ).get(owner, now())!;
  if (count >= MAX_STORIES) {
    throw new Refusal(409, 'Можно добавить до 15 историй на 24 часа. Дождитесь окончания срока одной из историй.');
  }
}

/** The owner's own looks count for nothing. */
function noteView({ sql, now }: Server, { file }: Pick<StoryRow, 'file'>, viewer: string): void {
  // Only the first look is recorded: once `viewed_at` is set, later ones change nothing.
  sql(
    `UPDATE story_viewers SET viewed_at = ? WHERE file = ? AND viewer = ? AND viewed_at IS NULL
     AND viewer <> (SELECT owner FROM stories WHERE file = story_viewers.file)`,
  ).run(now(), file, viewer);
}

/**
 * Viewers get the same answer whether a story expired, was deleted, is blocked or never named
 * them, so it doesn't tell which.
 */
const gone = () => new Refusal(410, 'История больше недоступна.');
