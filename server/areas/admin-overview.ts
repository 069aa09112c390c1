/*
 * Collects figures on the load of the host and the traffic of calls, and shows them to
 * administrators together with the journal of their actions. Upkeep stores a host sample for a
 * minute, devices report running totals of which only the growth is counted, and the other routes
 * read what has gathered. Longer lists come in pages of up to 500 rows, with one more row read to
 * see whether another page follows. A caller that sends `until` back with the cursor stays within
 * the same range.
 */
import { isIntegerWithin } from '@/basics/record-checks';
import { invalid, readId, readInteger, readQueryInteger } from '../ground/fields';
import { createHostMeter, type HostLoad } from '../ground/host-load';
import { type Area, forPeople, OK, type Request, type Server } from '../ground/server';
import { forAdministrators, JOURNAL_MS } from '../records/administrators';
import { countTraffic, MINUTE_MS, type TrafficKind, trafficTables } from '../records/traffic';
import { countUsers, exportUsers } from '../records/users';

const HOUR_MS = 3_600_000;
/**
 * Thirty days.
 */
const MOST_HOURS = 720;
/** A chart is no wider than that. */
const MOST_SAMPLES = 360;
const MOST_ACTIONS = 100;
const PAGE = 500;
/** Of one person within an hour: a device reports six times a minute. */
const MOST_REPORTS = 2000;
/** More than a call sends between two reports. */
const MOST_REPORTED = 50_000_000;

type Sample = HostLoad & { readonly time: number };
type Action = {
  readonly id: number;
  readonly time: number;
  readonly action: string;
  readonly actor: string;
  readonly target: string;
};

/**
 * The start of a query that each reader completes with its own conditions and order. `id` is the
 * cursor in all of them.
 */
const ACTION = 'SELECT seq AS id, time, action, actor, target FROM admin_journal';

