/*
 * Runs `request` of the client against a local server that can be told to fail, and checks both
 * what arrives there and what the caller gets. A test usually sets the coming answers with
 * `server.answer`, makes a call and then reads `server.requests`, whose length shows whether a
 * failed call was repeated or stopped before it left. Server and client are made anew for each
 * test, so these counts start at zero. Tests with long waits call `quickenTime` first, and the
 * last test replaces `fetch` itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isAbortError } from '@/basics/abort';
import { isOutage } from '@/basics/outage';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { networkErrorNotice, visibleError } from '@/core/i18n/readable-errors';
import { setPairState } from '@/core/storage/history/pair-state';
import {
  type Answer,
  cutsTheConnection,
  type FaultyServer,
  neverAnswers,
  redirects,
  replies,
  stalls,
  startFaultyServer,
  trickles,
} from '@/net/test-server/faulty-server';
import { quickenTime } from '@/net/test-server/quick-time';
import { ServerClient } from './server-client';

const token = 'c'.repeat(64);
const peer = 'd'.repeat(64);
/**
 * `PART` and `STATUS` are the two kinds of read that `request` repeats after a passing failure.
 * The other paths here get one try.
 */
const PART = '/api/files/part?id=1&part=0';
const STATUS = '/api/files/status?id=1';

let server: FaultyServer;
let client: ServerClient;

// The client comes last, since its constructor needs the address of the running server. The fourth
// argument is the instance that the header test looks for.
beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
  server = await startFaultyServer(replies({ ok: true }));
  client = new ServerClient(server.url, token, 'vps-relay', 'e'.repeat(32));
});

// Closing the client aborts the calls that a test left unanswered, while the server is still
// there.
afterEach(async () => {
  vi.unstubAllGlobals();
  client.close();
  await server.close();
});

// The third column is the expected error, undefined where the address is accepted. A trailing
// slash is fine, and plain HTTP passes for localhost but not for a named host. The mode is checked
// before the address, so `p2p-vps` fails although its address is good.
test.each([
  ['https://rivu.test/', 'vps-relay', undefined],
  ['http://localhost:8080', 'vps-relay', undefined],
  ['https://rivu.test', 'p2p-vps', 'Действие запрещено'],
  ['https://rivu.test/?a=1', 'vps-relay', 'Укажите только адрес'],
  ['http://rivu.test', 'vps-relay', 'Для VPS требуется HTTPS'],
] as const)('a client of %s in mode %s', (url, mode, failure) => {
  const create = () => new ServerClient(url, token, mode);
  if (failure) expect(create).toThrow(failure);
  else expect(create().origin).toBe(new URL(url).origin);
});

// The body alone makes this a POST. No pairing is stored for the peer, so the body arrives without
// a `pairEpoch`.
test('a call says who asks, and gives back what the server says', async () => {
  expect(await client.request('/api/blocks', { peer })).toEqual({ ok: true });
  const [request] = server.requests;
  expect(request).toMatchObject({ method: 'POST', path: '/api/blocks' });
  expect(JSON.parse(String(request!.body))).toEqual({ peer });
  expect(request!.headers).toMatchObject({
    authorization: `Bearer ${token}`,
    'content-type': 'application/json',
    'x-roda-client': 'android',
    'x-roda-instance': 'e'.repeat(32),
    'x-rivu-version': 'v178',
    'x-rivu-build': '196',
  });
});

// The seven characters of the reply leave 2.5 seconds apart, 17.5 seconds in all. The four lists
// and the group update wait that long, while `/api/blocks` gives up at the very same pace.
test('a long reply comes whole from a slow network, while any other has its time', async () => {
  quickenTime(30);
  server.answer(async response => {
    for (const letter of '{"a":1}') {
      response.write(letter);
      await new Promise(resolve => setTimeout(resolve, 2500));
    }
    response.end();
  });
  const lists = [
    '/api/inbox?room=65536',
    '/api/groups/cover?groupId=1',
    '/api/groups?directory=',
    '/api/groups/history?groupId=1',
  ];
  const replies = [...lists.map(path => client.request(path)), client.request('/api/groups/update', { title: 'a' })];
  expect(await Promise.all(replies)).toEqual(replies.map(() => ({ a: 1 })));
  await expect(client.request('/api/blocks')).rejects.toThrow('Сервер не ответил вовремя.');
});

// The server is silent for 100 seconds before it replies. A ciphertext of 3,000,000 characters is
// allowed that wait and one of 1000 is not, so the limit has to grow with the size of the body.
test('a recording has the time that it takes to leave, a text less', async () => {
  quickenTime(30);
  server.answer(async response => {
    await new Promise(resolve => setTimeout(resolve, 100_000));
    response.end('{"ok":true}');
  });
  const send = (length: number) => client.request('/api/envelope', { recipient: peer, ciphertext: 'a'.repeat(length) });
  expect(await send(3_000_000)).toEqual({ ok: true });
  await expect(send(1000)).rejects.toThrow('Сервер не ответил вовремя.');
});

