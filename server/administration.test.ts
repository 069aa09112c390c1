/*
 * Runs the administrators' side of a server over HTTP: roles, accounts, settings, complaints,
 * agreements, figures, ideas and the mailbox that sends codes. Most tests share one server, whose
 * clock is the variable time and whose list of named administrators is an array that grows while
 * it runs. They build on one another in order: the first leaves Anna as administrator and Boris
 * without rights, and the test of the figures counts on an account deleted and a policy changed
 * before it. The tests of mail and of restarts start servers of their own.
 */
import { readdir, readFile } from 'node:fs/promises';
import { get } from 'node:http';
import { type AddressInfo, createServer, connect as openSocket } from 'node:net';
import { json } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { ServerClient } from '@/net/api/client/server-client';
import { administrationOperations } from '@/net/api/operations/administration';
import {
  parseModerationAlerts,
  parseModerationDetail,
  parseModerationJournal,
  parseModerationPage,
} from '@/net/api/records/moderation';
import { parseQualityAccessBatch } from '@/net/api/records/quality-access';
import { mailThrough } from './ground/mail';
import { type RunningServer, startServer } from './start';
import { keptServer } from './testing/kept-server';
import { groupOf, newGroup } from './testing/test-group';
import { connect, randomHex, registeredPerson, sendMessage, TestPerson } from './testing/test-person';

/**
 * The server reads its clock through this variable, so a test moves time by adding to it and can
 * compare timestamps exactly.
 */
let time = Date.now();
let server: RunningServer;
/**
 * The server looks into this very array: a login pushed after the start counts without a restart.
 */
const administrators: string[] = [];
const INVITE = randomHex(64);
/** More than there is room for on a page. */
const MORE_INVITES = Array.from({ length: 101 }, () => randomHex(64));
let anna: TestPerson;
let boris: TestPerson;

beforeAll(async () => {
  server = await startServer({
    development: true,
    administrators,
    invites: [INVITE, ...MORE_INVITES],
    asksConsent: true,
    now: () => time,
    log: () => {},
  });
  [anna, boris] = await Promise.all([registeredPerson('anna', server), registeredPerson('boris', server)]);
  administrators.push(anna.login);
});
afterAll(() => server.close());

/**
 * Asks with Anna's rights, so it works only while she is an administrator. A query may match
 * several people, so the key picks the row; undefined means that the account is gone.
 */
const userOf = async (person: TestPerson) =>
  (await anna.get(`/api/admin/users?query=${person.login}`)).body.users.find(
    (user: { publicKey: string }) => user.publicKey === person.key,
  );

async function guestWith(invite: string): Promise<TestPerson> {
  const guest = new TestPerson('guest', server);
  await guest.post('/api/register', { publicKey: guest.key, token: guest.token, name: 'Guest', invite });
  return guest;
}

it('gives rights to those whom the settings name, once, and to those whom administrators choose', async () => {
  expect((await boris.get('/api/admin/me')).body).toEqual({ admin: false });
  expect((await boris.get('/api/admin/users')).status).toBe(403);
  expect((await boris.post('/api/admin/role', { publicKey: boris.key, admin: true })).status).toBe(403);

  expect((await anna.get('/api/admin/me')).body).toEqual({ admin: true });
  expect((await anna.post('/api/admin/role', { publicKey: anna.key, admin: false })).status).toBe(409);
  expect((await anna.post('/api/admin/role', { publicKey: boris.key, admin: true })).status).toBe(200);
  expect((await boris.post('/api/admin/role', { publicKey: anna.key, admin: false })).status).toBe(200);
  // Her login still stands in the settings, but that gave her rights once and doesn't give them
  // back.
  expect((await anna.get('/api/admin/me')).body).toEqual({ admin: false });
  expect((await anna.get('/api/admin/users')).status).toBe(403);
  // Boris must return Anna's rights before he loses his own, and the later tests need exactly this
  // end: Anna in, Boris out.
  await boris.post('/api/admin/role', { publicKey: anna.key, admin: true });
  await anna.post('/api/admin/role', { publicKey: boris.key, admin: false });
});