/** How the server does, and what administrators did. */
export const adminOverview: Area = {
  tables: `${trafficTables}
    CREATE TABLE IF NOT EXISTS host_samples (
      time INTEGER PRIMARY KEY,
      cpu REAL,
      memory REAL NOT NULL,
      disk REAL NOT NULL,
      rx REAL,
      tx REAL,
      expires INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS host_samples_by_expiry ON host_samples (expires);`,
  expiring: ['traffic', 'host_samples'],
  open(server) {
    const { sql, now } = server;
    const measureNow = createHostMeter(server.folder);
    const measureMinute = createHostMeter(server.folder);
    // The last totals by person and session, held in memory only. Upkeep drops those that are an
    // hour old.
    const reports = new Map<string, { audio: number; video: number; time: number }>();

    return {
      upkeep() {
        // The time is rounded down to the minute and looked up first, so upkeep may run several
        // times a minute and still store one sample.
        const minute = now() - (now() % MINUTE_MS);
        if (!sql('SELECT 1 FROM host_samples WHERE time = ?').get(minute)) {
          const { cpuPercent, memoryPercent, diskPercent, rxRate, txRate } = measureMinute();
          sql('INSERT INTO host_samples VALUES (?, ?, ?, ?, ?, ?, ?)').run(
            ...[minute, cpuPercent, memoryPercent, diskPercent, rxRate, txRate, minute + JOURNAL_MS],
          );
        }
        // A Map may lose entries while it is iterated.
        for (const [call, { time }] of reports) if (time < now() - HOUR_MS) reports.delete(call);
      },
      routes: {
        // A device tells how much a call has sent since it began.
        'POST /api/metrics/media': forPeople(({ body }, { key }) => {
          server.tries.spend(`reports of ${key}`, MOST_REPORTS, HOUR_MS);
          // The person's key is part of it, so equal session ids from two people keep separate
          // totals.
          const call = `${key} ${readId(body.session)}`;
          const report = { audio: readInteger(body.audio, 0), video: readInteger(body.video, 0), time: now() };
          // Reports are totals, so only the difference counts: audio of 1,000 and then 1,500 adds
          // 1,000 and then 500.
          const last = reports.get(call) ?? { audio: 0, video: 0 };
          for (const kind of ['audio', 'video'] as const) {
            countTraffic(server, kind, Math.min(report[kind] - last[kind], MOST_REPORTED));
          }
          // The whole total is kept even where the count was capped, so the excess isn't added by
          // the next report.
          reports.set(call, report);
          return OK;
        }),

        'GET /api/admin/overview': forAdministrators(server, ({ query }, { key }) => {
          const time = now();
          const hours = readHours(query);
          // The step of the chart grows with the span: 720 hours in 360 parts make steps of two
          // hours, and 24 hours steps of four minutes. For one hour it would be ten seconds, so
          // the minute is the least.
          const since = time - hours * HOUR_MS;
          return {
            serverTime: time,
            current: { host: { time, ...measureNow() } },
            samples: readSamples(server, since, Math.max(MINUTE_MS, (hours * HOUR_MS) / MOST_SAMPLES)).map(
              ({ time, ...host }) => ({ time, host }),
            ),
            userCount: countUsers(server),
            users: [],
            traffic: sql('SELECT category, SUM(bytes) AS bytes FROM traffic WHERE time > ? GROUP BY category').all(
              since,
            ),
            rates: lastRates(server),
            audit: sql<Action>(`${ACTION} WHERE time > ? ORDER BY seq DESC LIMIT ${MOST_ACTIONS}`).all(since),
            self: key,
            supportLogin: '',
          };
        }),

        'GET /api/admin/journal': forAdministrators(server, ({ query }) => {
          // The `since` bound leaves out actions older than the journal's term, even if their rows
          // are still there.
          const { items, ...page } = readActions(server, query, now() - JOURNAL_MS);
          return {
            ...page,
            items: items.map(({ id, time, action, actor, target }) => ({
              ...{ id, time, event: action, expires: time + JOURNAL_MS },
              ...(actor && { actorRef: actor }),
              ...(target && { subjectRef: target }),
            })),
          };
        }),

        'GET /api/admin/export': forAdministrators(server, ({ query }) => {
          const until = readCursor(query, 'until') ?? now();
          // Counted back from `until`, not from the present, so that later pages with the same
          // `until` and hours cover the same span.
          const from = until - readHours(query) * HOUR_MS;
          return { from, exportedAt: now(), ...exportPage(server, query, from, until), until };
        }),
      },
    };
  },
};

function readHours(query: Request['query']): number {
  const hours = readQueryInteger(query.get('hours'), MOST_HOURS);
  if (hours === 0) throw invalid();
  return hours;
}

function readCursor(query: Request['query'], name: string): number | undefined {
  const value = query.get(name);
  if (value === null) return undefined;
  // A malformed cursor is refused, while a missing one is undefined and leaves the default to the
  // caller.
  if (!/^\d{1,15}$/.test(value) || !isIntegerWithin(Number(value), 0)) throw invalid();
  return Number(value);
}

/** The measurements since a time, averaged over each `step`. */
function readSamples({ sql }: Server, since: number, step: number): Sample[] {
  const mean = (column: string) => `round(AVG(${column}), 1)`;
  // Times are rounded down to a multiple of the step: with 240,000, a sample at 1,000,000 falls
  // into the group of 960,000. AVG passes over nulls, and gives null where a group has nothing
  // else.
  return sql<Sample>(
    `SELECT time - time % @step AS time, ${mean('cpu')} AS cpuPercent, ${mean('memory')} AS memoryPercent,
       ${mean('disk')} AS diskPercent, ${mean('rx')} AS rxRate, ${mean('tx')} AS txRate
     FROM host_samples WHERE time > @since GROUP BY 1 ORDER BY 1`,
  ).all({ since, step });
}

