import { afterEach, expect, it, vi } from 'vitest';
import { startServer } from './start';
import { keptServer } from './testing/kept-server';
import { changeGroup, groupOf, newGroup, sendToGroup } from './testing/test-group';
import { connect, randomHex, registeredPerson, sendMessage, someBox, type TestPerson } from './testing/test-person';

const disk = vi.hoisted(() => ({ free: 2 ** 40 }));
vi.mock('./ground/host-load', async original => ({ ...(await original<object>()), freeBytes: () => disk.free }));
afterEach(() => {
  disk.free = 2 ** 40;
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

  // A quarter of what is free beside a reserve for texts: three films, and not four.
  disk.free = 2 ** 29 + 4 * 3.5 * size.bytes;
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

it('whatever somebody sends, films that wait for people’s other devices alone give way to it', async () => {
  const server = await startServer({ development: true, log: () => {} });
  const [anna, boris] = await Promise.all([registeredPerson('anna', server), registeredPerson('boris', server)]);
  const pairEpoch = await connect(anna, boris);
  const groupId = await newGroup(anna, [boris]);
  const { revision } = await groupOf(anna, groupId);
  await boris.post('/api/media-v2/protocol', { protocol: 2 });
  const [phone, tab] = [randomHex(32), randomHex(32)];
  for (const device of [phone, tab]) await boris.get(`/api/inbox?device=${device}`);

  const reservedBytes = 100 * 2 ** 20;
  const size = { bytes: reservedBytes, parts: 400, mediaKind: 'video' };
  const film = () => ({ id: randomHex(32), recipient: boris.key, pairEpoch, ...someBox() });
  const take = (id: string) => boris.post('/api/ack', { device: phone, items: [{ sender: anna.key, id }] });
  const sendFilm = async () => {
    const { id, ...rest } = film();
    const { status } = await anna.post('/api/files/start', { id, ...rest, ...size });
    await anna.post('/api/files/announce', { id });
    await take(id);
    return status;
  };
  const record = () => sendMessage(anna, boris, pairEpoch, someBox(3_700_000));
  const text = await sendMessage(anna, boris, pairEpoch);
  await take(text.id);
  for (let sent = 0; sent < 3; sent++) await take((await record()).id);
  disk.free = 2 ** 29 + 4 * 3.5 * reservedBytes;
  expect([await sendFilm(), await sendFilm(), await sendFilm(), await sendFilm()]).toEqual([200, 200, 200, 200]);
  const streamed = { protocol: 2, sourceBytes: 2 ** 30, reservedBytes, maxSegments: 400, mediaKind: 'video' };
  const answers = [
    await anna.post('/api/media-v2/start', { ...film(), ...streamed }),
    await anna.post('/api/groups/history/files/start', { groupId, revision, id: randomHex(32), ...size }),
  ];
  disk.free -= 4 * 0.5 * reservedBytes;
  answers.push((await record()).answer);
  expect(answers.map(({ status }) => status)).toEqual([200, 200, 200]);
  // Texts don't, as long as that is enough.
  const { items } = (await boris.get(`/api/inbox?device=${tab}`)).body;
  expect(items.map(({ id }: { id: string }) => id)).toContain(text.id);
  await server.close();
});
