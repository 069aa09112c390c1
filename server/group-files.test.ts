import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import {
  decodeFilePartBinaryBatchRead,
  encodeFilePartBinary,
  GROUP_FILE_PART_UPLOAD_TYPE,
} from '@/core/formats/file-part-batch';
import { type RunningServer, startServer } from './start';
import { changeGroup, groupOf, inboxOf, join, newGroup, sealForGroup, sendToGroup } from './testing/test-group';
import { connect, randomHex, registeredPerson, someBox, type TestPerson } from './testing/test-person';

let server: RunningServer;
let anna: TestPerson;
let boris: TestPerson;
let vera: TestPerson;
let groupId: string;
beforeAll(async () => {
  server = await startServer({ development: true, log: () => {} });
  [anna, boris, vera] = await Promise.all([
    registeredPerson('anna', server),
    registeredPerson('boris', server),
    registeredPerson('vera', server),
  ]);
  await Promise.all([connect(anna, boris), connect(anna, vera)]);
});
beforeEach(async () => {
  groupId = await newGroup(anna, [boris]);
});
afterAll(() => server.close());

const bytes = 4 * 262_144 - 5;
const file = { bytes, parts: 4 };
const newParts = () => [0, 1, 2, 3].map(part => ({ part, ...someBox(262_200) }));

async function newMessage() {
  const message = { ...(await sealForGroup(anna, groupId, 'A film', { kind: 'attachment' })), file };
  const { id, revision } = message;
  const start = (more = {}) =>
    anna.post('/api/groups/history/files/start', { groupId, revision, id, ...file, ...more });
  const upload = async (parts: ReturnType<typeof newParts>) => {
    const answer = await anna.request(`/api/groups/history/files/parts?groupId=${groupId}`, {
      method: 'POST',
      headers: { 'Content-Type': GROUP_FILE_PART_UPLOAD_TYPE },
      body: encodeFilePartBinary(id, parts, 4),
    });
    return answer.json();
  };
  const send = (more = {}) => anna.post('/api/groups/history/send', { ...message, ...more });
  const read = async (reader: TestPerson, path: string, more = '') => {
    const { members } = await groupOf(reader, groupId);
    const epoch = members.find(({ publicKey }) => publicKey === reader.key)?.epoch ?? randomHex(32);
    const query = `groupId=${groupId}&epoch=${epoch}&sender=${anna.key}&id=${id}${more}`;
    return reader.request(`/api/groups/history/files/${path}?${query}`);
  };
  const statusFor = async (reader: TestPerson) => (await read(reader, 'status', '&includeParts=1')).json();
  return { id, start, upload, send, read, statusFor };
}

it('a file is uploaded once, announced while it comes, and read by those who have its message', async () => {
  const { id, start, upload, send, read, statusFor } = await newMessage();
  const parts = newParts();
  expect((await start()).body).toMatchObject({ committed: false, uploaded: [], groupFilePartUpload4: 1 });
  expect((await send()).status).toBe(409);
  expect(await upload([parts[2]!, parts[0]!])).toEqual({ ok: true, uploaded: [2, 0] });
  expect((await send({ early: true })).status).toBe(200);
  expect((await inboxOf(boris)).find((item: { id: string }) => item.id === id).file).toEqual({
    ...file,
    pending: true,
  });
  expect(await statusFor(boris)).toEqual({ ready: false, uploaded: [0, 2] });
  expect((await read(boris, 'part', '&part=1')).status).toBe(425);
  await boris.post('/api/groups/history/ack', { items: [{ groupId, sender: anna.key, id, headerOnly: true }] });
  expect(await inboxOf(boris)).not.toContainEqual(expect.objectContaining({ id }));

  // Somebody comes meanwhile: the upload goes on all the same, and isn't for them.
  await changeGroup(anna, groupId, 'members/add', { members: [vera.key] });
  await join(vera, groupId);
  expect((await start()).body.uploaded).toEqual([0, 2]);
  await upload([parts[1]!, parts[3]!]);
  expect((await start()).body.committed).toBe(true);
  expect((await send()).body.delivered).toBeUndefined();
  expect(await statusFor(boris)).toMatchObject({ ready: true });
  const both = new Uint8Array(await (await read(boris, 'parts', '&parts=3,1')).arrayBuffer());
  const hex = decodeFilePartBinaryBatchRead(both, id, [3, 1]).map(part => Buffer.from(part.ciphertext).toString('hex'));
  expect(hex).toEqual([parts[3]!.ciphertext, parts[1]!.ciphertext]);
  expect((await read(vera, 'part', '&part=1')).status).toBe(410);
  await changeGroup(anna, groupId, 'members/remove', { publicKey: vera.key });

  await boris.post('/api/groups/history/ack', { items: [{ groupId, sender: anna.key, id }] });
  expect((await send()).body.delivered).toBe(true);
  const { epoch } = (await groupOf(anna, groupId)).members[0]!;
  const items = [{ sender: anna.key, id }];
  await anna.post('/api/groups/history/delete', { requestId: randomHex(32), groupId, epoch, scope: 'all', items });
  expect((await read(boris, 'status')).status).toBe(410);
  expect((await start()).status).toBe(410);
});

