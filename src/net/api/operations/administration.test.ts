/*
 * Runs the administration calls of `ServerClient` against a local test server and checks both
 * sides: the paths and bodies that arrive there, and what the client makes of the answers. Each
 * test starts with a new server and client. A test that needs particular replies queues them with
 * `server.answer` before its call, and `server.requests` then shows what was sent and in which
 * order. Lists read page by page get the closest look, since a broken page must not pass for the
 * end of a list.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { type FaultyServer, replies, startFaultyServer } from '@/net/test-server/faulty-server';
import { ServerClient } from '../client/server-client';

const key = 'ab'.repeat(32);
const id = 'cd'.repeat(16);

let server: FaultyServer;
let client: ServerClient;

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
  // The answer for tests that queue none of their own. The server must be up before the client is
  // made, which needs its address.
  server = await startFaultyServer(replies({ ok: true }));
  client = new ServerClient(server.url, 'c'.repeat(64), 'vps-relay');
});

afterEach(async () => {
  client.close();
  await server.close();
});

/**
 * Drops the common prefix but keeps the query, so the tests also pin the order and the escaping of
 * parameters.
 */
const paths = () => server.requests.map(({ path }) => path.slice('/api/admin/'.length));
const lastBody = () => JSON.parse(String(server.requests.at(-1)!.body));

// The plus is sent as %2B, since a bare one can be read as a space, and the ampersand as %26, so
// that the search text can't begin another parameter. A `before` of 0 is left out of the path.
test.each<[path: string, call: () => Promise<unknown>]>([
  ['territories', () => client.adminTerritories()],
  ['agreements?query=%2B7%20900%26a%3D1', () => client.adminAgreements('+7 900&a=1')],
  [`help/thread?user=${key}`, () => client.adminHelpThread(key, 0)],
  [`help/thread?user=${key}&before=7`, () => client.adminHelpThread(key, 7)],
  ['journal?after=0', () => client.adminJournal()],
  ['together/ideas?kind=support', () => client.adminEnvelopeIdeas('support')],
])('GET %s', async (path, call) => {
  expect(await call()).toEqual({ ok: true });
  expect(paths()).toEqual([path]);
});

const user = (login: string) => ({ login, publicKey: key });
/**
 * What the client makes of a user for whom the server sent neither field: no dedicated client, and
 * revision 0.
 */
const asOrdinary = (login: string) => ({ ...user(login), dedicatedClient: false, qualityRevision: 0 });

test('a page of users', async () => {
  server.answer(replies({ self: key, users: [user('boris'), user('vera')], nextUserCursor: 'vera' }));
  expect(await client.adminUsersPage('anna', 'a&b', true)).toEqual({
    self: key,
    users: [asOrdinary('boris'), asOrdinary('vera')],
    nextUserCursor: 'vera',
  });
  expect(paths()).toEqual(['users?after=anna&query=a%26b&personal=1']);
});

// The pages follow 'anna'. A next cursor has to be the login of the last user on the page, so
// 'boris' fails after 'vera', and 'alla' fails because it sorts before 'anna'. A missing cursor
// isn't taken for `null`, which would mean the end.
test.each([
  ['that goes on before its end', { users: [user('boris'), user('vera')], nextUserCursor: 'boris' }],
  ['that goes back', { users: [user('alla')], nextUserCursor: 'alla' }],
  ['that doesn’t say whether it goes on', { users: [user('boris')] }],
  ['that goes on from nothing', { users: [], nextUserCursor: 'boris' }],
  ['of 101', { users: Array(101).fill(user('boris')), nextUserCursor: null }],
  ['without users', null],
])('a page of users %s is refused', async (_name, reply) => {
  server.answer(replies(reply));
  await expect(client.adminUsersPage('anna')).rejects.toThrow('Неверные данные списка пользователей.');
});

test('an older server gives all its users at once, but can’t search', async () => {
  // The first call uses two answers: a 404 for the page, then the overview it falls back to. The
  // search gets the third, and its 404 reaches the caller, because a full list in its place would
  // look like a search result.
  server.answer(replies({}, 404), replies({ users: [user('anna')] }), replies({}, 404));
  expect(await client.adminUsersPage()).toEqual({ users: [asOrdinary('anna')] });
  expect(paths().at(-1)).toBe('overview?hours=24&directory=summary');
  await expect(client.adminUsersPage('', 'anna')).rejects.toMatchObject({ status: 404 });
});

/**
 * `from` and `exportedAt` follow from `until`: 50 gives 40 and 51.
 */
const page = (items: unknown[], nextCursor: unknown, until: number) =>
  replies({ items, nextCursor, until, from: until - 10, exportedAt: until + 1 });

test('the whole journal, as it stood at its first page', async () => {
  // The later pages claim 51 and 52, yet the result keeps the 50 of the first page, and the
  // requests after it send `until=50`. Entries added during the reading thus can't shift the
  // range.
  server.answer(page([1, 2], 2, 50), page([3], 3, 51), page([], null, 52));
  expect(await client.adminJournalExport()).toMatchObject({ items: [1, 2, 3], nextCursor: null, until: 50 });
  expect(paths()).toEqual(['journal?after=0', 'journal?after=2&until=50', 'journal?after=3&until=50']);
});

