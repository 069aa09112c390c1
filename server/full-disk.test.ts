import type { Database } from 'better-sqlite3';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { startServer } from './start';
import { keptServer } from './testing/kept-server';
import { changeGroup, groupOf, newGroup, sendToGroup } from './testing/test-group';
import { connect, randomHex, registeredPerson, sendMessage, someBox, type TestPerson } from './testing/test-person';

const disk = vi.hoisted(() => ({ free: 2 ** 40, held: (): number => 0, database: {} as Database }));
vi.mock('./ground/host-load', async original => ({
  ...(await original<object>()),
  freeBytes: () => disk.free - disk.held(),
}));
vi.mock('./ground/database', async original => {
  const real = await original<typeof import('./ground/database')>();
  const openDatabase: typeof real.openDatabase = (...args) => {
    disk.database = real.openDatabase(...args);
    return disk.database;
  };
  return { ...real, openDatabase };
});
afterEach(() => {
  disk.free = 2 ** 40;
  disk.held = () => 0;
  vi.useRealTimers();
});

/** Apps try what was answered so again later, and tell nobody that it was sent. */
const LATER = 429;

it('on a disk that is nearly full nothing is added, and people still receive what is there', async () => {
  const server = await startServer({ development: true, log: () => {} });
  const [anna, boris] = await Promise.all([registeredPerson('anna', server), registeredPerson('boris', server)]);
  const pairEpoch = await connect(anna, boris);
  const groupId = await newGroup(anna, [boris]);
  const id = randomHex(32);
  const startFile = async (more: object) => {
    const file = { recipient: boris.key, pairEpoch, bytes: 10, parts: 1, ...more };
    return (await anna.post('/api/files/start', file)).status;
  };
  const startStatus = async () => {
    const createdAt = Date.now();
    const status = { id: randomHex(32), createdAt, expiresAt: createdAt + 86_400_000, bytes: 10, parts: 1 };
    const recipients = [{ peer: anna.key, ...someBox(10_000) }];
    return (await anna.post('/api/stories/files/start', { ...status, recipients })).status;
  };
  await startFile({ id, ...someBox() });
  const picture = `data:image/jpeg;base64,/9j/wAARCAAQABADAREAAhEBAxEB${'A'.repeat(400)}`;
  let changes = 0;
  const changePictures = async () => {
    const cover = { revision: randomHex(32), updatedAt: ++changes, image: picture };
    const ofGroup = await changeGroup(anna, groupId, 'update', { wallpaper: picture });
    return [
      ofGroup.status,
      (await anna.post('/api/groups/profile', { name: 'Anna', revision: changes, cover })).status,
    ];
  };
  const addAll = async () => {
    const part = anna.post('/api/files/part', { id, part: 0, ...someBox() });
    // Before its first part a file has a header, as long as its sender likes.
    const begun = await Promise.all([startFile({ id: randomHex(32), ...someBox(10_000) }), startStatus()]);
    const sent = [sendMessage(anna, boris, pairEpoch), sendToGroup(anna, groupId, 'Hello')];
    return [(await part).status, ...begun, ...(await Promise.all(sent)).map(({ answer }) => answer.status)];
  };
  const first = await sendMessage(anna, boris, pairEpoch);
  disk.free = 1000;
  expect([await addAll(), await changePictures()]).toEqual([Array(5).fill(LATER), [LATER, LATER]]);
  const items = [{ sender: anna.key, id: first.id }];
  expect((await boris.get('/api/inbox')).body.items).toMatchObject(items);
  expect((await boris.post('/api/ack', { items })).status).toBe(200);
  // Without receipts nobody would say that they have received something.
  disk.free = 2 ** 26.5;
  const send = async (length?: number) => (await sendMessage(boris, anna, pairEpoch, someBox(length))).answer.status;
  expect([await send(), await send(10_000)]).toEqual([200, LATER]);
  disk.free = 2 ** 40;
  expect([await addAll(), await changePictures()]).toEqual([Array(5).fill(200), [200, 200]]);
  await server.close();
});