it('lists accounts page by page, finds them, and deletes the one that is named', async () => {
  const vera = await registeredPerson('vera', server);
  const headers = { 'X-Roda-Client': 'android', 'X-Rivu-Version': 'v178', 'X-Rivu-Build': '196' };
  const report = { instance: 'phone', visible: true, busy: false, callSession: null, peers: [] };
  await vera.request('/api/presence', { method: 'POST', body: JSON.stringify(report), headers });
  expect(await userOf(vera)).toEqual({
    publicKey: vera.key,
    accountId: vera.accountId,
    login: vera.login,
    admin: false,
    region: '',
    city: '',
    dedicatedClient: false,
    qualityRevision: 0,
    lastSeen: time,
    client: 'android',
    appVersions: [{ client: 'android', version: 'v178', build: '196', seen: time }],
  });
  // An app says of itself what it likes.
  for (let build = 1; build <= 12; build++) {
    const named = { ...headers, 'X-Rivu-Build': `${build}` };
    await vera.request('/api/presence', { method: 'POST', body: JSON.stringify(report), headers: named });
  }
  // Thirteen builds were reported, 196 and then 1 to 12, and ten are kept, so an app can't make
  // the row grow without end.
  expect((await userOf(vera)).appVersions).toHaveLength(10);
  // The page starts behind Anna's login, and a null cursor says that no other follows. self names
  // the one who asks, though she isn't on this page.
  const { self, users, nextUserCursor } = (await anna.get(`/api/admin/users?after=${anna.login}`)).body;
  expect([self, nextUserCursor]).toEqual([anna.key, null]);
  expect(users.map(({ login }: { login: string }) => login)).toEqual([boris.login, vera.login]);

  // Somebody who came by a link has no login.
  const guest = await guestWith(INVITE);
  const found = (await anna.get(`/api/admin/users?query=${guest.key.slice(0, 12)}`)).body.users;
  expect(found).toMatchObject([{ publicKey: guest.key, login: '' }]);

  const publicKey = vera.key;
  expect((await anna.post('/api/admin/users/delete', { publicKey, login: boris.login })).status).toBe(409);
  expect((await anna.post('/api/admin/users/delete', { publicKey, login: vera.login })).status).toBe(200);
  expect((await vera.get('/api/inbox')).status).toBe(401);
  expect(await userOf(vera)).toBeUndefined();
});

it('lets no administrator overwrite what another one has changed', async () => {
  // Sends the changes strictly one after another, since each carries the revision it was made from
  // and the first to succeed raises it.
  const change = async (path: string, ...changes: object[]) => {
    const answers = [];
    for (const body of changes) answers.push((await anna.post(`/api/admin/${path}`, body)).status);
    return answers;
  };
  const media = { version: 1, revision: 1, photo: 'high', video: '720p' };
  const home = { publicKey: boris.key, region: 'Tver', city: '', revision: 0 };
  const access = { version: 1, changes: [{ publicKey: boris.key, revision: 0, dedicated: true }] };
  // The policy stands at revision 1. The first save makes it 2, the same body again is out of date
  // and gives 409, and the third has the right revision but a photo size that isn't accepted.
  expect(await change('media-policy', media, media, { ...media, revision: 2, photo: 'tiny' })).toEqual([200, 409, 400]);
  expect(await change('territories', home, home)).toEqual([200, 409]);
  expect(await change('users/quality-access', access, access)).toEqual([200, 409]);

  expect((await boris.get('/api/media/policy')).body).toEqual({ ...media, revision: 2 });
  expect((await boris.get('/api/account/quality-access')).body).toMatchObject({ revision: 1, dedicated: true });
  expect(await userOf(boris)).toMatchObject({ region: 'Tver', dedicatedClient: true, qualityRevision: 1 });

  // One account that is gone takes the whole batch back.
  const changes = [
    { publicKey: boris.key, revision: 1, dedicated: false },
    { publicKey: randomHex(64), revision: 0, dedicated: true },
  ];
  expect((await anna.post('/api/admin/users/quality-access', { version: 1, changes })).status).toBe(404);
  expect(await userOf(boris)).toMatchObject({ dedicatedClient: true, qualityRevision: 1 });
  const one = changes.slice(0, 1);
  const saved = await anna.post('/api/admin/users/quality-access', { version: 1, changes: one });
  expect(parseQualityAccessBatch(saved.body, one).items).toMatchObject([{ revision: 2, dedicated: false }]);
});