// The second column says whether `isOutage` takes the failure for a passing one: 503, an
// unreadable 502, a cut connection and a stalled body are, while 409 and 500 are not. The server's
// own text is kept where it sent one.
test.each([
  [replies({ error: 'Занято.' }, 409), false, { message: 'Занято.', status: 409 }],
  [replies(null, 500), false, { message: 'Сервер недоступен.', status: 500 }],
  [replies(null, 503), true, { message: 'Сервер недоступен.', status: 503 }],
  [
    (response => response.writeHead(502).end('<html>')) as Answer,
    true,
    { name: 'SyntaxError', message: 'Неверный ответ сервера.' },
  ],
  [cutsTheConnection, true, { name: 'TypeError' }],
  [stalls('{"ok":'), true, { message: 'Сервер не ответил вовремя. Повторите попытку.' }],
])('a refusal or a failure reaches the caller at once (%#)', async (answer, isPassing, failure) => {
  quickenTime(30);
  server.answer(answer);
  const error = (await client.request('/api/blocks').catch(error => error)) as Error;
  expect(error).toMatchObject(failure);
  expect(isOutage(error)).toBe(isPassing);
  // The token travels in the authorization header, so neither the stack nor the cause of an error
  // may carry it into a log.
  expect(`${error.stack}${error.cause ?? ''}`).not.toContain(token);
  // Even a passing failure is not repeated here, because the path is neither a file part nor a
  // transfer state.
  expect(server.requests).toHaveLength(1);
});

test('a file for the support takes as long as it moves, and people hear when it stops', async () => {
  quickenTime(15);
  // Begins like a stall, then drops the connection after a second, so that the reply breaks off in
  // the middle of its body.
  const breaks: Answer = (response, request) => {
    stalls('[1,')(response, request);
    setTimeout(() => response.destroy(), 1000);
  };
  server.answer(trickles('[1,2]'), stalls('[1,'), breaks);
  expect(await client.adminHelpFile(1, 0)).toEqual([1, 2]);
  // The notices follow the order of the remaining answers: first the stall, then the broken
  // connection.
  for (const notice of ['Не удалось загрузить файл: медленное соединение. Повторите попытку.', networkErrorNotice]) {
    const { message } = (await client.adminHelpFile(1, 0).catch(error => error)) as Error;
    expect(visibleError(message)).toBe(notice);
  }
});

// The redirect has to fail the call itself. The empty list of the other server shows that no
// request, and so no token, got there.
test('the token never follows a redirect', async () => {
  const other = await startFaultyServer(replies({}));
  server.answer(redirects(`${other.url}/api/inbox`));
  await expect(client.request('/api/inbox')).rejects.toThrow(TypeError);
  expect(other.requests).toEqual([]);
  await other.close();
});

// The columns are the path, the answers, the expected number of requests and the error, undefined
// where the call succeeds in the end. Attempts count from 0 to 2, so three tries are the most,
// with pauses of 1000 and 2000 ms between them. The inbox gets a 503 as well, yet stays at one try
// because of its path.
test.each([
  ['a part is worth three tries', PART, [cutsTheConnection], 3, 'Network request failed'],
  ['a busy server gets time', PART, [replies({}, 503), replies({}, 503), replies({ nonce: 1 })], 3, undefined],
  ['a part that is gone stays gone', PART, [replies({}, 404)], 1, 'Сервер недоступен.'],
  ['a slow state is asked for again', STATUS, [neverAnswers, replies({ parts: [] })], 2, undefined],
  ['a refused state is final', STATUS, [replies({}, 403)], 1, 'Сервер недоступен.'],
  ['no other read is repeated', '/api/inbox', [replies({}, 503)], 1, 'Сервер недоступен.'],
])('%s', async (_name, path, answers, tries, failure) => {
  quickenTime(30);
  server.answer(...answers);
  const reply = client.request(path);
  if (failure) await expect(reply).rejects.toThrow(failure);
  else await reply;
  expect(server.requests).toHaveLength(tries);
});

test('a part that cannot be taken as bytes is asked for as JSON, even after the last try', async () => {
  quickenTime(30);
  // Written without a Content-Length, so the client can't know the size of the part beforehand.
  const ofUnknownLength: Answer = response => {
    response.writeHead(200, { 'Content-Type': 'application/vnd.rivu.file-parts-v1' }).write('V');
    response.end();
  };
  // Two refusals use up attempts 0 and 1, and attempt 2 brings bytes that can't be taken. The
  // switch to JSON then grants a fourth request, past the usual limit.
  server.answer(replies({}, 503), replies({}, 503), ofUnknownLength, replies({ nonce: 1 }));
  expect(await client.request(PART)).toEqual({ nonce: 1 });
  expect(server.requests.map(({ headers }) => headers.accept).slice(2)).toEqual([
    'application/vnd.rivu.file-parts-v1',
    'application/json',
  ]);
  // Now the JSON request is answered with bytes too. That is a damaged part, which is not
  // repeated: two more requests make six.
  server.answer(ofUnknownLength);
  await expect(client.request(PART)).rejects.toThrow('Повреждённый фрагмент файла.');
  expect(server.requests).toHaveLength(6);
});

