/*
 * Checks, against a server started for each test, how one person's inbox is shared among several
 * devices. Anna sends, Boris reads, and newDevice gives him named devices that look and take
 * separately. The server reads its clock from time and its free disk space from disk.free, so a
 * test moves both by hand. Several later tests use keptServer, which can be stopped, have its
 * database read or changed, and be started again.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { encodeMediaV2Segments } from '@/net/api/frames/segment-batch';
import { type RunningServer, startServer } from './start';
import { keptServer } from './testing/kept-server';
import { newGroup, sendToGroup } from './testing/test-group';
import { connect, randomHex, registeredPerson, sendMessage, someBox, type TestPerson } from './testing/test-person';

/**
 * vi.mock is lifted above the imports, so what its factory reads must be lifted too. The rest of
 * the module stays real, and only freeBytes answers from disk.free.
 */
const disk = vi.hoisted(() => ({ free: 2 ** 40 }));
vi.mock('./ground/host-load', async original => ({ ...(await original<object>()), freeBytes: () => disk.free }));

const DAY_MS = 86_400_000;
let time: number;
let server: RunningServer;
let anna: TestPerson;
let boris: TestPerson;
let epoch: string;
beforeEach(async () => {
  // Must come before startServer, so that the intervals it sets are the fake ones. Timeouts stay
  // real, as requests still go over the network.
  vi.useFakeTimers({ toFake: ['setInterval'] });
  time = Date.now();
  server = await startServer({ development: true, now: () => time, log: () => {} });
  [anna, boris] = await Promise.all([registeredPerson('anna', server), registeredPerson('boris', server)]);
  epoch = await connect(anna, boris);
});
afterEach(async () => {
  vi.useRealTimers();
  disk.free = 2 ** 40;
  await server.close();
});

/** One of Boris's devices, known to the server from its first look on. */
async function newDevice() {
  const device = randomHex(32);
  const look = async (query = ''): Promise<string[]> =>
    (await boris.get(`/api/inbox?device=${device}${query}`)).body.items.map(({ id }: { id: string }) => id);
  const take = (...ids: string[]) =>
    boris.post('/api/ack', { device, items: ids.map(id => ({ sender: anna.key, id })) });
  // A device that has never looked is owed nothing that others took before. Without this, a letter
  // taken by tab would never reach phone.
  await look();
  return { look, take };
}

const send = async (changes = {}) => (await sendMessage(anna, boris, epoch, changes)).id;
/** Lets the days pass, and the server clear up after them. */
function pass(days: number): void {
  // The clock moves first, so that the clearing already sees the new day. pass(0) clears up
  // without a day going by.
  time += days * DAY_MS;
  vi.advanceTimersByTime(10_000);
}

it('each device of a person gets all that was sent, in its order, whichever takes it first', async () => {
  const [phone, tab] = [await newDevice(), await newDevice()];
  const ids = [await send(), await send(), await send()] as const;
  await tab.take(ids[1]);
  // With callLog a signal is kept for the other devices like a message. The plain one is over once
  // a single device has taken it, so phone finds missed below, but not ringing.
  const missed = await send({ kind: 'signal', callLog: true });
  const ringing = await send({ kind: 'signal' });
  await tab.take(ids[0], missed, ringing);
  await tab.take(ids[0]);
  expect(await tab.look()).toEqual([ids[2]]);
  expect(await phone.look()).toEqual([missed, ...ids]);
  expect(await phone.look(`&order=newest&sender=${anna.key}`)).toEqual([missed, ...ids]);
  // A new one begins with what nobody has yet. Who says no name, too, and takes it from all.
  expect(await (await newDevice()).look()).toEqual([ids[2]]);
  // Without a device the inbox holds only what no device has taken, and an ack without one takes
  // the letter from every device. Phone loses ids[2] but keeps the three that tab alone had taken.
  expect((await boris.get('/api/inbox')).body.items).toMatchObject([{ id: ids[2] }]);
  await boris.post('/api/ack', { items: [{ sender: anna.key, id: ids[2] }] });
  expect(await phone.look()).toEqual([missed, ids[0], ids[1]]);
  await phone.take(missed, ids[0], ids[1]);
  expect(await phone.look()).toEqual([]);
});

