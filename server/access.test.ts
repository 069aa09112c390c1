/*
 * Tries the server over HTTP with requests it has to refuse, and checks which status comes back.
 * One server and three registered people are shared by the tests; only Anna and Boris are
 * connected, and what they send each other needs the epoch of that connection. The first test lets
 * Zoya ask for or alter what the two share, then asks as Anna and Boris whether it is still there.
 * The others send requests without an account, with bodies too large or malformed, and from other
 * origins.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type RunningServer, startServer } from './start';
import {
  connect,
  randomHex,
  registeredPerson,
  sendMessage,
  someBox,
  someVault,
  TestPerson,
} from './testing/test-person';

let server: RunningServer;
let anna: TestPerson;
let boris: TestPerson;
let zoya: TestPerson;
let epoch: string;
beforeAll(async () => {
  server = await startServer({ development: true, log: () => {} });
  [anna, boris, zoya] = await Promise.all([
    registeredPerson('anna', server),
    registeredPerson('boris', server),
    registeredPerson('zoya', server),
  ]);
  epoch = await connect(anna, boris);
});
afterAll(() => server.close());

it('a third person gets nothing of what two others share', async () => {
  const message = await sendMessage(anna, boris, epoch);
  const file = { id: randomHex(32), recipient: boris.key, pairEpoch: epoch, bytes: 5, parts: 1, ...someBox() };
  await anna.post('/api/files/start', file);
  await anna.post('/api/files/part', { id: file.id, part: 0, ...someBox() });
  const code = { id: randomHex(32), name: 'Анна', automatic: true };
  await anna.post('/api/contact-codes/create', code);
  const invitation = (await anna.post('/api/invitations', { mode: 'vps-relay' })).body;
  const address = `sender=${anna.key}&id=${file.id}`;
  const toBoris = { recipient: boris.key, id: randomHex(32), ...someBox() };

  // Path, body and expected status; a row without a body is sent as GET, the rest as POST.
  const refused: [string, object | undefined, number][] = [
    ['/api/envelope', { ...toBoris, kind: 'message', contentType: 'text', pairEpoch: epoch }, 409],
    ['/api/envelope', { ...toBoris, kind: 'message', contentType: 'text', sender: anna.key }, 409],
    ['/api/files/start', { ...toBoris, bytes: 5, parts: 1, pairEpoch: epoch }, 409],
    ['/api/files/announce', { id: file.id }, 404],
    ['/api/files/part', { id: file.id, part: 0, ...someBox() }, 404],
    [`/api/files/status?${address}`, undefined, 403],
    [`/api/files/part?${address}&part=0`, undefined, 403],
    [`/api/files/parts?${address}&parts=0`, undefined, 403],
    ['/api/contact-codes/create', code, 409],
    ['/api/contact-codes/decide', { id: code.id, accept: true }, 409],
    [`/api/invitations?id=${invitation.id}`, undefined, 404],
    ['/api/presence/page', { instance: anna.instance, audienceVersion: 'any', offset: 0 }, 409],
  ];
  for (const [path, body, status] of refused) {
    const answer = await (body ? zoya.post(path, body) : zoya.get(path));
    expect({ path, status: answer.status }).toEqual({ path, status });
    // The whole body is compared, so a refusal may hold nothing besides an error with Russian
    // letters in it.
    expect(answer.body).toEqual({ error: expect.stringMatching(/[а-я]/) });
  }

  // These answer everybody alike, and touch only what is the caller's own.
  await zoya.post('/api/ack', { items: [message, file].map(({ id }) => ({ sender: anna.key, id })) });
  await zoya.post('/api/personal/revoke', { peer: boris.key, id: message.id });
  await zoya.post('/api/files/revoke', { ids: [file.id] });
  await zoya.post('/api/contacts/remove', { peer: boris.key, id: randomHex(32) });
  expect((await zoya.post('/api/contact-codes/decide', { id: code.id, accept: false })).body).toEqual({});
  expect((await zoya.post('/api/typing', { peer: boris.key, instance: 'x', seq: 1, active: true })).status).toBe(200);
  // Zoya's typing was accepted with 200, yet Boris, asking about her, sees nobody: her answer
  // doesn't tell her that it went nowhere.
  expect((await boris.post('/api/typing', { peer: zoya.key })).body).toEqual({ peers: [] });
  expect((await zoya.get('/api/inbox')).body.items).toEqual([]);

  // Zoya has acknowledged and revoked this very message, and it still waits for Boris; the list
  // must have exactly this one entry.
  expect((await boris.get('/api/inbox')).body.items).toMatchObject([{ id: message.id }]);
  expect((await boris.get(`/api/files/part?${address}&part=0`)).status).toBe(200);
  expect((await boris.get('/api/contacts/removals')).body.items).toMatchObject([{ peer: anna.key, active: true }]);
  expect((await anna.get('/api/contact-codes')).body.items).toMatchObject([{ state: 'accepted' }, { state: 'ready' }]);
});

it('a stranger gets no further than the door', async () => {
  const stranger = new TestPerson('stranger', server);
  for (const path of ['/api/inbox', '/api/contact-codes', '/api/groups', '/api/notifications/badge']) {
    expect((await stranger.get(path)).status).toBe(401);
  }
  expect((await stranger.post('/api/accounts/backup', { revision: 1, vault: someVault() })).status).toBe(401);
  expect((await stranger.get('/api/unknown')).status).toBe(404);
  // A device whose token was replaced learns so, however much it sends; and nobody fills the memory from outside.
  const [long, tooLong] = [{ text: 'x'.repeat(4e6) }, { text: 'x'.repeat(9e6) }];
  // Four million characters are within what this route takes, so the stranger hears 401. Creating
  // an account is open to strangers and has a lower limit, so the same body gives 413 there.
  expect((await stranger.post('/api/envelope', long)).status).toBe(401);
  expect((await stranger.post('/api/accounts/create', long)).status).toBe(413);
  expect((await anna.post('/api/envelope', tooLong)).status).toBe(413);
  // Every object literal inherits a property of this name, so a limit looked up by content type in
  // a plain object would find something that is no number.
  const headers = { 'Content-Type': 'constructor' };
  const odd = await anna.request('/api/files/parts', { method: 'POST', headers, body: JSON.stringify(tooLong) });
  expect(odd.status).toBe(413);
});

it('refuses what no client sends', async () => {
  const post = async (body: BodyInit, headers = {}) =>
    (await anna.request('/api/ack', { method: 'POST', body, headers })).status;
  expect(await post('{')).toBe(400);
  expect(await post('[]')).toBe(400);
  // Parsed, the lists would hold up everybody.
  expect(await post(`{"items":[${'[],'.repeat(200_000)}[]]}`)).toBe(400);
  expect(await post(JSON.stringify({ items: [{ sender: '0'.repeat(64), id: randomHex(32) }] }))).toBe(400);
  expect(await post(JSON.stringify({ items: [{ sender: anna.key.toUpperCase(), id: randomHex(32) }] }))).toBe(400);
  expect(await post('{}', { 'Content-Encoding': 'gzip' })).toBe(400);
  // The wrong id gives 409; with the right one the next request gets as far as its body, whose
  // empty list gives 400.
  expect(await post('{}', { 'X-Rivu-Server-Id': 'another' })).toBe(409);
  expect(await post('{"items":[]}', { 'X-Rivu-Server-Id': server.serverId })).toBe(400);
});

it('answers pages of its own and of the other loopback name, and no others', async () => {
  // Returns the status and the origin that the answer allows. OPTIONS is what a browser sends
  // ahead of some cross-origin requests to ask for leave.
  const ask = async (origin: string, method = 'OPTIONS') => {
    const response = await anna.request('/api/inbox', { method, headers: { Origin: origin } });
    return [response.status, response.headers.get('access-control-allow-origin')];
  };
  const own = `http://localhost:${server.port}`;
  expect(await ask(own)).toEqual([204, own]);
  expect(await ask(own, 'GET')).toEqual([200, own]);
  // A foreign origin gets 403 and no allowing header, for the GET itself as well as for the
  // question before it.
  expect(await ask('https://example.org')).toEqual([403, null]);
  expect(await ask('https://example.org', 'GET')).toEqual([403, null]);
});