it('whoever deletes a message while its file is uploaded leaves nobody waiting for the rest', async () => {
  const { id, start, upload, send, statusFor } = await newMessage();
  await start();
  await upload(newParts().slice(0, 2));
  await send({ early: true });
  const items = [{ sender: anna.key, id }];
  const epochOf = async (person: TestPerson) =>
    (await groupOf(person, groupId)).members.find(({ publicKey }) => publicKey === person.key)!.epoch;
  await boris.post('/api/groups/history/read', { groupId, epoch: await epochOf(boris), items });
  const epoch = await epochOf(anna);
  await anna.post('/api/groups/history/delete', { requestId: randomHex(32), groupId, epoch, scope: 'me', items });
  expect(await inboxOf(boris)).toEqual([]);
  expect((await statusFor(boris)).ready).toBeUndefined();
  const log = await boris.get(`/api/groups/history/deletions?groupId=${groupId}`);
  expect(log.body.items).toMatchObject([{ id, scope: 'all' }]);
  expect((await start()).status).toBe(410);
});

it('a text that everybody has read gets no file by which its author could take it back', async () => {
  const { id, revision } = await sendToGroup(anna, groupId, 'A threat');
  const start = { groupId, revision, id, ...file };
  expect((await anna.post('/api/groups/history/files/start', start)).status).toBe(410);
  expect((await anna.post('/api/groups/history/files/start', { ...start, stream: 'reserve' })).status).toBe(410);
});

it('a video that is still being compressed reserves its room, and says its size last', async () => {
  const { start, upload, send } = await newMessage();
  const parts = newParts();
  const most = { bytes: 10 * 262_144, parts: 10, mediaKind: 'video' };
  expect((await start({ ...most, stream: 'reserve' })).body).toEqual({
    groupVideoStream: 1,
    groupFilePartUpload4: 1,
    committed: false,
    uploaded: [],
  });
  await upload(parts.slice(0, 3));
  expect((await start({ mediaKind: 'video', stream: 'finish' })).status).toBe(200);
  expect((await start({ mediaKind: 'video' })).body).toMatchObject({ committed: false, uploaded: [0, 1, 2] });
  await upload(parts.slice(3));
  expect((await send()).status).toBe(200);
  await start({ ...most, stream: 'discard' });
  expect((await start()).body.committed).toBe(true);

  const given = await newMessage();
  await given.start({ ...most, stream: 'reserve' });
  await given.start({ ...most, stream: 'discard' });
  expect((await given.send()).status).toBe(409);
});

it('a file whose author leaves half-way is gone, and a whole one stays', async () => {
  const [whole, half] = [await newMessage(), await newMessage()];
  for (const { start, upload, send } of [whole, half]) {
    await start();
    await upload(newParts().slice(0, 2));
    await send({ early: true });
  }
  await whole.upload(newParts().slice(2));
  expect([(await whole.read(boris, 'status')).status, (await half.read(boris, 'status')).status]).toEqual([200, 200]);
  await changeGroup(anna, groupId, 'leave');
  expect([(await whole.read(boris, 'status')).status, (await half.read(boris, 'status')).status]).toEqual([200, 410]);
});