it.each([
  ['story-policy', 'stories/policy', { photo: '2560', video: '720p' }],
  ['call-routing', 'calls/routing', { routing: 'relay' }],
  ['native-invitations', 'native-invitations', { invitationUrl: 'https://rivu.example/get' }],
])('tells everybody at once what administrators have set: %s', async (setting, path, change) => {
  // Starts from whatever revision is held, so the case doesn't depend on what was saved before.
  // The second save repeats the old revision and is refused.
  const held = (await anna.get(`/api/admin/${setting}`)).body;
  const wanted = { ...held, ...change };
  expect((await anna.post(`/api/admin/${setting}`, wanted)).body).toEqual({ ...wanted, revision: held.revision + 1 });
  expect((await anna.post(`/api/admin/${setting}`, wanted)).status).toBe(409);
  expect((await boris.get(`/api/${path}`)).body).toEqual({ ...wanted, revision: held.revision + 1 });
});

it('invites people to the address at which they reach the server, unless administrators name another', async () => {
  const held = (await anna.get('/api/admin/native-invitations')).body;
  await anna.post('/api/admin/native-invitations', { ...held, invitationUrl: 'https://rivu.example/get' });
  const linksAt = (host: string) =>
    new Promise(resolve => {
      const headers = { Host: host, Authorization: `Bearer ${boris.token}` };
      get(`${server.url}/api/native-invitations`, { headers }, answer => resolve(json(answer)));
    });
  // invitationUrl was named and comes back as set; invitationUrlEn is built from the Host header,
  // with http for localhost:8080 and https for rivu.example.
  expect(await linksAt('localhost:8080')).toMatchObject({
    invitationUrl: 'https://rivu.example/get',
    invitationUrlEn: 'http://localhost:8080/web',
  });
  // The proxy before the server speaks HTTPS.
  expect(await linksAt('rivu.example')).toMatchObject({ invitationUrlEn: 'https://rivu.example/web' });
});

it('gathers complaints into reports, tells of alarming people, and keeps what was decided', async () => {
  const members = await Promise.all(['gleb', 'dina', 'egor', 'zoya'].map(name => registeredPerson(name, server)));
  for (const member of members) await connect(boris, member);
  const groupId = await newGroup(boris, members);
  // The epoch is that of the reporter's own membership, read afresh for each complaint. The clock
  // moves on a second afterwards, so no two complaints share a moment and their order is certain.
  const complain = async (reporter: TestPerson, text: string) => {
    const { epoch: groupEpoch } = (await groupOf(reporter, groupId)).members.find(
      ({ publicKey }) => publicKey === reporter.key,
    )!;
    const complaint = { id: randomHex(32), groupId, groupEpoch, target: boris.key, reason: 'spam', text };
    expect((await reporter.post('/api/moderation/reports', complaint)).status).toBe(200);
    time += 1000;
  };
  const get = async (path: string) => (await anna.get(`/api/admin/moderation/${path}`)).body;
  for (const member of members.slice(1)) await complain(member, 'Adverts');
  expect(parseModerationAlerts(await get('alerts')).items).toEqual([]);
  // Three people have complained and raised no alarm; this fourth one does. The next complaint is
  // by the same person, so authors stays at 4.
  await complain(members[0]!, 'Adverts');
  await complain(members[0]!, 'Again');
  expect(parseModerationAlerts(await get('alerts')).items).toMatchObject([
    { authors: 4, target: { login: boris.login } },
  ]);

  // Each reporter has one report, four in all, so pages of three hold 3 and 1. Gleb's comes first,
  // as it has the latest complaint, and counts 2 occurrences.
  const first = parseModerationPage(await get('reports?status=open&limit=3'));
  const rest = parseModerationPage(await get(`reports?status=open&limit=3&after=${first.nextCursor}`));
  expect([first.items.length, rest.items.length, rest.nextCursor]).toEqual([3, 1, null]);
  const [report] = first.items;
  expect(report).toMatchObject({ occurrences: 2, text: 'Adverts', lastText: 'Again', groupTitle: 'Friends' });

  const decision = { id: report!.id, status: 'resolved', note: 'Warned' };
  // reviewedAt says which decision the sender has last seen, 0 for none. After the first save the
  // same 0 is out of date and gives 409.
  const decide = (reviewedAt: number) => anna.post('/api/admin/moderation/review', { ...decision, reviewedAt });
  expect((await decide(0)).body.report).toMatchObject(decision);
  // Somebody else who hasn't seen it doesn't put their own in its place.
  expect((await decide(0)).status).toBe(409);
  const detail = parseModerationDetail(await get(`report?id=${report!.id}`));
  expect(detail.submissions.map(({ text }) => text)).toEqual(['Adverts', 'Again']);
  expect(detail.reviews).toMatchObject([{ note: 'Warned', reviewer: { publicKey: anna.key } }]);
  expect(parseModerationPage(await get('reports?status=open')).items).toHaveLength(3);

  // until carries the moment of this first page over to the second, so 'Once more', sent in
  // between, appears on neither, and the two read 'Again', 'Adverts'.
  const journal = parseModerationJournal(await get(`journal?user=${members[0]!.accountId}&limit=1`));
  await complain(members[0]!, 'Once more');
  const { until, nextCursor } = journal;
  const older = await get(`journal?user=${members[0]!.accountId}&limit=1&until=${until}&after=${nextCursor}`);
  expect([journal, parseModerationJournal(older)].flatMap(({ items }) => items.map(({ text }) => text))).toEqual([
    'Again',
    'Adverts',
  ]);
  // Another complaint opens it again.
  expect(parseModerationPage(await get('reports?status=open')).items).toHaveLength(4);
});

