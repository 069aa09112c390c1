import { MOST_PREVIOUS_NAMES } from '@/core/formats/account-settings';
import { isProfileName, isPublishedPhoto } from '@/core/formats/profile-fields';
import { invalid, readInteger, readKey, readList, readRecord, readText } from '../ground/fields';
import { type Area, forPeople, OK } from '../ground/server';
import { findPair, isReachable } from '../records/pairs';

interface ProfileRow {
  readonly name: string;
  readonly revision: number;
  readonly previous_names: string;
  readonly photo: string | null;
}

/** The name and photo that a person shows to others. */
export const profiles: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS profiles (
      key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE,
      name TEXT NOT NULL,
      revision INTEGER NOT NULL,
      previous_names TEXT NOT NULL,
      photo TEXT
    ) STRICT;`,
  open(server) {
    const { sql } = server;
    const find = (key: string) =>
      sql<ProfileRow>('SELECT name, revision, previous_names, photo FROM profiles WHERE key = ?').get(key);

    return {
      routes: {
        'POST /api/groups/profile': forPeople(({ body }, caller) => {
          const name = readText(body.name, 1, 80).trim();
          // Devices refuse a time ahead of their own, so a clock that runs fast must not set the revision.
          const revision = Math.min(readInteger(body.revision, 0), server.now());
          const photo = body.photo === undefined ? undefined : readPhoto(body.photo);
          const held = find(caller.key);
          if (held && held.revision >= revision) return OK;
          const previous = held ? [held.name, ...(JSON.parse(held.previous_names) as string[])] : [];
          const names = [...new Set(previous)].filter(known => known !== name).slice(0, MOST_PREVIOUS_NAMES);
          // A device that holds no photo says nothing about it.
          sql('INSERT OR REPLACE INTO profiles VALUES (?, ?, ?, ?, ?)').run(
            caller.key,
            name,
            revision,
            JSON.stringify(names),
            photo ?? held?.photo ?? null,
          );
          return OK;
        }),

        'POST /api/contacts/profiles': forPeople(({ body }, caller) => {
          const asked = readList(body.items, 0, 20, item => {
            const { peer, pairEpoch, revision } = readRecord(item);
            return { peer: readKey(peer), pairEpoch, revision: readInteger(revision, -1) };
          });
          const items = asked.flatMap(({ peer, pairEpoch, revision }) => {
            const profile = isReachable(server, caller.key, peer) ? find(peer) : undefined;
            if (!profile || profile.revision <= revision || !isProfileName(profile.name)) return [];
            if (pairEpoch !== undefined && findPair(server, caller.key, peer)?.epoch !== pairEpoch) return [];
            return [{ peer, profile: publishedProfile(profile) }];
          });
          return { items };
        }),
      },
    };
  },
};

function publishedProfile({ name, revision, previous_names, photo }: ProfileRow): object {
  const previousNames = (JSON.parse(previous_names) as string[]).filter(isProfileName);
  return { name, revision, previousNames, ...(photo !== null && { photo }) };
}

function readPhoto(value: unknown): string {
  if (!isPublishedPhoto(value)) throw invalid();
  return value;
}
