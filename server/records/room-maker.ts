import { isRoomNeeded, isTextRoomNeeded } from '../ground/disk-room';
import type { Server } from '../ground/server';
import { finish, giveUpSilentDevice, IS_LATE_RECORDING, TAKEN, WAITING, WAITING_MS } from './inbox';

const DAY_MS = 86_400_000;
/** For a device that hasn't asked for so long, what is large waits only as long as there is room, and texts while there is any. */
const AWAY_MS = { large: 30 * DAY_MS, text: 90 * DAY_MS };
/** It may have to look at all that waits: it finds many at once, and when there is none it tries again only after a while. */
const MOST_FOUND = 100;
const SEARCH_MS = 600_000;

/** How many parts of a file have come. */
const COME = 'SELECT COUNT(*) FROM file_parts WHERE file = files.file';

/** When the last device that still waits for an envelope has asked: one of those that are late, or any, if nobody has it. */
const LAST_ASKED = {
  [TAKEN]:
    'SELECT max(seen) FROM late_envelopes JOIN inbox_devices USING (device) WHERE late_envelopes.seq = envelopes.seq',
  [WAITING]: 'SELECT max(seen) FROM inbox_devices WHERE owner = envelopes.recipient',
};

/**
 * Where room is needed, lets go of the file, film or recording that has waited longest for devices that nobody uses. What nobody
 * has gone on uploading goes before, and then what another device of the person has. Of a file the message stays, which says that
 * it is gone. Texts free little, and go last.
 */
export function createRoomMaker(server: Server): () => boolean {
  let found: Content[] = [];
  // After a long time off, all devices seem to be away until they have asked.
  let nextSearch = server.now() + SEARCH_MS;
  return () => {
    // Whose device comes back until the next need loses nothing.
    if (!isRoomNeeded(server) && !isTextRoomNeeded(server)) found = [];
    else if (found.length === 0 && server.now() >= nextSearch) {
      if (dropHalf(server)) return true;
      found = findLongestWaiting(server, TAKEN);
      if (found.length === 0) found = findLongestWaiting(server, WAITING);
      if (found.length === 0) {
        nextSearch = server.now() + SEARCH_MS;
        if (isTextRoomNeeded(server)) giveUpSilentDevice(server, AWAY_MS.text);
      }
    }
    const oldest = found.shift();
    if (oldest) drop(server, oldest);
    return oldest !== undefined;
  };
}

/**
 * Lets go of what has come of an upload with which its sender hasn't gone on for long: that begins anew. If it were gone, the
 * recipient would acknowledge it, and its sender read later that it was delivered.
 */
function dropHalf({ sql, now }: Server): boolean {
  const drop = (parts: string, file: string, table: string, isHalf: string) =>
    sql(
      `DELETE FROM ${parts} WHERE ${file} = (
         SELECT ${file} FROM ${table} WHERE state = 'open' AND expires <= ? AND ${isHalf} ORDER BY expires LIMIT 1)`,
    ).run(now() + WAITING_MS - AWAY_MS.large).changes > 0;
  return (
    drop('file_parts', 'file', 'files', `(${COME}) BETWEEN 1 AND parts - 1`) ||
    drop('video_segments', 'video', 'videos', 'EXISTS (SELECT 1 FROM video_segments WHERE video = videos.video)')
  );
}

type Content = {
  readonly kind: 'files' | 'videos' | 'recording';
  readonly recipient: string;
  readonly sender: string;
  readonly id: string;
};

function findLongestWaiting(server: Server, state: typeof TAKEN | typeof WAITING): Content[] {
  const isSpare = `envelopes.state = ${state} AND (${LAST_ASKED[state]}) <= @before`;
  const contentOf = (table: string, isThere: string, isWhole: string) => `
    SELECT '${table}' AS kind, ${table}.expires AS until, recipient, sender, id
    FROM ${table} CROSS JOIN envelopes USING (recipient, sender, id)
    WHERE ${table}.state ${isThere} AND ${table}.expires <= @begunBefore AND ${isSpare} AND ${isWhole}`;
  const files = contentOf('files', "= 'open'", `(${COME}) = parts`);
  const videos = contentOf('videos', "IN ('open', 'final')", "videos.state = 'final'");
  return server
    .sql<Content>(
      `${files} UNION ALL ${videos} UNION ALL
       SELECT 'recording', expires, recipient, sender, id FROM envelopes WHERE ${IS_LATE_RECORDING} AND ${isSpare}
       ORDER BY until LIMIT ${MOST_FOUND}`,
    )
    .all({
      before: server.now() - AWAY_MS.large,
      // They expire a day after that, counted from the last start of the upload: what began today may still be on its way.
      begunBefore: server.now() + WAITING_MS,
    });
}

function drop(server: Server, { kind, recipient, sender, id }: Content): void {
  if (kind === 'recording') finish(server, recipient, sender, id);
  else server.sql(`DELETE FROM ${kind} WHERE sender = ? AND id = ?`).run(sender, id);
}