it('keeps what somebody agreed to, also when the account has gone', async () => {
  const lena = await registeredPerson('lena', server);
  const find = async (name: string) => (await anna.get(`/api/admin/agreements?query=${name}`)).body;
  const { accountExists, items } = await find(lena.key);
  expect(accountExists).toBe(true);
  const { documents } = (await anna.get('/api/legal?region=eu&language=en')).body;
  // The record holds the same documents that /api/legal gives for this region and language.
  // accepted_at equals time because the clock hasn't moved since Lena registered.
  expect(items).toMatchObject([
    {
      login: lena.login,
      public_key: lena.key,
      accepted_at: time,
      region: 'eu',
      data_consent: false,
      document: { documents },
    },
  ]);
  await anna.post('/api/admin/users/delete', { publicKey: lena.key, login: lena.login });
  // A leading blank and capitals don't keep the login from being found. The account is gone, but
  // the record remains, now with a number in retained_until.
  expect(await find(` ${lena.login.toUpperCase()}`)).toMatchObject({
    accountExists: false,
    items: [{ public_key: lena.key, retained_until: expect.any(Number) }],
  });
});

it('tells how the machine does, what people send, and what administrators did', async () => {
  const epoch = await connect(anna, boris);
  // Moves on to the start of the next minute: with 15 000 ms of the present one gone it adds 45
  // 000, and on a full minute a whole 60 000. So the message and the sound fall into a minute of
  // their own.
  time += 60_000 - (time % 60_000);
  await sendMessage(anna, boris, epoch);
  const session = randomHex(32);
  // The two figures are running totals of one session, not amounts to add: the minute comes to
  // 1200 bytes, not 1800.
  for (const audio of [600, 1200]) await anna.post('/api/metrics/media', { session, audio, video: 0 });
  time += 60_000;
  await Promise.all(MORE_INVITES.map(guestWith));
  const overview = (await anna.get('/api/admin/overview?hours=1&directory=summary')).body;
  expect(overview.current.host).toMatchObject({
    time,
    memoryPercent: expect.any(Number),
    diskPercent: expect.any(Number),
  });
  // 1200 bytes within the minute that has just ended are 20 a second; the one message counts as 1.
  expect(overview.rates).toEqual({ audio: 20, text: 1 });
  expect(overview.traffic).toContainEqual({ category: 'audio', bytes: 1200 });
  expect(overview.audit[0]).toMatchObject({ action: 'delete-account', actor: anna.login });

  const request = async (path: string) => (await anna.get(path)).body;
  // The client's own operations run here with only request supplied, so they ask with Anna's
  // token. The cast is needed because the rest of a client is absent.
  const client = { ...administrationOperations, request } as unknown as ServerClient;
  const journal = await client.adminJournalExport();
  expect(journal.items).toContainEqual(expect.objectContaining({ event: 'media-policy', actorRef: anna.login }));
  const { users, audit, traffic } = await client.adminExport(1);
  // At least 102 accounts exist, more than one page holds, so equal numbers mean that the export
  // has gone through the pages to the end.
  expect(users).toHaveLength(overview.userCount);
  expect(users.length).toBeGreaterThan(MORE_INVITES.length);
  expect(audit).toHaveLength(journal.items.length);
  expect(traffic).toContainEqual({ time: time - 60_000, category: 'audio', bytes: 1200 });
});

