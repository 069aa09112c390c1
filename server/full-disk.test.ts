import { expect, it, vi } from 'vitest';
import { startServer } from './start';
import { newGroup, sendToGroup } from './testing/test-group';
import { connect, randomHex, registeredPerson, sendMessage, someBox } from './testing/test-person';

const disk = vi.hoisted(() => ({ free: 2 ** 40 }));
vi.mock('./ground/host-load', async original => ({ ...(await original<object>()), freeBytes: () => disk.free }));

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
  const addAll = async () => {
    const part = anna.post('/api/files/part', { id, part: 0, ...someBox() });
    // Before its first part a file has a header, as long as its sender likes.
    const begun = await Promise.all([startFile({ id: randomHex(32), ...someBox(10_000) }), startStatus()]);
    const sent = [sendMessage(anna, boris, pairEpoch), sendToGroup(anna, groupId, 'Hello')];
    return [(await part).status, ...begun, ...(await Promise.all(sent)).map(({ answer }) => answer.status)];
  };
  const first = await sendMessage(anna, boris, pairEpoch);
  disk.free = 1000;
  expect(await addAll()).toEqual([503, 503, 503, 503, 503]);
  const items = [{ sender: anna.key, id: first.id }];
  expect((await boris.get('/api/inbox')).body.items).toMatchObject(items);
  expect((await boris.post('/api/ack', { items })).status).toBe(200);
  // Without receipts nobody would say that they have received something.
  disk.free = 2 ** 26.5;
  const send = async (length?: number) => (await sendMessage(boris, anna, pairEpoch, someBox(length))).answer.status;
  expect([await send(), await send(10_000)]).toEqual([200, 503]);
  disk.free = 2 ** 40;
  expect(await addAll()).toEqual([200, 200, 200, 200, 200]);
  await server.close();
});