it('what its sender deletes, and what ends with a contact, reaches no late device', async () => {
  const [phone, tab] = [await newDevice(), await newDevice()];
  // What one device drops unread is never opened on another, though the block has ended.
  const unread = await send();
  await boris.post('/api/blocks', { peer: anna.key, blocked: true });
  // Taken while the block holds, so the letter is not put by for phone, and ending the block does
  // not bring it back.
  await tab.take(unread);
  await boris.post('/api/blocks', { peer: anna.key, blocked: false });
  expect(await phone.look()).toEqual([]);
  // In each round tab takes two letters and one of them is ended. The removal stands last, since
  // the rounds before it need the contact for sending. After it phone must find nothing at all,
  // the other letters included.
  for (const end of [
    (id: string) => anna.post('/api/files/revoke', { ids: [id] }),
    (id: string) => anna.post('/api/personal/revoke', { peer: boris.key, id }),
    () => anna.post('/api/contacts/remove', { peer: boris.key, id: randomHex(32) }),
  ]) {
    const [id, other] = [await send(), await send()];
    await tab.take(id, other);
    await end(id);
    expect(await phone.look()).not.toContain(id);
  }
  expect(await phone.look()).toEqual([]);
});

it('a file and a film stay until the last device has them, also when one deletes them halfway', async () => {
  const [phone, tab] = [await newDevice(), await newDevice()];
  const [file, film] = [randomHex(32), randomHex(32)];
  const box = someBox();
  const part = (index: number) => anna.post('/api/files/part', { id: file, part: index, ...someBox() });
  // Parts hold 262,144 bytes, so 262,150 make two: a full one and one of 6 bytes.
  const header = { id: file, recipient: boris.key, pairEpoch: epoch, bytes: 262_150, parts: 2, ...box };
  await anna.post('/api/files/start', header);
  await anna.post('/api/files/announce', { id: file });
  await part(0);
  await boris.post('/api/media-v2/protocol', { protocol: 2 });
  const size = { sourceBytes: 9000, reservedBytes: 1000, maxSegments: 4, mediaKind: 'video' };
  const startFilm = () =>
    anna.post('/api/media-v2/start', {
      protocol: 2,
      recipient: boris.key,
      id: film,
      pairEpoch: epoch,
      ...size,
      ...box,
    });
  await startFilm();
  const segment = (index: number) =>
    anna.request('/api/media-v2/segments', {
      method: 'POST',
      headers: { 'Content-Type': 'application/vnd.rivu.media-v2-segments-v1' },
      body: encodeMediaV2Segments(film, [{ index, ...someBox() }]),
    });
  await segment(0);
  await tab.take(file, film);

  const delivered = async () => [
    (await anna.post('/api/files/start', header)).body.delivered,
    (await startFilm()).body.delivered,
  ];
  expect(await delivered()).toEqual([false, false]);
  await Promise.all([part(1), segment(1)]);
  await anna.post('/api/media-v2/finalize', { protocol: 2, id: film, actualBytes: 80, actualSegments: 2, ...box });
  // Tab took both when only their first halves were there, and delivered had to stay false. With
  // everything uploaded it turns true, though phone has yet to fetch them. The parts go only after
  // phone has taken them too.
  expect(await delivered()).toEqual([true, true]);

  const areReady = async () => {
    const ways = ['files', 'media-v2'].map(way =>
      boris.get(`/api/${way}/status?sender=${anna.key}&id=${way === 'files' ? file : film}`),
    );
    return (await Promise.all(ways)).map(({ status, body }) => [status, body.ready]);
  };
  expect(await phone.look()).toEqual([file, film]);
  expect(await areReady()).toEqual([
    [200, true],
    [200, true],
  ]);
  await phone.take(file, film);
  expect(await areReady()).toEqual([
    [410, undefined],
    [410, undefined],
  ]);
});

it('nothing waits for ever for a device that nobody uses any more, but the last one loses nothing', async () => {
  const [phone, tab] = [await newDevice(), await newDevice()];
  const first = await send();
  await tab.take(first);
  pass(89);
  await tab.look();
  // 256 MiB, so little that devices long unseen lose their letters early. Phone has been away for
  // 89 days, which is not yet long enough.
  disk.free = 2 ** 28;
  pass(0);
  expect(await phone.look()).toEqual([first]);
  pass(90);
  // Tab comes by on day 179 and phone does not. A day later phone has been away for 91 days, since
  // day 89, and the letter kept for it goes.
  await tab.look();
  pass(1);
  disk.free = 2 ** 40;
  expect(await phone.look()).toEqual([]);

  const second = await send();
  await tab.take(second);
  // With room on the disk again, phone may stay away for 364 days and still get the letter. On day
  // 365 the letter's own year is over, however lately phone has looked.
  pass(364);
  expect(await phone.look()).toEqual([second]);
  pass(1);
  expect(await phone.look()).toEqual([]);
});

