/*
 * Keeps what people show of themselves and gives it to those who can reach them. A device posts
 * name, photo and cover together, but the cover has its own revision, so either part may be news
 * without the other. When neither is, the request ends before it costs a try. Otherwise the
 * person's group entries are refreshed. Readers send the revision they hold for each peer and get
 * back only newer profiles.
 */
import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { MOST_PREVIOUS_NAMES } from '@/core/formats/account-settings';
import { isProfileName, isPublishedPhoto } from '@/core/formats/profile-fields';
import { requireDiskRoom } from '../ground/disk-room';
import { invalid, readId, readInteger, readJpeg, readKey, readList, readName, readRecord } from '../ground/fields';
import { type Area, forPeople, OK, type Server } from '../ground/server';
import { refreshMember } from '../records/groups';
import { findPair, isReachable } from '../records/pairs';

const LONGEST_COVER = 400_000;
/** Of one person within an hour: all who are in a group with them read their lists of groups again. */
const MOST_CHANGES = 20;

/**
 * A row as stored: `previous_names` is a JSON list with the latest name first, and `photo` is null
 * until a device has sent one.
 */
type ProfileRow = {
  readonly name: string;
  readonly revision: number;
  readonly previous_names: string;
  readonly photo: string | null;
};

/** The name and photo that a person shows to others. */
export const profiles: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS profiles (
      key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE,
      name TEXT NOT NULL,
      revision INTEGER NOT NULL,
      previous_names TEXT NOT NULL,
      photo TEXT
    ) STRICT;
    CREATE TABLE IF NOT EXISTS profile_covers (
      key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE,
      revision TEXT NOT NULL,
      updated_at INTEGER NOT NULL,
      image TEXT NOT NULL
    ) STRICT;`,
  open(server) {
    const { sql } = server;
    const find = (key: string) =>
      sql<ProfileRow>('SELECT name, revision, previous_names, photo FROM profiles WHERE key = ?').get(key);

    return {
      routes: {
        'POST /api/groups/profile': forPeople(({ body }, caller) => {
          const name = readName(body.name, 80);
          // Devices refuse a time ahead of their own, so a clock that runs fast must not set the revision.
          const revision = Math.min(readInteger(body.revision, 0), server.now());
          const photo = body.photo === undefined ? undefined : readPhoto(body.photo);
          const hasCover = isRecord(body.cover) && keepCover(server, caller.key, body.cover);
          const held = find(caller.key);
          // An equal revision isn't newer, so a device may repeat its request without effect.
          const isNewer = !held || held.revision < revision;
          if (!isNewer && !hasCover) return OK;
          if (isNewer && photo) requireDiskRoom(server, photo.length);
          server.tries.spend(`profiles of ${caller.key}`, MOST_CHANGES, 60 * 60_000);
          if (isNewer) {
            const previous = held ? [held.name, ...(JSON.parse(held.previous_names) as string[])] : [];
            // The set keeps the first place of a name that occurs twice. If Anna, once Bea and
            // Cleo, becomes Bea again, the list is Anna, Cleo: the current name is never among the
            // previous ones.
            const names = [...new Set(previous)].filter(known => known !== name).slice(0, MOST_PREVIOUS_NAMES);
            // A device that holds no photo says nothing about it.
            sql('INSERT OR REPLACE INTO profiles VALUES (?, ?, ?, ?, ?)').run(
              caller.key,
              name,
              revision,
              JSON.stringify(names),
              photo ?? held?.photo ?? null,
            );
          }
          // Needed for a new cover alone, too.
          refreshMember(server, caller.key);
          return OK;
        }),

        'POST /api/contacts/profiles': forPeople(({ body }, caller) => {
          // A revision of -1 stands for no profile held: even revision 0 is newer than that.
          const asked = readList(body.items, 0, 20, item => {
            const { peer, pairEpoch, revision } = readRecord(item);
            return { peer: readKey(peer), pairEpoch, revision: readInteger(revision, -1) };
          });
          const items = asked.flatMap(({ peer, pairEpoch, revision }) => {
            // Peers who are unreachable, have no profile or have nothing newer are all left out
            // alike, without a refusal.
            const profile = isReachable(server, caller.key, peer) ? find(peer) : undefined;
            if (!profile || profile.revision <= revision || !isProfileName(profile.name)) return [];
            // A caller that names an epoch gets the profile only while the pair still has that
            // epoch; without a pair, nothing matches.
            if (pairEpoch !== undefined && findPair(server, caller.key, peer)?.epoch !== pairEpoch) return [];
            return [{ peer, profile: publishedProfile(profile) }];
          });
          return { items };
        }),
      },
    };
  },
};

/** The wide picture behind a profile. Whether it is another one than before; a device may still send an older one. */
function keepCover(server: Server, key: string, cover: UnknownRecord): boolean {
  const revision = readId(cover.revision);
  const updatedAt = readInteger(cover.updatedAt, 1);
  // A removed cover is stored as an empty text rather than deleted, so its row still outranks
  // older pictures that arrive late.
  const image = cover.image === null ? '' : readJpeg(cover.image, LONGEST_COVER);
  // The time decides and the revision breaks ties, so devices end up with the same cover in
  // whatever order they send: at time 1000, revision b replaces a, but a never replaces b. An
  // identical cover changes no row, and the result is false.
  const { changes } = server
    .sql(
      `INSERT INTO profile_covers VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE
       SET revision = excluded.revision, updated_at = excluded.updated_at, image = excluded.image
       WHERE (excluded.updated_at, excluded.revision) > (updated_at, revision)`,
    )
    .run(key, revision, updatedAt, image);
  if (changes > 0 && image !== '') requireDiskRoom(server, image.length);
  return changes > 0;
}

function publishedProfile({ name, revision, previous_names, photo }: ProfileRow): object {
  // One unfit earlier name is dropped by itself, whereas an unfit current name holds back the
  // whole profile.
  const previousNames = (JSON.parse(previous_names) as string[]).filter(isProfileName);
  return { name, revision, previousNames, ...(photo !== null && { photo }) };
}

/**
 * Beyond the common check, an equals sign may stand only at the end, twice at most: a text ending
 * in `QQ==` passes, one with `QQ=A` doesn't.
 */
function readPhoto(value: unknown): string {
  // Lists of groups hold photos to more than those of contacts do.
  if (!isPublishedPhoto(value) || !/^[^=]*={0,2}$/.test(value)) throw invalid();
  return value;
}
