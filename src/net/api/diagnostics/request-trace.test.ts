/*
 * Checks the path from a single request to a stored report: paths, methods and addresses become
 * fixed words, entries are cut down to a bounded report, and a store collects, writes, reads and
 * clears them. The store tests share an in-memory file and a clock that is moved by hand, while
 * the pauses before a write run on fake timers. A finished request first waits in memory, so a
 * test must let a pause pass, flush or read the report before it can look at what was kept.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RIVU_DOMAIN_ORIGIN, RIVU_IP_ORIGIN } from '@/net/deployment';
import { appState } from '@/platform/app-state.memory';
import { classifyServerRequest, classifyServerRequestMethod, classifyServerRequestOrigin } from './request-kinds';
import {
  boundedServerRequestReport,
  type ServerRequestTraceEntry,
  sanitizeServerRequestDiagnostics,
} from './request-report';
import { createServerRequestTraceStore, type ServerRequestResult } from './request-trace';

// The query takes part in the choice: the same removals path is a snapshot with `include=blocks`
// and a plain list of removals with `after=1`.
test.each([
  ['/health', 'health'],
  ['/api/contacts/removals?include=blocks', 'privacy-snapshot'],
  ['/api/contacts/removals?after=1', 'privacy-removals'],
  ['/api/contacts/profiles', 'profile'],
  ['/api/contacts/remove', 'privacy'],
  ['/api/groups?directory=1', 'group-directory'],
  ['/api/groups/history/files/part', 'media'],
  ['/api/groups/history/readers', 'group-history'],
  ['/api/groups/invitations', 'group-other'],
  ['/api/native/calls/device', 'call'],
  ['/api/secure-messaging/v3/migration/ordinary-status', 'ordinary-status'],
  ['/api/secure-messaging/v3/rooms?room=1', 'secure'],
  ['/api/accounts/login', 'account'],
  ['/api/inbox?sender=1', 'inbox'],
  [`/api/inbox?${'1'.repeat(8192)}`, 'other'],
  ['/api/turn', 'other'],
])('%.60s is of the kind %s', (path, kind) => {
  expect(classifyServerRequest(path)).toBe(kind);
});

test('methods and origins are reduced to a few words', () => {
  expect(['patch', 'OPTIONS'].map(classifyServerRequestMethod)).toEqual(['PATCH', 'OTHER']);
  const urls = [`${RIVU_IP_ORIGIN}/api`, `${RIVU_DOMAIN_ORIGIN}/api`, 'https://other.test', 'no address'];
  // Where both origins are configured alike, the word for the IP address wins, so the expected
  // word depends on the deployment.
  const domain = RIVU_DOMAIN_ORIGIN === RIVU_IP_ORIGIN ? 'ip' : 'domain';
  // Text that is no URL has to give a word instead of an exception, because `resolved` calls this
  // without a catch of its own.
  expect(urls.map(classifyServerRequestOrigin)).toEqual(['ip', domain, 'other', 'other']);
});

/**
 * The smallest entry that `isTraceEntry` accepts. Its `elapsedMs` also serves as its name, by
 * which the tests tell which entries were kept.
 */
const entry = (elapsedMs: number, more: Partial<ServerRequestTraceEntry> = {}): ServerRequestTraceEntry => ({
  route: 'inbox',
  method: 'GET',
  result: 'ok',
  elapsedMs,
  ...more,
});
/**
 * Consecutive names, the oldest first, as the report expects its entries.
 */
const numbered = (from: number, count: number, more?: Partial<ServerRequestTraceEntry>) =>
  Array.from({ length: count }, (_, index) => entry(from + index, more));
const timesOf = (entries: ServerRequestTraceEntry[]) =>
  boundedServerRequestReport(entries)?.entries.map(({ elapsedMs }) => elapsedMs);
const range = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => from + index);

