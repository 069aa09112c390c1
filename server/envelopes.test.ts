/*
 * Follows what one person sends another through a running server: envelopes until they are taken,
 * withdrawn or too old, then the event stream, presence and typing. Nearly all tests share one
 * server, and beforeEach registers a new Anna and Boris for each, so their inboxes start empty.
 * The server's clock is the shared time, which tests push forward and never set back. A test must
 * therefore reckon from the present value of time, not from the real date.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import { type RunningServer, startServer } from './start';
import { connect, randomHex, registeredPerson, sendMessage, someBox, type TestPerson } from './testing/test-person';

const DAY_MS = 86_400_000;
let time = Date.now();
let server: RunningServer;
beforeAll(async () => {
  server = await startServer({ development: true, now: () => time, log: () => {} });
});
afterAll(() => server.close());

let anna: TestPerson;
let boris: TestPerson;
let epoch: string;
beforeEach(async () => {
  [anna, boris] = await Promise.all([registeredPerson('anna', server), registeredPerson('boris', server)]);
  epoch = await connect(anna, boris);
});

const inbox = async (of: TestPerson) => (await of.get('/api/inbox')).body.items;
const send = (changes = {}) => sendMessage(anna, boris, epoch, changes);

describe('an envelope', () => {
  it('arrives once, whatever is repeated', async () => {
    // sendMessage makes up what it is not given, so send({ id }) puts a new box under the old id
    // and is refused. The same id with the same box is a mere repeat and gets 200, even after the
    // ack, when it no longer enters the inbox.
    const { id, nonce, ciphertext, answer } = await send();
    expect(answer).toEqual({ status: 200, body: { ok: true } });
    expect((await send({ id, nonce, ciphertext })).answer.status).toBe(200);
    expect((await send({ id })).answer).toMatchObject({ status: 409, body: { isTaken: true } });
    expect(await inbox(boris)).toEqual([{ sender: anna.key, id, kind: 'message', nonce, ciphertext }]);

    const items = [{ sender: anna.key, id }];
    expect((await boris.post('/api/ack', { items })).body).toEqual({ ok: true });
    expect((await boris.post('/api/ack', { items })).body).toEqual({ ok: true });
    expect((await send({ id, nonce, ciphertext })).answer.status).toBe(200);
    expect(await inbox(boris)).toEqual([]);
  });

  it('that was taken back never arrives, also when it comes later', async () => {
    const { id, nonce, ciphertext } = await send();
    // This id is withdrawn before anything was sent under it. The server has to remember it, or
    // the envelope that comes afterwards would get in.
    const late = randomHex(32);
    for (const withdrawn of [id, late]) {
      expect((await anna.post('/api/personal/revoke', { peer: boris.key, id: withdrawn })).body).toEqual({ ok: true });
    }
    expect(await inbox(boris)).toEqual([]);
    expect((await send({ id, nonce, ciphertext })).answer.status).toBe(410);
    expect((await send({ id: late })).answer.status).toBe(410);
  });

  it('waits its time: a signal two minutes, a missed call and a message a year', async () => {
    const message = await send();
    await send({ kind: 'signal' });
    // callLog gives a signal the year of a message instead of two minutes. The limits end on the
    // dot: after exactly 120,000 ms the plain signal is gone, and the other two outlast 364 more
    // days but not 365.
    const missed = await send({ kind: 'signal', callLog: true, callSession: randomHex(32) });
    expect(await inbox(boris)).toMatchObject([{ kind: 'signal' }, { kind: 'signal' }, { kind: 'message' }]);
    time += 120_000;
    expect(await inbox(boris)).toMatchObject([{ id: missed.id }, { id: message.id }]);
    time += 364 * DAY_MS;
    expect(await inbox(boris)).toHaveLength(2);
    time += DAY_MS;
    expect(await inbox(boris)).toEqual([]);
  });

  it('may be as long as the longest recording, and a full inbox comes in portions', async () => {
    // Boxes travel in hex, two characters a byte, so this one fills about 7.5 million of the
    // 8,388,608 bytes an answer may have. A small letter still fits beside it, but a second long
    // one has to wait.
    const long = await send(someBox(3_750_016));
    expect(long.answer.status).toBe(200);
    const next = await send();
    const response = await boris.request('/api/inbox');
    expect(Number(response.headers.get('content-length'))).toBeLessThanOrEqual(8_388_608);
    expect((await response.json()).items.map((item: { id: string }) => item.id)).toEqual([long.id, next.id]);
    await send(someBox(3_750_016));
    expect(await inbox(boris)).toHaveLength(2);
    expect((await send(someBox(3_750_017))).answer.status).toBe(400);
  });
});

it('a device may ask for what a slow network carries, and for the newest first', async () => {
  const reader = await registeredPerson('rita', server);
  const pair = (await connect(anna, reader)) as string;
  const [long, first] = [await sendMessage(anna, reader, pair, someBox(50_000)), await sendMessage(anna, reader, pair)];
  const call = await sendMessage(anna, reader, pair, { kind: 'signal', ...someBox(10_000) });
  for (let count = 0; count < 100; count++) await sendMessage(anna, reader, pair);
  const last = await sendMessage(anna, reader, pair);
  const idsOf = async (query: string) =>
    (await reader.get(`/api/inbox${query}`)).body.items.map(({ id }: { id: string }) => id);
  expect((await idsOf('')).slice(0, 3)).toEqual([call.id, long.id, first.id]);
  // The long letter takes about 100,000 characters in hex, more than the room. It is passed over,
  // and the letters behind it still come.
  expect((await idsOf('?room=65536')).slice(0, 2)).toEqual([call.id, first.id]);
  // newest decides which letters get in, not how they are sorted: the call stays in front, the
  // last letter stands at the end, and the oldest short one is left out.
  const newest = await idsOf('?room=65536&order=newest');
  expect([newest[0], newest.at(-1), newest.includes(first.id)]).toEqual([call.id, last.id, false]);
  // Nothing fits into that: the server would look through all that waits.
  expect(await idsOf('?room=0')).toContain(first.id);
  // Three letters of about 40,000 characters, each from another contact, cannot all fit into
  // 65,536. They must not push out the call, which needs about 20,000.
  for (const name of ['vera', 'zoe', 'olga']) {
    const other = await registeredPerson(name, server);
    await sendMessage(other, reader, (await connect(other, reader)) as string, someBox(20_000));
  }
  expect(await idsOf('?room=65536')).toContain(call.id);
});

it('on a slow network, too, no contact can keep the texts of all others away with a call that is none', async () => {
  const reader = await registeredPerson('rita', server);
  const ofAnna = (await connect(anna, reader)) as string;
  const ofBoris = (await connect(boris, reader)) as string;
  // In hex this signal has about 65,200 characters and leaves next to nothing of the room. It is
  // never acked, so if signals went first in every answer, the letter from Boris would not come in
  // any of the 50 polls.
  await sendMessage(anna, reader, ofAnna, { kind: 'signal', ...someBox(32_600) });
  const { id } = await sendMessage(boris, reader, ofBoris);
  const ids = new Set<string>();
  for (let polls = 0; polls < 50 && !ids.has(id); polls++) {
    for (const item of (await reader.get('/api/inbox?room=65536')).body.items) ids.add(item.id);
  }
  expect(ids).toContain(id);
});

it('what one contact leaves in an inbox holds up nobody else', async () => {
  const vera = await registeredPerson('vera', server);
  const fromVera = (await connect(vera, boris)) as string;
  const sendSignals = (count: number) => Promise.all(Array.from({ length: count }, () => send({ kind: 'signal' })));
  // About 1.2 million characters in hex, too many to share an answer with Vera's long letter of
  // about 7.5 million. With the 119 others it makes 120 signals, more than the 100 items of one
  // answer.
  await send({ kind: 'signal', ...someBox(600_000) });
  await sendSignals(119);
  const greeting = await sendMessage(vera, boris, fromVera);
  const long = await sendMessage(vera, boris, fromVera, someBox(3_750_016));
  const arrived = new Set<string>();
  for (let polls = 0; polls < 50 && !arrived.has(long.id); polls++) {
    const items = await inbox(boris);
    expect(items.length).toBeLessThanOrEqual(100);
    for (const { id } of items) arrived.add(id);
    // The greeting is taken after the first answer, seen or not, so it has to be in that one. The
    // signals are never taken, and the long letter must get past them.
    await boris.post('/api/ack', { items: [{ sender: vera.key, id: greeting.id }] });
  }
  expect([greeting.id, long.id].filter(id => !arrived.has(id))).toEqual([]);
  // 120 signals from Anna wait already, and these make 520. The 20 beyond 500 get 429.
  const more = await sendSignals(400);
  expect(more.filter(({ answer }) => answer.status === 429)).toHaveLength(20);
});

it('a call signal that was taken does not come again', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] });
  const swept = await startServer({ development: true, now: () => time, log: () => {} });
  const [nina, oleg] = await Promise.all([registeredPerson('nina', swept), registeredPerson('oleg', swept)]);
  const epoch = await connect(nina, oleg);
  const { id, nonce, ciphertext } = await sendMessage(nina, oleg, epoch, { kind: 'signal' });
  await oleg.post('/api/ack', { items: [{ sender: nina.key, id }] });
  // Ten minutes are five times the life of a signal, and the intervals fire after them. Even then
  // the repeat must be known as taken.
  time += 600_000;
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  await sendMessage(nina, oleg, epoch, { id, nonce, ciphertext, kind: 'signal' });
  expect(await inbox(oleg)).toEqual([]);
  await swept.close();
});

describe('the event stream', () => {
  const open = async (by: TestPerson, ticket?: string) => {
    const admission = ticket ?? (await by.post('/api/events/ticket', {})).body.ticket;
    // The ticket goes along as a second subprotocol. The server picks the first, which
    // socket.protocol then shows.
    const socket = new WebSocket(`${server.url.replace('http', 'ws')}/api/events`, [
      'rivu.events.v1',
      `rivu-ticket.${admission}`,
    ]);
    const heard: { type: string }[] = [];
    socket.on('message', data => heard.push(JSON.parse(data.toString())));
    // A refused handshake gives an error whose message names the status and never opens, hence the
    // race below. For a stream that did open, this later gives the close code as text.
    const ended = new Promise<string>(resolve => {
      socket.on('error', error => resolve(error.message));
      socket.on('close', code => resolve(String(code)));
    });
    const opened = new Promise<string>(resolve => socket.on('open', () => resolve(socket.protocol)));
    return { socket, heard, admission, ended, result: await Promise.race([opened, ended]) };
  };

  it('tells of a change, and nothing else', async () => {
    const { socket, heard, admission, result } = await open(boris);
    expect(result).toBe('rivu.events.v1');
    expect((await open(boris, admission)).result).toContain('401');
    // Two letters at once make a single changed event. What was heard is sorted by type, because
    // pong may come before or after it.
    await Promise.all([send(), send()]);
    socket.send('{"type":"ping"}');
    await expect
      .poll(() => heard.toSorted((one, other) => (one.type < other.type ? -1 : 1)))
      .toEqual([{ type: 'changed', topic: 'personal' }, { type: 'pong' }, { type: 'ready', protocol: 1 }]);
    socket.close();
  });

  it('tells nothing of whom one has blocked: each word would make the phone look for news', async () => {
    const letter = { owner: anna.key, id: randomHex(32), peer: boris.key, pairEpoch: epoch };
    await anna.post('/api/social/session/create', letter);
    await boris.post('/api/blocks', { peer: anna.key, blocked: true });
    const { socket, heard } = await open(boris);
    await anna.post('/api/blocks', { peer: boris.key, blocked: false });
    await anna.post('/api/social/session/hide', letter);
    // That nothing comes cannot be polled for, so the test waits 200 ms of real time and then
    // finds only the first word of the stream.
    await new Promise(resolve => setTimeout(resolve, 200));
    expect(heard).toEqual([{ type: 'ready', protocol: 1 }]);
    socket.close();
  });

  it('tells once of an answer to a code, however often it is given', async () => {
    const id = randomHex(32);
    const { code } = (await anna.post('/api/contact-codes/create', { id, name: 'Анна' })).body;
    const decline = () => anna.post('/api/contact-codes/decide', { id, accept: false });
    await boris.post('/api/contact-codes/claim', { code, name: 'Борис' });
    // Given before the stream opens, so anything heard besides ready could only come from the
    // repeat.
    await decline();
    const { socket, heard } = await open(boris);
    await decline();
    await new Promise(resolve => setTimeout(resolve, 200));
    expect(heard).toEqual([{ type: 'ready', protocol: 1 }]);
    socket.close();
  });

  it('ends with the token, and an old ticket opens nothing', async () => {
    const { ended } = await open(boris);
    const { ticket } = (await anna.post('/api/events/ticket', {})).body;
    time += 15_000;
    expect((await open(anna, ticket)).result).toContain('401');
    const { key: publicKey, login, proof } = boris;
    // With the account goes the token, and the stream closes with 1008, the WebSocket code for a
    // violated policy. The 15 seconds before had ended the unused ticket, but not this open
    // stream.
    await boris.post('/api/accounts/delete', { publicKey, login, proof, requestId: randomHex(64) });
    expect(await ended).toBe('1008');
  });
});

describe('presence', () => {
  // By default each of the two asks after the other. Setting peers to undefined leaves the list
  // out of the JSON, and the server then goes by the one it knows under audienceVersion.
  const report = (by: TestPerson, changes = {}) =>
    by.post('/api/presence', {
      paged: true,
      visible: true,
      busy: false,
      instance: by.instance,
      focus: null,
      callProtocol: 2,
      peers: [{ publicKey: (by === anna ? boris : anna).key, mode: 'vps-relay' }],
      ...changes,
    });

  it('lasts as long as a client reports, and is shown to contacts alone', async () => {
    const first = await report(anna);
    expect(first.body).toEqual({
      audienceVersion: expect.any(String),
      peers: [{ publicKey: boris.key, state: 'offline' }],
      serverTime: time,
    });
    const { audienceVersion } = first.body;
    const look = async () => (await report(anna, { peers: undefined, audienceVersion })).body.peers[0];
    expect((await report(anna, { peers: undefined, audienceVersion: 'old' })).status).toBe(409);
    await report(boris, { callSession: randomHex(32) });
    expect(await look()).toEqual({ publicKey: boris.key, state: 'busy' });
    await report(boris);
    expect(await look()).toEqual({ publicKey: boris.key, state: 'online' });
    const seen = time;
    time += 20_000;
    // After 20 seconds without a report Boris counts as offline, and lastSeenAt is the time of his
    // last one. Once he blocks Anna he is gone from her list altogether.
    expect(await look()).toEqual({ publicKey: boris.key, state: 'offline', lastSeenAt: seen });
    await boris.post('/api/blocks', { peer: anna.key, blocked: true });
    expect((await report(anna)).body.peers).toEqual([]);
  });

  it('comes in pages', async () => {
    const strangers = Array.from({ length: 450 }, () => ({ publicKey: randomHex(64) }));
    const { body } = await report(anna, { peers: [...strangers, { publicKey: boris.key }] });
    // Pages go by 200 places of the list asked for, not by what is shown. Strangers are left out,
    // so the first two pages are empty but still name a next. Boris has place 450 and comes on the
    // page from 400.
    expect(body).toMatchObject({ peers: [], next: 200 });
    const page = (offset: number) =>
      anna.post('/api/presence/page', { instance: anna.instance, audienceVersion: body.audienceVersion, offset });
    expect((await page(200)).body).toMatchObject({ peers: [], next: 400 });
    const last = (await page(400)).body;
    expect(last).toMatchObject({ peers: [{ publicKey: boris.key }] });
    expect(last).not.toHaveProperty('next');
  });

  it('asks for a very long list again where many devices have one', async () => {
    const peers = Array.from({ length: 8192 }, () => ({ publicKey: randomHex(64) }));
    const instances = ['phone', 'tablet', 'laptop'];
    const ask = async (instance: string, list: object) => (await report(anna, { instance, ...list })).status;
    const { audienceVersion } = (await report(anna, { peers })).body;
    for (const instance of instances) expect(await ask(instance, { peers })).toBe(200);
    const again = instances.map(instance => ask(instance, { peers: undefined, audienceVersion }));
    // The first report and the three devices bring four lists of 8192 keys, more than the server
    // keeps. Phone's has made way for newer ones, and 409 asks for the list again.
    expect(await Promise.all(again)).toEqual([409, 200, 200]);
  });

  it('shows who is writing for four seconds, in the order of the signals', async () => {
    const write = (seq: number, active: boolean) =>
      anna.post('/api/typing', { peer: boris.key, instance: 'screen-1', seq, active });
    const look = async () => (await boris.post('/api/typing', { peer: anna.key })).body.peers;
    await write(1, true);
    expect(await look()).toEqual([anna.key]);
    await write(3, false);
    // Signal 2 arrives after 3 but is older, so it must not turn the writing on again.
    await write(2, true);
    expect(await look()).toEqual([]);
    await write(4, true);
    time += 4000;
    expect(await look()).toEqual([]);
  });
});