it('one sender leaves the others their part of the disk, whatever they send and to whom', async () => {
  const kept = keptServer();
  const server = await kept.start();
  const people = await Promise.all(['anna', 'boris', 'vera'].map(name => registeredPerson(name, server)));
  const [anna, boris, vera] = people as [TestPerson, TestPerson, TestPerson];
  const epochs = new Map([
    [boris, await connect(anna, boris)],
    [vera, await connect(anna, vera)],
  ]);
  const groupId = await newGroup(anna, [boris]);
  const { revision } = await groupOf(anna, groupId);
  for (const taker of [boris, vera]) await taker.post('/api/media-v2/protocol', { protocol: 2 });

  const size = { bytes: 100 * 2 ** 20, parts: 400, mediaKind: 'video' };
  const film = (to: TestPerson) => ({ recipient: to.key, pairEpoch: epochs.get(to), id: randomHex(32), ...someBox() });
  const start = async (from: TestPerson, path: string, body: object) => (await from.post(path, body)).status;
  const sendFilm = (to: TestPerson, more = {}) => start(anna, '/api/files/start', { ...film(to), ...size, ...more });
  const streamed = {
    protocol: 2,
    sourceBytes: 2 ** 30,
    reservedBytes: size.bytes,
    maxSegments: 400,
    mediaKind: 'video',
  };
  const ways = [
    () => sendFilm(boris),
    () => start(anna, '/api/media-v2/start', { ...film(vera), ...streamed }),
    () => start(anna, '/api/groups/history/files/start', { groupId, revision, id: randomHex(32), ...size }),
  ];
  const tryAll = async () => {
    const statuses: number[] = [];
    for (const way of ways) statuses.push(await way());
    return statuses;
  };

  // As much as is left for everybody once it is there, beside a reserve for texts: three films, and not four.
  disk.free = 2 ** 29 + 6.5 * size.bytes;
  const id = randomHex(32);
  expect(await sendFilm(vera, { id })).toBe(200);
  expect(await tryAll()).toEqual([200, 200, LATER]);
  await kept.end(() => {});
  await kept.start(...people);
  expect(await tryAll()).toEqual([LATER, LATER, LATER]);
  // Whoever fetches nothing keeps no photos from others.
  const photo = { groupId, revision, id: randomHex(32), bytes: 1000, parts: 1 };
  expect(await start(anna, '/api/groups/history/files/start', photo)).toBe(200);
  // Everybody else has their part, and whoever has none left still writes.
  const ofBoris = { ...film(boris), recipient: anna.key, ...size };
  expect(await start(boris, '/api/files/start', ofBoris)).toBe(200);
  expect((await sendMessage(anna, boris, epochs.get(boris))).answer.status).toBe(200);
  expect((await sendToGroup(anna, groupId, 'Hello')).answer.status).toBe(200);
  await anna.post('/api/files/revoke', { ids: [id] });
  expect(await tryAll()).toEqual([200, LATER, LATER]);
  // What goes with a contact counts no longer either.
  await anna.post('/api/contacts/remove', { peer: boris.key, id: randomHex(32) });
  await changeGroup(anna, groupId, 'delete');
  const begin = () => start(anna, '/api/media-v2/start', { ...film(vera), ...streamed });
  await expect.poll(begin, { timeout: 15_000 }).toBe(200);
});

it('whoever comes back after deleting their account has nothing on the disk', async () => {
  const server = await startServer({ development: true, log: () => {} });
  onTestFinished(() => server.close());
  const anna = await registeredPerson('anna', server);
  disk.database.exec(`
    INSERT INTO secure_devices VALUES ('phone', '${anna.key}', '', '', 0, NULL, 0);
    INSERT INTO secure_rooms (id, context, genesis, policy) VALUES ('room', '', '', '');
    INSERT INTO secure_files (room, device, id, bytes, parts, seq, expires) VALUES ('room', 'phone', '', 1, 8000, 1, ${2 ** 50})`);
  const held = disk.database.prepare('SELECT total(bytes) FROM held_bytes WHERE person = ?').pluck();
  expect(held.get(anna.key)).toBeGreaterThan(2 ** 30);
  await anna.post('/api/accounts/delete', { login: anna.login, proof: anna.proof, publicKey: anna.key });
  await registeredPerson('anna', server, anna.secretKey);
  expect(held.get(anna.key)).toBe(0);
});