test('a full log keeps the newest failures first, then what was sent to groups, then the newest', () => {
  // Of the failures 30 to 39 the newest 8 stay, 32 to 39. That leaves 24 - 8 = 16 places for
  // successes, which go to 14 to 29. The result is in the original order again, not in order of
  // rank.
  expect(timesOf([...numbered(0, 30), ...numbered(30, 10, { result: 'http' })])).toEqual([
    ...range(14, 30),
    ...range(32, 40),
  ]);
  const sends = numbered(0, 3, { route: 'group-send' });
  // Two places are reserved for group sends, so 1 and 2 stay. Send 0 competes as an ordinary
  // success and is too old for the 22 places left, which go to 21 to 42.
  expect(timesOf([...sends, ...numbered(3, 40)])).toEqual([1, 2, ...range(21, 43)]);

  // Entries this long hit the limit on characters before the one of 24 entries. Each name is at
  // least `at`, since a step may not come later than the end of its request.
  const at = 3_000_000;
  const long = {
    route: 'privacy-removals',
    method: 'DELETE',
    origin: 'domain',
    resolvedMs: at,
    responseObservedMs: at,
    status: 200,
    firstByteMs: at,
    lastProgressMs: at,
    bytes: 2_147_483_648,
    chunks: 100_000,
  } as const;
  const kept = timesOf([
    ...numbered(at, 8, { ...long, result: 'cancelled' }),
    ...numbered(at + 8, 2, { ...long, route: 'group-send' }),
    ...numbered(at + 10, 20, long),
  ])!;
  // By number, 8 failures, 2 sends and the 14 newest successes would fit. Shortening then takes
  // ordinary successes from the oldest on, so the first ten and the very newest remain.
  expect(kept.slice(0, 10)).toEqual(range(at, at + 10));
  expect(kept.at(-1)).toBe(at + 29);
  expect(kept.length).toBeLessThan(24);
  expect(boundedServerRequestReport([])).toBeUndefined();
});

// The refused rows are, in order: another version, no entries, an unknown member beside a sound
// entry, a first byte after the end (6 > 5), a first byte without a count of chunks, and an
// unknown route.
test.each([
  [{ v: 1, entries: [entry(5)] }, true],
  [{ v: 2, entries: [entry(5)] }, false],
  [{ v: 1, entries: [] }, false],
  [{ v: 1, entries: [entry(5), { ...entry(5), path: '/api/inbox' }] }, false],
  [{ v: 1, entries: [entry(5, { firstByteMs: 6, lastProgressMs: 6, bytes: 1, chunks: 1 })] }, false],
  [{ v: 1, entries: [entry(5, { firstByteMs: 1, lastProgressMs: 1, bytes: 1 })] }, false],
  [{ v: 1, entries: [{ ...entry(5), route: 'Анна' }] }, false],
])('a stored report is taken whole or not at all (%#)', (report, isSound) => {
  expect(sanitizeServerRequestDiagnostics(JSON.stringify(report))).toEqual(isSound ? report : undefined);
});

/** A file whose next operation can fail, and a clock that a test moves. */
function createLog() {
  // `text` is null while there is no file, and `failing` names the operation that throws.
  const log = { text: null as string | null, failing: '', now: 0, writes: 0 };
  const step = (name: string) => {
    if (log.failing === name) throw new Error(name);
  };
  // Each call makes a new store on the same file, as after a restart: what waited in memory is
  // gone, what was written is not.
  const open = () =>
    createServerRequestTraceStore(
      {
        size: async () => log.text?.length ?? null,
        read: async () => log.text ?? '',
        async write(text) {
          // Throws before anything changes, so a failed write neither counts nor touches the text.
          step('write');
          log.writes += 1;
          log.text = text;
        },
        async remove() {
          step('remove');
          log.text = null;
        },
      },
      () => log.now,
    );
  return { log, open };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a request leaves its times, of each step the first', async () => {
  const { log, open } = createLog();
  const trace = open().beginServerRequestTrace('/api/inbox?sender=1', 'get');
  const at = (now: number, step: () => void) => {
    log.now = now;
    step();
  };
  at(10, () => trace.resolved('https://other.test/api/inbox'));
  at(20, () => trace.headers(200));
  // Ignored, since the head was already seen at 20; status 200 stays.
  at(30, () => trace.headers(500));
  at(40, () => trace.progress(100));
  // The total has not grown beyond 100, so this is no chunk and moves no time. The next call with
  // 150 is the second chunk.
  at(50, () => trace.progress(100));
  at(60, () => trace.progress(150));
  at(70, () => trace.finish('ok'));
  // A second end must not add a second entry.
  trace.finish('network');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(JSON.parse(log.text!)).toEqual({
    v: 1,
    entries: [
      {
        route: 'inbox',
        method: 'GET',
        result: 'ok',
        elapsedMs: 70,
        origin: 'other',
        resolvedMs: 10,
        responseObservedMs: 20,
        status: 200,
        firstByteMs: 40,
        lastProgressMs: 60,
        bytes: 150,
        chunks: 2,
      },
    ],
  });
});