it('shows people the ideas that were published, and nothing of the draft', async () => {
  const idea = { id: randomHex(32), title: 'Tea', text: 'Let’s have tea', active: true, rank: 0, url: '', image: '' };
  const draft = {
    kind: 'support',
    revision: 0,
    settings: { enabled: true },
    items: [idea, { ...idea, id: randomHex(32), active: false }],
  };
  const seen = async () => (await boris.get('/api/together/ideas?kind=support')).body.items;
  const save = (changes: object) => anna.post('/api/admin/together/ideas', { ...draft, ...changes });
  expect((await save({})).body).toMatchObject({ revision: 1, publishedRevision: 0, model: 'ru' });
  expect([(await save({})).status, await seen()]).toEqual([409, []]);
  expect((await save({ revision: 1, items: [{ ...idea, url: 'javascript:alert(1)' }] })).status).toBe(400);

  const published = await anna.post('/api/admin/together/ideas/publish', { kind: 'support', revision: 1 });
  expect(published.body).toMatchObject({ publishedRevision: 1, publishedAt: time });
  // Empties the draft after publishing; people still get what was published, less the idea that
  // isn't active.
  await save({ revision: 1, items: [] });
  expect(await seen()).toEqual([{ ...idea, kinds: ['support'], revision: 1 }]);
  const offer = `/api/together/ideas/offer?kind=support&id=${idea.id}`;
  expect((await boris.get(offer)).body.title).toBe('Tea');
});