test('the whole export covers one time', async () => {
  // Four answers serve five requests: two pages of users, one of audit, and the last, empty one
  // for both samples and traffic.
  server.answer(page(['u1'], 'x', 50), page(['u2'], null, 50), page(['a'], null, 50), page([], null, 50));
  // Compared as text, so the order of the keys counts too, which `toEqual` would ignore.
  expect(JSON.stringify(await client.adminExport(24))).toBe(
    JSON.stringify({
      format: 'rivu-operational-metadata-v1',
      from: 40,
      until: 50,
      exportedAt: 51,
      retentionDays: 30,
      timeUnit: 'Unix milliseconds (UTC)',
      usersAreCurrentSnapshot: true,
      users: ['u1', 'u2'],
      audit: ['a'],
      samples: [],
      traffic: [],
    }),
  );
  // Each kind starts again at `after=0`, but the `until` learned from the first page holds for all
  // the kinds.
  expect(paths()).toEqual([
    'export?hours=24&kind=users&after=0',
    'export?hours=24&kind=users&after=x&until=50',
    ...['audit', 'samples', 'traffic'].map(kind => `export?hours=24&kind=${kind}&after=0&until=50`),
  ]);
});

// The first page gives the cursor as the number 2 and the second gives the text '2'. The
// difference in type mustn't hide that the list leads back to itself.
test.each([
  ['without a word on the next one', { items: [], until: 50 }],
  ['that leads back to itself', { items: [], until: 50, nextCursor: '2' }],
  ['without entries', { until: 50, nextCursor: null }],
])('a list with a page %s is never taken for whole', async (_name, broken) => {
  for (const read of [() => client.adminJournalExport(), () => client.adminExport(24)]) {
    // Empties the log between the two readers, so that the count below belongs to one of them.
    server.requests.length = 0;
    server.answer(page([1], 2, 50), replies(broken));
    await expect(read()).rejects.toThrow('Неверный ответ сервера.');
    // The reading stops at the broken page: no third request, and no partial list as a result.
    expect(server.requests).toHaveLength(2);
  }
});

// The casts get values past the compiler that the client must refuse at run time. An id with
// `&all=1` at its end, for one, would add a parameter to the request. The empty request log at the
// end proves that the checks come before sending.
test('what can’t be right doesn’t leave the device', async () => {
  const policy = { version: 1, revision: 1, photo: 'original', video: '4k' } as never;
  const broken: [Promise<unknown>, string][] = [
    [client.adminModerationReport(`${id}&all=1`), 'Неверные данные жалобы.'],
    [client.adminModerationReview({ id, status: 'closed' as 'open', note: '' }), 'Неверные данные решения.'],
    [client.updateAdminMediaPolicy(policy), 'Неверные настройки качества фото и видео.'],
    [client.updateAdminStoryPolicy(policy), 'Неверные настройки качества историй.'],
    [client.updateAdminCallRouting(policy), 'Неверная настройка маршрута звонков.'],
    [client.updateAdminQualityLimits(policy), 'Неверные настройки доступа к качеству.'],
    [client.adminSaveQualityAccess([]), 'Неверные настройки доступа к качеству.'],
  ];
  for (const [call, failure] of broken) await expect(call).rejects.toThrow(failure);
  expect(server.requests).toEqual([]);
});

test('changed access to the better quality', async () => {
  // The change names revision 2, and the reply carries 3 for the same key. The client wraps the
  // list as `changes` with a version, while the reply calls it `items`.
  const change = { publicKey: key, revision: 2, dedicated: true };
  const reply = { version: 1, items: [{ publicKey: key, version: 1, revision: 3, dedicated: true }] };
  server.answer(replies(reply));
  expect(await client.adminSaveQualityAccess([change])).toEqual(reply);
  expect(lastBody()).toEqual({ version: 1, changes: [change] });
});

test('of a draft of ideas only what the server keeps is sent', async () => {
  const draft = { kind: 'support', revision: 3, settings: { title: 'a' }, items: [] };
  // `publishedRevision` is slipped in past the type and must be missing from the body that
  // arrives.
  await client.saveEnvelopeIdeas({ ...draft, publishedRevision: 2 } as typeof draft);
  expect(lastBody()).toEqual(draft);
});

// Without arguments the request asks for the first 25 of any status. The search is sent as `q`,
// and only when one is given.
test('requests for installs on iPhones', async () => {
  server.answer(replies({ version: 1, requests: [], total: 0, limit: 25, offset: 0 }));
  await client.adminAppleRequests();
  await client.adminAppleRequests({ search: 'anna b', offset: 25 });
  expect(paths()).toEqual([
    'apple/requests?offset=0&limit=25&status=all',
    'apple/requests?offset=25&limit=25&status=all&q=anna%20b',
  ]);
});
