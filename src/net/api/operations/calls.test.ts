/*
 * Checks the call operations and the speed measurement against a local server whose answers each
 * test lines up. The answers are used in order and the last one serves all further requests, so
 * counting `server.requests` shows what was really asked. The cases cover older servers, cached
 * relay credentials, the course of a measurement, and its end by refusal, by a change of profile
 * or by closing the client.
 */
import { expect, test } from 'vitest';
import { isAbortError } from '@/basics/abort';
import { type Answer, neverAnswers, replies } from '@/net/test-server/faulty-server';
import { signedInClient, signInSomebodyNew } from '@/net/test-server/signed-in-client';
import { ServerClient } from '../client/server-client';

const given = signedInClient();
/**
 * The same ceilings serve ordinary and dedicated accounts, because the tests turn only on the
 * `dedicated` flag.
 */
const ceilings = { audioKbps: 64, videoKbps: 2500 };
const limits = { version: 1, revision: 1, ordinary: ceilings, dedicated: ceilings };
const access = (dedicated: boolean) => replies({ version: 1, revision: 1, dedicated, limits });
const bytes =
  (count: number): Answer =>
  response =>
    void response.end(Buffer.alloc(count));

// Only an exact 2 counts. A protocol of 3 falls back to 1 like a missing path does, since the app
// can't know those signals.
test.each([
  [replies({ protocol: 2 }), 2],
  [replies({ protocol: 3 }), 1],
  [replies({}, 404), 1],
])('a contact’s app that says nothing else understands the first signals (%#)', async (answer, protocol) => {
  given.server.answer(answer);
  expect(await given.client.callProtocol('a')).toBe(protocol);
});

test('only an unknown path means an older server', async () => {
  given.server.answer(replies({}, 404));
  const routing = await given.client.getCallRouting();
  // Changes the returned object on purpose: if the default policy itself were handed out, the next
  // read would give this value instead of `relay`.
  routing.routing = 'direct-preferred';
  expect(await given.client.getCallRouting()).toEqual({ version: 1, revision: 1, routing: 'relay' });
  given.server.answer(replies({}, 500));
  await expect(given.client.getCallRouting()).rejects.toMatchObject({ status: 500 });
  await expect(given.client.callProtocol('a')).rejects.toMatchObject({ status: 500 });
});

test('relay credentials are asked for once, and again when the server has refused the client', async () => {
  const { client, server } = given;
  // By the device's clock this expiry is long past. The credentials can only be kept if their
  // lifetime is counted from `serverTime`.
  const turn = {
    iceServers: [{ urls: 'turn:127.0.0.1', username: 'u', credential: 'c' }],
    serverTime: 0,
    expiresAt: 1e6,
  };
  server.answer(replies(turn));
  expect(await client.iceServers()).toEqual([{ urls: ['turn:127.0.0.1'], username: 'u', credential: 'c' }]);
  await client.iceServers();
  expect(server.requests).toHaveLength(1);
  // A refusal of any request, here the inbox, must drop the kept credentials. That makes three
  // requests: the first credentials, the refused inbox and the new credentials.
  server.answer(replies({}, 403), replies(turn));
  await expect(client.inbox()).rejects.toMatchObject({ status: 403 });
  await client.iceServers();
  expect(server.requests).toHaveLength(3);
});

test('the speed of a connection is that of ten megabytes each way', async () => {
  const { client, server } = given;
  // One answer for the access check, four for the uploads, and the last for both downloads: 6 MB
  // are short of ten, so a second download has to follow.
  server.answer(access(true), ...Array(4).fill(replies({ ok: true })), bytes(6_000_000));
  const phases: string[] = [];
  const speed = await client.connectionSpeed(undefined, phase => phases.push(phase));
  expect(speed).toEqual({ uploadMbps: expect.any(Number), downloadMbps: expect.any(Number) });
  expect(Math.min(speed.uploadMbps, speed.downloadMbps)).toBeGreaterThan(0);
  expect(phases).toEqual(['upload', 'download']);
  // Leaves out the access check, which isn't part of the measurement.
  const tests = server.requests.slice(1);
  expect(tests.map(({ method }) => method)).toEqual(['POST', 'POST', 'POST', 'POST', 'GET', 'GET']);
  expect(tests.reduce((sum, { body }) => sum + body.length, 0)).toBe(10_000_000);
  expect(tests[0]!.headers).toMatchObject({ 'content-type': 'application/octet-stream', 'x-roda-client': 'android' });
  expect(tests[0]!.headers).not.toHaveProperty('x-roda-instance');
});

test('a refusal is no speed, and not everybody may measure', async () => {
  given.server.answer(access(true), replies({ error: 'x' }, 429));
  await expect(given.client.connectionSpeed()).rejects.toMatchObject({ status: 429 });
  given.server.answer(access(false));
  await expect(given.client.connectionSpeed()).rejects.toThrow('Проверка скорости доступна выделенным клиентам.');
  // The refused upload isn't repeated, and without access no transfer starts: two requests from
  // the first run, one from the second.
  expect(given.server.requests).toHaveLength(3);
});

test('a measurement ends with the client, and with the profile that began it', async () => {
  const { client, server } = given;
  let newcomer = '';
  // Somebody else signs in while the first upload is still open, so the owner has changed by the
  // next check.
  server.answer(access(true), async response => {
    newcomer = await signInSomebodyNew();
    response.end('{}');
  });
  await expect(client.connectionSpeed()).rejects.toThrow('Профиль изменился. Откройте чат снова.');
  // The access check and that one upload; nothing more was sent for the former profile.
  expect(server.requests).toHaveLength(2);

  const other = new ServerClient(server.url, client.token, 'vps-relay');
  // Without this the new client would belong to nobody in particular, and the run should end by
  // closing, not by a wrong owner.
  other.bindOutboundOwner(newcomer);
  server.answer(access(true), (response, request) => {
    other.close();
    neverAnswers(response, request);
  });
  await expect(other.connectionSpeed()).rejects.toSatisfy(isAbortError);
});
