/*
 * Drives one shared server through its HTTP routes as several people would, to check who may take,
 * refuse or lose a call. Before a test three people are registered anew and two pairs connected,
 * Anna with Boris and Vera with Boris. A call is claimed by both sides under one session, kept
 * alive by presence reports, and closed by a release, an end or silence. The server reads its time
 * from a variable here, so the tests age a call by adding to it.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { type RunningServer, startServer } from './start';
import { connect, randomHex, registeredPerson, type TestPerson } from './testing/test-person';

/**
 * The server asks for this through a closure, so adding to it takes effect at once. It isn't set
 * back between tests.
 */
let time = Date.now();
/**
 * The server holds this very array: a login pushed after the start counts, but a new array in its
 * place wouldn't reach it.
 */
const dedicated: string[] = [];
let server: RunningServer;
beforeAll(async () => {
  server = await startServer({ development: true, now: () => time, dedicated, log: () => {} });
});
afterAll(() => server.close());

let people: TestPerson[];
let epochs: string[];
let session: string;
beforeEach(async () => {
  people = await Promise.all(['anna', 'boris', 'vera'].map(name => registeredPerson(name, server)));
  const [anna, boris, vera] = people as [TestPerson, TestPerson, TestPerson];
  epochs = [await connect(anna, boris), await connect(vera, boris)];
  session = randomHex(32);
});

/**
 * The changes are spread last, so they can replace the session or the instance, as a second device
 * or another call needs.
 */
const claim = async (who: TestPerson, peer: TestPerson, pairEpoch: string, changes = {}) =>
  (await who.post('/api/calls/claim', { peer: peer.key, session, instance: who.instance, pairEpoch, ...changes })).body;

/** What a client on a call tells of itself. */
const report = (who: TestPerson, changes: object = { callSession: session }) =>
  who.post('/api/presence', { visible: true, busy: true, instance: who.instance, peers: [], ...changes });

it('rings for all devices of a person, and one of them takes the call', async () => {
  const [anna, boris, vera] = people as [TestPerson, TestPerson, TestPerson];
  const call = { session, peer: anna.key, instance: boris.instance };
  const isActive = async () => (await boris.post('/api/native/calls/status', call)).body;
  expect(await isActive()).toEqual({ active: false });
  expect(await claim(anna, boris, epochs[0]!)).toEqual({ ok: true });
  expect(await claim(anna, boris, epochs[0]!)).toEqual({ ok: true });
  expect(await isActive()).toEqual({ active: true });

  expect((await boris.post('/api/native/calls/reserve', call)).body).toEqual({ allowed: true });
  expect(await claim(boris, anna, epochs[0]!)).toEqual({ ok: true });
  const other = { instance: randomHex(32) };
  const ofOther = (await boris.post('/api/native/calls/status', { ...call, ...other })).body;
  expect(ofOther).toEqual({ active: false, reason: 'answered' });
  expect(await claim(boris, anna, epochs[0]!, other)).toEqual({ ok: false, busy: true, party: 'self' });
  // A device that didn't take the call releases it. That must not end it for the one that did:
  // Vera still finds Boris busy below.
  await boris.post('/api/calls/release', { session, ...other });
  const another = { session: randomHex(32) };
  expect(await claim(vera, boris, epochs[1]!, another)).toEqual({ ok: false, busy: true, party: 'peer' });
  await boris.post('/api/blocks', { peer: vera.key, blocked: true });
  // Once blocked, Vera is no longer told that Boris is busy, though his call with Anna goes on.
  expect(await claim(vera, boris, epochs[1]!, another)).toEqual({ ok: true });

  await report(anna);
  const seen = async () => (await report(boris, { busy: false, peers: [{ publicKey: anna.key }] })).body.peers[0].state;
  expect(await seen()).toBe('busy');
  const end = { ...call, reason: 'declined' };
  expect((await boris.post('/api/native/calls/end', end)).body).toEqual({ allowed: true, reason: 'declined' });
  expect(await isActive()).toEqual({ active: false, reason: 'declined' });
  expect(await seen()).toBe('online');
  // The session stays closed after its end. It is refused with busy false, so the caller can tell
  // this from an occupied line.
  expect(await claim(boris, anna, epochs[0]!)).toMatchObject({ ok: false, busy: false });
  expect(await claim(vera, boris, epochs[1]!, another)).toEqual({ ok: true });
});

it('was not missed when the two have called each other, and one of them gives up for the other', async () => {
  const [anna, boris] = people as [TestPerson, TestPerson, TestPerson];
  const own = { session: randomHex(32), instance: boris.instance };
  await claim(anna, boris, epochs[0]!);
  await claim(boris, anna, epochs[0]!, own);
  // Boris releases his own call, then a device of Anna's that took no part asks how it ended. The
  // reason depends on whether her call in the other direction is still there.
  const endOf = async (call: object) => {
    await boris.post('/api/calls/release', call);
    return (await anna.post('/api/native/calls/status', { ...call, instance: randomHex(32) })).body;
  };
  expect(await endOf(own)).toEqual({ active: false, reason: 'answered' });
  await anna.post('/api/calls/release', { session, instance: anna.instance });
  const next = { ...own, session: randomHex(32) };
  await claim(boris, anna, epochs[0]!, next);
  expect(await endOf(next)).toEqual({ active: false });
});

it('is over when nobody answers, and when a device has lost it', async () => {
  const [anna, boris, vera] = people as [TestPerson, TestPerson, TestPerson];
  await claim(anna, boris, epochs[0]!);
  for (const silence of [15_000, 15_000, 15_000]) {
    await report(anna);
    time += silence;
  }
  expect(await claim(boris, anna, epochs[0]!)).toEqual({ ok: true });
  // Anna last reported at second 30 of the call. The claim at second 45 came after 15 seconds of
  // silence and passed; now it is second 64, so she has been silent for 34.
  time += 19_000;
  const another = { session: randomHex(32) };
  // Anna's device has said nothing for too long.
  expect(await claim(vera, boris, epochs[1]!, another)).toEqual({ ok: true });
  time += 75_000;
  expect(await claim(boris, vera, epochs[1]!, another)).toMatchObject({ ok: false, busy: false });
});

it('lets those alone measure their connection who may choose the quality of calls', async () => {
  const [anna, boris] = people as [TestPerson, TestPerson];
  dedicated.push(anna.login);
  const path = '/api/account/connection-speed';
  const upload = {
    method: 'POST',
    body: Buffer.alloc(2_500_000),
    headers: { 'Content-Type': 'application/octet-stream' },
  };
  expect((await anna.get('/api/account/quality-access')).body).toMatchObject({ revision: 1, dedicated: true });
  expect((await anna.request(path, upload)).status).toBe(200);
  expect((await (await anna.request(path)).arrayBuffer()).byteLength).toBe(2_500_000);
  expect((await boris.get('/api/account/quality-access')).body).toMatchObject({ revision: 0, dedicated: false });
  // The empty init stands for the download, so both directions are refused to Boris.
  for (const init of [{}, upload]) expect((await boris.request(path, init)).status).toBe(403);
});