test('requests that go on all the time cost a write a minute; a failure and the end on the screen are written soon', async () => {
  const { log, open } = createLog();
  const store = open();
  const request = async (result: ServerRequestResult) => {
    store.beginServerRequestTrace('/health', 'GET').finish(result);
    await vi.advanceTimersByTimeAsync(1000);
    return log.writes;
  };
  // The first request starts a wait of 60 seconds and later successes don't prolong it. The
  // sixtieth request ends at second 59, and the write falls into the second that follows.
  for (let second = 0; second < 59; second++) expect(await request('ok')).toBe(0);
  expect(await request('ok')).toBe(1);
  expect(await request('ok')).toBe(1);
  // The first failure after a success shortens the wait to one second. The next failure is no news
  // and waits the usual minute.
  expect(await request('network')).toBe(2);
  expect(await request('network')).toBe(2);
  appState.change('background');
  // No time passes; this only lets the queued write run to its end.
  await vi.advanceTimersByTimeAsync(0);
  expect(log.writes).toBe(3);
});

test('what could not be written is written later, and a new start goes on with the file', async () => {
  const { log, open } = createLog();
  const store = open();
  log.failing = 'write';
  for (let count = 0; count < 3; count++) store.beginServerRequestTrace('/health', 'GET').finish('ok');
  // The write fails here and its three entries go back to the waiting ones. No new timer is set
  // for them, so they leave with the next flush.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(log.text).toBeNull();
  log.failing = '';
  store.beginServerRequestTrace('/health', 'GET').finish('timeout');
  await vi.advanceTimersByTimeAsync(1000);
  expect(log.writes).toBe(1);
  const restarted = open();
  restarted.beginServerRequestTrace('/health', 'GET').finish('http');
  // Reading flushes first, so the new failure is joined to the four entries from the file, oldest
  // first.
  const report = await restarted.readServerRequestDiagnostics();
  expect(report?.entries.map(({ result }) => result)).toEqual(['ok', 'ok', 'ok', 'timeout', 'http']);
});

test('what was cleared never comes back', async () => {
  const { log, open } = createLog();
  const store = open();
  const running = store.beginServerRequestTrace('/health', 'GET');
  store.beginServerRequestTrace('/health', 'GET').finish('ok');
  // Not awaited, so that the clear meets a flush under way. If its step has begun, it sees a
  // changed generation and doesn't write; if not, it finds nothing waiting.
  const written = store.flush();
  await store.clearServerRequestDiagnostics();
  await written;
  // This request began before the clear and belongs to an older generation, so its end is ignored.
  running.finish('ok');
  expect(await store.readServerRequestDiagnostics()).toBeUndefined();
  expect(log.text).toBeNull();

  store.beginServerRequestTrace('/health', 'GET').finish('ok');
  await store.flush();
  log.failing = 'remove';
  await expect(store.clearServerRequestDiagnostics()).rejects.toThrow('remove');
  // The file still holds the old entry, but the store remembers the clear and doesn't read it.
  expect(await store.readServerRequestDiagnostics()).toBeUndefined();
  store.beginServerRequestTrace('/health', 'GET').finish('http');
  // The new entry overwrites the file that could not be removed; with the old one read back there
  // would be two.
  expect((await store.readServerRequestDiagnostics())?.entries).toHaveLength(1);
});