const MB = 2 ** 20;
const DAY_MS = 86_400_000;

/** Boris reads on his phone. His laptop is closed from now on. What people begin to send takes its room on the disk at once. */
async function closedLaptop(free: number) {
  vi.useFakeTimers({ toFake: ['setInterval'] });
  let time = Date.now();
  const server = await startServer({ development: true, now: () => time, log: () => {} });
  onTestFinished(() => server.close());
  const [anna, boris] = await Promise.all([registeredPerson('anna', server), registeredPerson('boris', server)]);
  const pairEpoch = await connect(anna, boris);
  const groupId = await newGroup(anna, [boris]);
  const { revision } = await groupOf(anna, groupId);
  const [phone, laptop] = [randomHex(32), randomHex(32)];
  const look = async (device: string): Promise<string[]> =>
    (await boris.get(`/api/inbox?device=${device}`)).body.items.map(({ id }: { id: string }) => id);
  await Promise.all([look(phone), look(laptop)]);
  const take = (id: string) => boris.post('/api/ack', { device: phone, items: [{ sender: anna.key, id }] });
  const held = disk.database.prepare('SELECT total(bytes) FROM held_bytes').pluck();
  const arrive = disk.database.prepare(
    `INSERT INTO file_parts SELECT file, key, x'', x'' FROM files, json_each(?) WHERE files.id = ?`,
  );
  disk.free = free;
  disk.held = () => held.get() as number;
  return {
    ...{ anna, boris },
    look: () => look(laptop),
    /** Tells whether the server took it. The phone does so at once. */
    async send(bytes: number, id = randomHex(32)): Promise<number> {
      const { answer } = await sendMessage(anna, boris, pairEpoch, { id, ...someBox(bytes) });
      await take(id);
      return answer.status;
    },
    async sendFile(megabytes: number, id = randomHex(32), isTaken = true): Promise<number> {
      const size = { bytes: megabytes * MB, parts: megabytes * 4, mediaKind: 'video' };
      const file = { recipient: boris.key, pairEpoch, id, ...size, ...someBox() };
      const { status } = await anna.post('/api/files/start', file);
      await anna.post('/api/files/announce', { id });
      arrive.run(JSON.stringify(Array(size.parts).fill(0)), id);
      if (isTaken) await take(id);
      return status;
    },
    /** It is only announced. */
    async sendToGroup(megabytes: number, sender = boris): Promise<number> {
      const file = { groupId, revision, id: randomHex(32), bytes: megabytes * MB, parts: megabytes * 4 };
      return (await sender.post('/api/groups/history/files/start', file)).status;
    },
    isThere: async (id: string) => (await boris.get(`/api/files/status?sender=${anna.key}&id=${id}`)).status === 200,
    async pass(days: number, isAway = false): Promise<void> {
      time += days * DAY_MS;
      if (!isAway) await look(phone);
      vi.advanceTimersByTime(10_000);
    },
  };
}

it('on a disk with little room a closed laptop loses no text', async () => {
  const { send, look, pass } = await closedLaptop(600 * MB);
  const ids = [randomHex(32), randomHex(32)];
  for (const id of ids) await send(40, id);
  for (let day = 0; day < 60; day++) await pass(1);
  expect(await look()).toEqual(ids);
});

it('on a disk with little room photos wait for somebody who is away, while nobody needs it', async () => {
  const { sendFile, isThere, pass } = await closedLaptop(600 * MB);
  const photos = [randomHex(32), randomHex(32), randomHex(32)];
  for (const id of photos) expect(await sendFile(1, id, false)).toBe(200);
  for (let month = 0; month < 2; month++) await pass(31, true);
  for (const id of photos) expect(await isThere(id)).toBe(true);
});