it('lets in whom its operator names, and everybody once a mailbox sends the codes, whose password nobody reads', async () => {
  const said: string[] = [];
  // A mail server that knows one password.
  const mailServer = createServer(socket => {
    socket.write('220 ready\r\n');
    socket.on('data', data => {
      const line = data.toString();
      said.push(line);
      if (line.startsWith('EHLO')) socket.write('250-localhost\r\n250 AUTH PLAIN\r\n');
      else if (line.startsWith('AUTH')) {
        // AUTH PLAIN carries one base64 word: an empty identity, the login and the password, with
        // zero bytes between them. The password saved below with a blank in it has to arrive
        // without the blank to match.
        const isRight = Buffer.from(line.split(' ')[2]!, 'base64').toString() === '\0codes@example.org\0abcdefgh';
        socket.write(isRight ? '235 in\r\n' : '535 no\r\n');
      } else socket.write(line === 'DATA\r\n' ? '354 go on\r\n' : '250 fine\r\n');
    });
    // Without a listener, an error on the socket, such as a reset, would be thrown and disturb the
    // run.
    socket.on('error', () => {});
  });
  await new Promise<void>(resolve => mailServer.listen(0, '127.0.0.1', resolve));
  const { port } = mailServer.address() as AddressInfo;
  const mail = mailThrough(() => openSocket(port, '127.0.0.1'));
  const shown: string[] = [];
  // Whoever is named by their key registers like everybody else.
  const administrators = [randomHex(64)];
  const settings = { administrators, mail, hasProxy: true, emailOnlyRecovery: true };
  // While no mailbox is set, the code for a named administrator is written to the log, so the test
  // reads it from shown.
  const quiet = await startServer({ ...settings, log: line => shown.push(line) });
  const [dora, fedor] = [new TestPerson('dora', quiet), new TestPerson('fedor', quiet)];
  administrators.push(dora.login);
  const wish = { login: fedor.login, email: fedor.email, publicKey: fedor.key };
  expect((await fedor.post('/api/accounts/email-request', wish)).status).toBe(503);
  const codeFor = () => shown.at(-1)!.split(`${dora.login}: `)[1];
  // Nobody knows whether the letters of her address are hers.
  const policy = () => fedor.post('/api/accounts/email-policy', { language: 'en' });
  expect((await policy()).body.emailOnlyRecovery).toBe(false);
  expect((await dora.create(await dora.confirmEmail({ url: quiet.url, codeFor }))).status).toBe(200);
  expect((await policy()).body.emailOnlyRecovery).toBe(true);
  const shareKey = (person: TestPerson) => person.post('/api/accounts/recovery-enable-email', { root: randomHex(64) });
  // Dora's code came from the log, so no letter has proved her address and she is refused; Fedor,
  // whose code comes by letter, gets 200 further on.
  expect((await shareKey(dora)).status).toBe(409);
  const save = (body: object) =>
    dora.post('/api/admin/email-sender', { revision: 0, email: 'codes@example.org', ...body });

  // The first save needs a password. A wrong one is tried on the mail server and leaves nothing
  // behind, so the revision is still 0. The save from revision 1 may omit it, as the one stored
  // before stays in use.
  expect((await save({})).status).toBe(400);
  expect((await save({ password: 'wrong' })).body.error).toContain('Проверьте адрес и пароль');
  expect((await dora.get('/api/admin/email-sender')).body).toEqual({ revision: 0, email: '' });
  expect((await save({ password: 'abcd efgh' })).body).toEqual({ revision: 1, email: 'codes@example.org' });
  expect((await save({ revision: 1 })).body.revision).toBe(2);

  // Until the letter has come, findLast gives undefined and reading its match throws; waitFor
  // takes a throw as a reason to try again.
  const codeSentTo = (email: string) =>
    vi.waitFor(() => said.findLast(line => line.includes(`To: <${email}>`))!.match(/Vodudi: (\d{6})/)![1]);
  const confirmed = await fedor.confirmEmail({ url: quiet.url, codeFor: codeSentTo });
  expect((await fedor.create(confirmed)).status).toBe(200);
  expect((await shareKey(fedor)).status).toBe(200);

  // Whoever asks for the login of an administrator-to-be gets no letter, leaves codes for others, and can't guess for ever.
  administrators.push('gleb');
  const body = JSON.stringify({ ...wish, login: 'gleb', email: 'stranger@example.org' });
  // Asks until it is refused and counts the codes. With hasProxy set the server goes by
  // X-Forwarded-For, so each place counts as another caller.
  const codesFor = async (address: string) => {
    const headers = { 'X-Forwarded-For': address };
    let count = 0;
    while ((await fedor.request('/api/accounts/email-request', { method: 'POST', headers, body })).ok) count++;
    return count;
  };
  const counts = [];
  for (const place of [1, 2, 3, 4, 5]) counts.push(await codesFor(`203.0.113.${place}`));
  // One address gets ten codes, and forty are given in all: four addresses use them up, and the
  // fifth gets none.
  expect(counts).toEqual([10, 10, 10, 10, 0]);
  expect(shown.filter(line => /^Code for gleb: \d{6}$/.test(line))).toHaveLength(40);
  expect(said.join()).not.toContain('stranger@example.org');

  mailServer.close();
  // The revision is right and the stored password was good before, so what refuses this save is
  // the closed mail server: saving tries the mailbox again.
  expect((await save({ revision: 2 })).body.error).toContain('недоступен');
  await quiet.close();
});

it('nobody becomes an administrator by a letter that came before their login was named', async () => {
  const kept = keptServer({ administrators });
  const gleb = new TestPerson('gleb', server);
  const confirmed = await gleb.confirmEmail(await kept.start(gleb));
  // The login is named while the server is down, after the address was confirmed and before the
  // account is created. The earlier confirmation no longer suffices for it, hence 403.
  await kept.end(() => administrators.push(gleb.login));
  await kept.start(gleb);
  expect((await gleb.create(confirmed)).status).toBe(403);
});

it('refuses everything to everybody else', async () => {
  const folder = new URL('./areas/', import.meta.url);
  const sources = await Promise.all((await readdir(folder)).map(name => readFile(new URL(name, folder), 'utf8')));
  const routes = sources.flatMap(source => [...source.matchAll(/'(GET|POST) (\/api\/admin\/[^']+)'/g)]);
  // If routes came to be written in another form, the search would find none, and the loop would
  // ask for little more than the media policy.
  expect(routes.length).toBeGreaterThan(20);
  for (const [, method, path = ''] of [
    ...routes,
    ['', 'GET', '/api/admin/media-policy'],
    ['', 'POST', '/api/admin/media-policy'],
  ]) {
    // This one answers everybody, with admin false for Boris, as the first test shows.
    if (path === '/api/admin/me') continue;
    // The path stands on both sides so that a failure names it. POST sends an empty object and
    // must still give 403, so rights are checked before the body.
    expect([path, (await (method === 'GET' ? boris.get(path) : boris.post(path, {}))).status]).toEqual([path, 403]);
  }
});