/** Bytes a second over the last whole minute. */
function lastRates({ sql, now }: Server): Partial<Record<TrafficKind, number>> {
  // The current minute is still filling up and would show too low a rate, so the one before it is
  // read. A kind without a row for that minute is absent from the result.
  const minute = now() - (now() % MINUTE_MS) - MINUTE_MS;
  const rows = sql<{ category: TrafficKind; bytes: number }>('SELECT category, bytes FROM traffic WHERE time = ?').all(
    minute,
  );
  return Object.fromEntries(rows.map(({ category, bytes }) => [category, Math.round(bytes / 60)]));
}

type Page<Item> = { items: Item[]; nextCursor: number | string | null };

/** What administrators did, the latest first. All pages are of the moment at which the first was read. */
function readActions({ sql }: Server, query: Request['query'], since: number): Page<Action> & { until: number } {
  const newest = sql<{ seq: number | null }>('SELECT MAX(seq) AS seq FROM admin_journal').get()!.seq ?? 0;
  const until = readCursor(query, 'until') ?? newest;
  // Without a cursor, or with 0, the page begins at `until` itself, since the query asks for less
  // than this.
  const after = readCursor(query, 'after') || until + 1;
  const found = sql<Action>(
    `${ACTION} WHERE seq < ? AND seq <= ? AND time > ? ORDER BY seq DESC LIMIT ${PAGE + 1}`,
  ).all(after, until, since);
  return { ...pageOf(found, ({ id }) => id), until };
}

function exportPage(server: Server, query: Request['query'], from: number, until: number): Page<unknown> {
  const { sql } = server;
  // This comes before `readCursor`, which would refuse a cursor that is a key and not a number.
  // The span of time doesn't apply to people.
  if (query.get('kind') === 'users') {
    // A list begins behind 0, and no key stands before that.
    const { users, next } = exportUsers(server, query.get('after') ?? '');
    return { items: users, nextCursor: next };
  }
  const after = readCursor(query, 'after') ?? 0;
  switch (query.get('kind')) {
    case 'audit': {
      const found = sql<Action>(
        `${ACTION} WHERE seq > ? AND time > ? AND time <= ? ORDER BY seq LIMIT ${PAGE + 1}`,
      ).all(after, from, until);
      return pageOf(found, ({ id }) => id);
    }
    case 'samples': {
      // The first page starts from `from`, later ones from their cursor, whichever is later.
      const found = sql<Sample>(
        `SELECT time, cpu AS cpuPercent, memory AS memoryPercent, disk AS diskPercent, rx AS rxRate, tx AS txRate
         FROM host_samples WHERE time > ? AND time <= ? ORDER BY time LIMIT ${PAGE + 1}`,
      ).all(Math.max(after, from), until);
      return pageOf(found, ({ time }) => time);
    }
    case 'traffic': {
      // Three rows a minute at most, and a page ends with a whole one.
      const found = sql<{ time: number }>(
        `SELECT time, category, bytes FROM traffic WHERE time > ? AND time <= ? ORDER BY time LIMIT ${PAGE + 1}`,
      ).all(Math.max(after, from), until);
      if (found.length <= PAGE) return { items: found, nextCursor: null };
      // The rows of one minute share a time, and the cursor is a time, so a minute cut in two
      // would lose its rest. The minute of the 501st row is left whole for the next page: if rows
      // 499 to 501 share it, 498 are sent.
      const items = found.filter(({ time }) => time < found.at(-1)!.time);
      return { items, nextCursor: items.at(-1)!.time };
    }
    default:
      throw invalid();
  }
}

/**
 * Expects up to one row more than a page. Exactly 500 rows are the last page, and 501 give the
 * cursor of the 500th.
 */
function pageOf<Item>(found: Item[], cursorOf: (item: Item) => number): Page<Item> {
  const items = found.slice(0, PAGE);
  return { items, nextCursor: found.length > PAGE ? cursorOf(items.at(-1)!) : null };
}