it('on a disk with little room films give way also where many people have a little each', async () => {
  const { boris, sendFile, isThere, pass } = await closedLaptop(760 * MB);
  const old = randomHex(32);
  expect(await sendFile(50, old)).toBe(200);
  disk.database.exec(`INSERT OR REPLACE INTO held_bytes VALUES ('${boris.key}', 1, ${50 * MB})`);
  expect(await sendFile(100)).toBe(LATER);
  await pass(31);
  await expect.poll(() => isThere(old)).toBe(false);
  expect(await sendFile(100)).toBe(200);
});

it('what somebody sends who has most waiting is refused, and takes nothing from a closed laptop', async () => {
  const { send, sendFile, look, isThere, pass } = await closedLaptop(800 * MB);
  const [text, photo] = [randomHex(32), randomHex(32)];
  expect([await send(40, text), await sendFile(60, photo)]).toEqual([200, 200]);
  await sendFile(100);
  const answers = [await sendFile(100), await send(3_700_000), await send(40)];
  await pass(1);
  expect([(await look()).slice(0, 2), await isThere(photo)]).toEqual([[text, photo], true]);
  expect(answers).toEqual([LATER, LATER, 200]);
});

it('300 photos wait for a closed laptop where 3 GB are free', async () => {
  const { sendFile, isThere, pass } = await closedLaptop(3 * 2 ** 30);
  const photos = Array.from({ length: 300 }, () => randomHex(32));
  for (const id of photos) expect(await sendFile(3, id)).toBe(200);
  await pass(1);
  for (const id of photos) expect(await isThere(id)).toBe(true);
});

it('uploads that were begun together come to their end where nothing more may begin', async () => {
  const { anna, sendFile } = await closedLaptop(600 * MB);
  const id = randomHex(32);
  await sendFile(1, id, false);
  const goOn = async () => (await anna.post('/api/files/part', { id, part: 0, ...someBox(100_000) })).status;
  disk.free = 400 * MB;
  expect([await goOn(), await sendFile(1)]).toEqual([200, LATER]);
  disk.free = 200 * MB;
  expect(await goOn()).toBe(LATER);
});

it('a text goes whatever recordings wait for the same person', async () => {
  const { anna, boris, send } = await closedLaptop(400 * MB);
  const recordings = `'recordings', 0, 1, ${2 ** 50}, '', zeroblob(24), zeroblob(${100 * MB})`;
  disk.database.exec(`INSERT INTO envelopes VALUES (NULL, '${boris.key}', '${anna.key}', ${recordings})`);
  expect(await send(40)).toBe(200);
});

it('texts for a device that was silent for months go before anybody has to stop writing', async () => {
  const { send, look, pass } = await closedLaptop(1700 * MB);
  await send(40);
  // As much as a few years of long talks.
  disk.database.exec(`UPDATE held_bytes SET bytes = bytes + ${840 * MB} WHERE NOT is_large`);
  expect(await send(40)).toBe(LATER);
  await pass(100);
  expect(await look()).toEqual([]);
});

it.each([
  ['large', 4 * 2 ** 30],
  ['small', 800 * MB],
])('on a %s disk films that are announced and never sent take nothing from anybody', async (_, free) => {
  const { anna, boris, sendFile, sendToGroup, isThere, pass } = await closedLaptop(free);
  const photo = randomHex(32);
  await sendFile(3, photo);
  await pass(40);
  disk.held = () => 0;
  for (const person of [boris, anna]) while ((await sendToGroup(20, person)) === 200);
  await pass(1);
  expect(await isThere(photo)).toBe(true);
});