test.each([
  [2, 'application/vnd.rivu.file-parts-v1'],
  [3, 'application/vnd.rivu.group-file-parts-4-v1'],
])('%i parts for a group leave as the bytes they are', async (parts, type) => {
  // The seventh byte carries the number of parts, and the content type follows it: 2 gives the
  // first type, 3 the one for up to four parts.
  const batch = new Uint8Array([1, 2, 3, 4, 5, 6, parts, 8]);
  const groupId = '3'.repeat(32);
  // The context is found by the identity of the array, so the same object must go to `request`; a
  // copy would have none. Its group id ends up in the query.
  client.legacyBinaryContext.set(batch, { kind: 'group', groupId });
  await client.request('/api/groups/history/files/parts', batch);
  const [request] = server.requests;
  expect(request).toMatchObject({ path: `/api/groups/history/files/parts?groupId=${groupId}` });
  expect(request!.headers['content-type']).toBe(type);
  expect([...request!.body]).toEqual([...batch]);
});

// `held` collects the answers that the server owes, so its length shows how many transfers have
// got through.
test('two transfers at a time, and a cancelled one gives up its place in the line', async () => {
  const held: (() => void)[] = [];
  server.answer((response, request) => held.push(() => replies({})(response, request)));
  const transfer = (signal?: AbortSignal) => client.request('/api/files/start', { id: 1 }, { signal });
  const running = [transfer(), transfer()];
  await vi.waitFor(() => expect(held).toHaveLength(2));
  const control = new AbortController();
  const cancelled = transfer(control.signal);
  const next = transfer();
  control.abort();
  await expect(cancelled).rejects.toSatisfy(isAbortError);
  // Both places are still taken, so the abort alone lets nobody in. One answer then frees a place,
  // and `held` goes from 2 to 1 and back to 2 as `next` moves up past the cancelled call.
  expect(held).toHaveLength(2);
  held.shift()!();
  await vi.waitFor(() => expect(held).toHaveLength(2));
  for (const answer of held) answer();
  await Promise.all([...running, next]);
});

test('a write names the pairing it was made in, and a removed contact gets none', async () => {
  const { publicKey } = await getIdentity();
  const epoch = '1'.repeat(32);
  const sent = async () => {
    await client.request('/api/envelope', { recipient: peer });
    return JSON.parse(String(server.requests.at(-1)!.body));
  };
  expect(await sent()).toEqual({ recipient: peer });
  await setPairState(publicKey, peer, { epoch, active: true, cleaned: true });
  expect(await sent()).toEqual({ recipient: peer, pairEpoch: epoch });

  // The scope's epoch goes before the stored one. It differs from the stored pairing here, and
  // below it matches a pairing that is no longer active; both are refused before anything leaves,
  // so the count stays at two.
  client.pairScope = { peer, epoch: '2'.repeat(32) };
  await expect(sent()).rejects.toThrow('Контакт удалён');
  client.pairScope = { peer, epoch };
  await setPairState(publicKey, peer, { epoch, active: false, cleaned: true });
  await expect(sent()).rejects.toThrow('Контакт удалён');
  expect(server.requests).toHaveLength(2);
});

test('a secure call waits for its owner, and a check can stop any call at the last moment', async () => {
  await expect(client.request('/api/secure-messaging/v3/rooms')).rejects.toThrow('SECURE_OWNER_NOT_BOUND');
  client.bindOutboundOwner(peer);
  await expect(client.request('/api/secure-messaging/v3/rooms')).rejects.toThrow('Профиль изменился');
  // The check runs twice, before the exchange and once the route is known. It passes the first
  // time and throws the second, so the empty request list proves that the later run still stops
  // the call.
  const changesMeanwhile = vi.fn().mockReturnValueOnce(undefined).mockThrow(new Error('changed'));
  await expect(client.request('/api/inbox/ack', {}, { dispatchCheck: changesMeanwhile })).rejects.toThrow('changed');
  expect(server.requests).toEqual([]);
});

// A part read would normally be repeated after a failure, but an aborted client rethrows at once.
// The count stays at two for the calls under way and the later ones alike.
test('a closed client ends what is under way and sends nothing more', async () => {
  server.answer(neverAnswers);
  const running = [client.request('/api/inbox'), client.request(PART)];
  await vi.waitFor(() => expect(server.requests).toHaveLength(2));
  client.close();
  for (const reply of [...running, client.request('/api/inbox'), client.request(PART)]) {
    await expect(reply).rejects.toSatisfy(isAbortError);
  }
  expect(server.requests).toHaveLength(2);
});

test('a body that the platform never ends holds nobody back', async () => {
  const headers = { 'Content-Type': 'application/vnd.rivu.file-parts-v1', 'Content-Length': '72' };
  // This `fetch` ignores its signal and its body neither delivers nor ends, so the rejection has
  // to come from the client's own handling of the abort.
  const platform = vi.fn(async () => new Response(new ReadableStream(), { headers }));
  vi.stubGlobal('fetch', platform);
  const control = new AbortController();
  const reply = client.request(PART, undefined, { signal: control.signal });
  await vi.waitFor(() => expect(platform).toHaveBeenCalled());
  control.abort();
  await expect(reply).rejects.toSatisfy(isAbortError);
});