it('a person who names thousands of devices holds up nobody', async () => {
  const kept = keptServer();
  const nina = await registeredPerson('nina', await kept.start());
  await kept.end(database => {
    // Every row has seen at 1, far in the past, so the clearing meets 20,000 stale devices at
    // once. Nothing is expected at the end: the test fails by running out of time.
    const name = database.prepare('INSERT INTO inbox_devices (owner, installation, seen) VALUES (?, ?, 1)');
    database.transaction(() => {
      for (let named = 0; named < 20_000; named++) name.run(nina.key, randomHex(32));
    })();
  });
  await kept.start();
  // Without an index of its own, clearing up would now take minutes.
  vi.advanceTimersByTime(10_000);
});

it('of two people who have deleted their accounts nothing tells that they wrote to each other', async () => {
  const kept = keptServer();
  const first = await kept.start();
  const [nina, oleg] = await Promise.all([registeredPerson('nina', first), registeredPerson('oleg', first)]);
  await sendMessage(nina, oleg, await connect(nina, oleg));
  await sendToGroup(oleg, await newGroup(nina, [oleg]), 'Hello');
  for (const person of [nina, oleg]) {
    const { key: publicKey, login, proof } = person;
    expect((await person.post('/api/accounts/delete', { publicKey, login, proof })).status).toBe(200);
  }
  const tables = ['pairs', 'envelopes', 'contact_codes', 'group_members'];
  const findFilled = async () => {
    // get answers undefined for an empty table, so the filter leaves the names of those that still
    // hold a row. The server is started again for the next try of the poll.
    const filled = await kept.end(database => tables.filter(table => database.prepare(`SELECT 1 FROM ${table}`).get()));
    await kept.start();
    return filled;
  };
  await expect.poll(findFilled, { timeout: 15_000 }).toEqual([]);
});

it('whoever was away for weeks still hears that a letter was taken back', async () => {
  const letter = { owner: anna.key, peer: boris.key, id: randomHex(32) };
  await anna.post('/api/social/support/create', { ...letter, pairEpoch: epoch });
  await anna.post('/api/social/support/recall', letter);
  pass(60);
  const { items } = (await boris.post('/api/social/support/sync', { items: [letter] })).body;
  expect(items).toMatchObject([{ revoked: true }]);
});

it('goes on with the folder of a server that kept one inbox for all devices', async () => {
  const kept = keptServer();
  const before = await kept.start();
  const [nina, oleg] = await Promise.all([registeredPerson('nina', before), registeredPerson('oleg', before)]);
  const pairEpoch = await connect(nina, oleg);
  const { id } = await sendMessage(nina, oleg, pairEpoch);
  // Turns the folder back to user_version 0, without device tables but with a byte count that a
  // trigger fills. SQLite keeps that trigger when only waiting_bytes is dropped, and each new
  // envelope would then fail on the missing table.
  await kept.end(database =>
    database.exec(`
      PRAGMA user_version = 0;
      DROP TABLE late_envelopes; DROP TABLE inbox_devices;
      CREATE TABLE waiting_bytes (sender TEXT PRIMARY KEY, bytes INTEGER NOT NULL) STRICT, WITHOUT ROWID;
      CREATE TRIGGER count_posted AFTER INSERT ON envelopes BEGIN
        INSERT INTO waiting_bytes VALUES (NEW.sender, length(NEW.ciphertext));
      END;`),
  );
  await kept.start(nina, oleg);
  expect((await sendMessage(nina, oleg, pairEpoch)).answer.status).toBe(200);
  const device = randomHex(32);
  const waiting = async () => (await oleg.get(`/api/inbox?device=${device}`)).body.items;
  expect(await waiting()).toMatchObject([{ id }, {}]);
  await oleg.post('/api/ack', { device, items: [{ sender: nina.key, id }] });
  expect(await waiting()).toHaveLength(1);
});