it('files for a device that nobody uses any more make room, the oldest first, before anybody is refused', async () => {
  const { send, sendFile, sendToGroup, look, isThere, pass } = await closedLaptop(20 * 2 ** 30);
  const [text, recording, unread] = [randomHex(32), randomHex(32), randomHex(32)];
  await send(40, text);
  await send(100_000, recording);
  await sendFile(100, unread, false);
  const films = Array.from({ length: 60 }, () => randomHex(32));
  const areThere = () => Promise.all(films.map(isThere));
  for (const id of films) {
    await sendFile(100, id);
    await pass(1);
  }
  expect(await areThere()).not.toContain(false);

  disk.free = 7 * 2 ** 30;
  const makeRoom = async (films: number) => {
    await pass(0);
    await expect.poll(() => disk.free - disk.held()).toBeGreaterThan(films * 100 * MB);
  };
  await makeRoom(39);
  const left = await areThere();
  expect(left).toEqual(films.map((_, index) => index >= left.indexOf(true)));
  expect(left).toContain(true);
  for (let sent = 0; sent < 300; sent++) expect(await sendToGroup(3)).toBe(200);
  for (let day = 0; day < 20; day++) {
    await makeRoom(35);
    expect(await sendFile(100)).toBe(200);
  }
  expect(await isThere(unread)).toBe(true);
  expect(await look()).toContain(text);
  expect(await look()).not.toContain(recording);

  // He is away, and nothing is left that he has already. What is still on its way to him goes on.
  await pass(31, true);
  const begun = randomHex(32);
  await sendFile(1, begun, false);
  disk.free = 0;
  await pass(0.5, true);
  await expect.poll(() => isThere(unread)).toBe(false);
  expect(await isThere(begun)).toBe(true);
  expect(await look()).toContain(unread);
});

it('whoever was away only as long as the server was off finds everything there', async () => {
  let time = Date.now();
  const kept = keptServer({ now: () => time });
  const server = await kept.start();
  const [anna, boris] = await Promise.all([registeredPerson('anna', server), registeredPerson('boris', server)]);
  const [pairEpoch, id] = [await connect(anna, boris), randomHex(32)];
  const look = () => boris.get(`/api/inbox?device=${boris.instance}`);
  await look();
  await anna.post('/api/files/start', { recipient: boris.key, pairEpoch, id, bytes: 10, parts: 1, ...someBox() });
  await anna.post('/api/files/announce', { id });
  await anna.post('/api/files/part', { id, part: 0, ...someBox() });
  await kept.end(() => {});
  time += 40 * DAY_MS;
  disk.free = 0;
  await kept.start(anna, boris);
  // The first look for room is over by then.
  await new Promise(resolve => setTimeout(resolve, 300));
  await look();
  expect((await boris.get(`/api/files/status?sender=${anna.key}&id=${id}`)).body).toMatchObject({ ready: true });
});

it('nothing more is awaited of a film that became shorter than announced', async () => {
  const { anna, boris, sendFile } = await closedLaptop(772 * MB);
  const film = `'film', 'final', 1, ${100 * MB}, 2, ${2 ** 50}, '${anna.key}', '${boris.key}', ''`;
  disk.database.exec(`INSERT INTO videos (id, state, source_bytes, reserved_bytes, max_segments, expires, sender, recipient,
    header_digest) VALUES (${film})`);
  expect(await sendFile(50)).toBe(200);
});

it('half a film is kept a month for its sender, however little room there is, and then begins anew', async () => {
  const { anna, boris, sendFile, isThere, pass } = await closedLaptop(4 * 2 ** 30);
  const [half, whole] = [randomHex(32), randomHex(32)];
  const status = async () => (await boris.get(`/api/files/status?sender=${anna.key}&id=${half}&includeParts=1`)).body;
  await sendFile(3, whole, false);
  await pass(25, true);
  await sendFile(3, half, false);
  disk.database.exec(`DELETE FROM file_parts WHERE part > 1 AND file = (SELECT file FROM files WHERE id = '${half}');
    INSERT INTO videos (id, source_bytes, reserved_bytes, max_segments, expires, sender, recipient, header_digest)
      SELECT 'streamed', 1, 1, 2, expires, sender, recipient, '' FROM files WHERE id = '${half}';
    INSERT INTO video_segments SELECT video, 0, x'', x'' FROM videos`);
  const segments = disk.database.prepare('SELECT COUNT(*) FROM video_segments').pluck();
  disk.free = 0;
  await pass(20, true);
  await expect.poll(() => isThere(whole)).toBe(false);
  expect([await status(), segments.get()]).toMatchObject([{ ready: false, uploaded: [0, 1] }, 1]);
  await pass(12);
  // Whoever hears that it is gone would acknowledge it, and its sender read that it was delivered.
  await expect.poll(async () => [await status(), segments.get()]).toMatchObject([{ ready: false, uploaded: [] }, 0]);
});
