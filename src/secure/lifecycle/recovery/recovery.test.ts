/*
 * Moves old messages, group messages and statuses from a test server into the archive and breaks
 * the move off at ever later points. Boris sends everything by hand through the server's paths,
 * using the identity built before each test, and the service then scans, lists and recovers it for
 * the other person. The main rule under test is the order: the server may forget a message only
 * after a whole copy lies here. The second test covers a message whose file was never uploaded.
 */
import { beforeEach, expect, test } from 'vitest';
import { connectedHub, type Friend } from '@/chat/personal/polling/hub.fixture';
import { digestFile, encodeMediaBase64, hex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { type PeerPacketType, seal } from '@/core/crypto/sealed-packets';
import { encryptStoryPart, wrapStory } from '@/core/crypto/story-packets';
import type { Attachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { STATUS_STORY_DURATION_MS } from '@/core/formats/special-content';
import { emptyDeviceBeforeEach, fileOf, switchedOffAfter } from '@/core/storage/media/media-device.fixture';
import { createGroupWire, sealGroupPayload } from '@/model/messages/groups/group-wire';
import { randomBytes } from '@/platform/random';
import { groupOf, newGroup } from '../../../../server/testing/test-group';
import { randomHex, type TestPerson } from '../../../../server/testing/test-person';
import { legacyRecoveryService, verifiedLegacyResolutions } from './service';

emptyDeviceBeforeEach();

let me: TestPerson;
let boris: Friend;
let identity: Identity;
let attachment: Attachment;
let bytes: Uint8Array;
/**
 * Matches the file of FILE_PART_BYTES + 5 bytes made before each test: it needs exactly two parts,
 * and the second holds 5 bytes.
 */
const parts = [0, 1];
const partOf = (index: number) => bytes.slice(index * FILE_PART_BYTES, (index + 1) * FILE_PART_BYTES);

beforeEach(async () => {
  const connected = await connectedHub(['Boris']);
  me = connected.me;
  [boris] = connected.friends as [Friend];
  // The helpers below seal as Boris, so they need his secret key, as hex.
  identity = { publicKey: boris.key, secretKey: hex(boris.person.secretKey), historyKey: '' };
  ({ attachment, bytes } = await fileOf(FILE_PART_BYTES + 5));
});

async function post(path: string, body: object): Promise<void> {
  const answer = await boris.person.post(path, body);
  // A refused request ends the setup at once; otherwise the test would fail later, at a count that
  // says nothing about the cause.
  if (answer.status !== 200) throw new Error(answer.body.error);
}

async function sendFile(epoch: string): Promise<void> {
  // One id serves the file, its header and its parts. Reading a part back demands that the id
  // sealed inside equals the id of the message.
  const id = randomHex(32);
  const sealed = (type: PeerPacketType, data: object) => {
    const packet = { v: 1, id, from: boris.key, to: me.key, mode: 'vps-relay', time: Date.now(), type } as const;
    return seal({ ...packet, data: { ...data } }, identity, randomBytes);
  };
  const file = { id, recipient: me.key, pairEpoch: epoch, bytes: bytes.length, parts: parts.length };
  const header = sealed('attachment', { attachment });
  await post('/api/files/start', { ...file, ...header });
  for (const index of parts) {
    const box = sealed('file-part', { index, base64: encodeMediaBase64(partOf(index)) });
    await post('/api/files/part', { id, part: index, ...box });
  }
  // The message goes out last, when both parts are already on the server.
  await boris.post(id, header);
}

async function sendToGroup(): Promise<void> {
  const groupId = await newGroup(boris.person, [me]);
  const { revision, members } = await groupOf(boris.person, groupId);
  // The epoch comes from the server's view of the group, so the wire is made for the membership
  // that the send request names by its revision.
  const { epoch } = members.find(({ publicKey }) => publicKey === boris.key)!;
  const kind = 'attachment';
  const message = { groupId, revision, epoch, kind, messageId: randomHex(32), time: Date.now(), members } as const;
  const wire = await createGroupWire({ ...message, data: { attachment } }, identity, randomBytes, digestFile);
  const { id, payload, payloadKey } = wire;
  const file = { bytes: bytes.length, parts: parts.length };
  await post('/api/groups/history/files/start', { groupId, revision, id, ...file });
  for (const index of parts) {
    // These three fields, v, groupId and wireId, are what readPart compares before it accepts a
    // group part.
    const part = { v: 2, groupId, wireId: id, index, base64: encodeMediaBase64(partOf(index)) };
    const box = sealGroupPayload(part, payloadKey, randomBytes);
    await post('/api/groups/history/files/part', { groupId, id, part: index, ...box });
  }
  // The deliveries carry an epoch that is taken off before they are sent as capsules.
  const capsules = wire.deliveries.map(({ epoch: _epoch, ...capsule }) => capsule);
  await post('/api/groups/history/send', { groupId, revision, id, kind, payload, capsules, file });
}

async function publishStatus(): Promise<void> {
  // One key seals both parts. It reaches the recipients only inside the story wrapped for each of
  // them, Boris himself included.
  const key = randomHex(64);
  const createdAt = Date.now();
  const story = { id: randomHex(32), createdAt, expiresAt: createdAt + STATUS_STORY_DURATION_MS };
  // Only the description becomes that of a video; size and digest stay those of the attachment, so
  // the same bytes can be compared at the end.
  const meta = { ...attachment, name: 'a.mp4', mime: 'video/mp4', kind: 'video' } as const;
  const recipients = [me.key, boris.key].map(peer => ({
    peer,
    ...wrapStory({ story, meta, key }, identity, peer, randomBytes),
  }));
  await post('/api/stories/files/start', { ...story, bytes: bytes.length, parts: parts.length, recipients });
  for (const index of parts) {
    await post('/api/stories/files/part', {
      id: story.id,
      part: index,
      ...encryptStoryPart(partOf(index), key, randomBytes),
    });
  }
  // Commit follows the upload of both parts.
  await post('/api/stories/commit', { id: story.id });
}

test('what waits on the server moves here whole, and only then goes there, however often the app is killed', async () => {
  const owner = me.key;
  await boris.write('Hello');
  await boris.send('receipt', { ids: [], stage: 'read' });
  await sendFile((boris as unknown as { pairEpoch: string }).pairEpoch);
  await sendToGroup();
  await publishStatus();
  const service = legacyRecoveryService(owner);
  // Counts personal and group messages only, so moving the status doesn't change this number.
  const waiting = async () =>
    (await me.get('/api/inbox')).body.items.length + (await me.get('/api/groups/history/inbox')).body.items.length;

  // The four messages are the greeting, the receipt, the file and the group message. The second
  // scan finds the same because scanning takes nothing off the server, and the list below shows
  // that it adds no duplicates.
  for (let time = 0; time < 2; time++) expect(await service.scan(owner)).toEqual({ messages: 4, stories: 1 });
  const items = await service.items(owner);
  // A message that can't be read would show its error text here in place of its kind.
  expect(items.map(({ kind, error }) => error ?? kind)).toEqual(['message', 'message', 'message', 'message', 'story']);
  // Messages are listed in the order they were sent, with stories after them, so the file is at 2
  // and the status at 4.
  const [file, status] = [items[2]!, items[4]!];
  let landed = 0;
  while (!(await switchedOffAfter(landed, () => service.recover(owner, file)))) {
    const isWhole = (await service.archive.list(owner)).some(({ ready }) => ready);
    // As long as no archive row is ready, all four must still wait. Once one is ready, the server
    // may or may not have heard of it yet, so nothing is demanded.
    if (!isWhole) expect(await waiting()).toBe(4);
    landed++;
  }
  // Four messages less the moved file.
  expect(await waiting()).toBe(3);
  for (landed = 0; !(await switchedOffAfter(landed, () => service.recover(owner, status))); landed++);
  for (const item of items) if (item !== file && item !== status) await service.recover(owner, item);
  expect(await waiting()).toBe(0);

  const moved = await service.items(owner);
  // The order is now that of moving: file, status, greeting, receipt, group message. There are
  // five entries and not ten, because items leaves out kept copies that have an archive entry.
  expect(moved.map(({ label }) => label)).toEqual([
    'Старое сообщение',
    'Старая история',
    'Hello',
    'Служебная запись — не выполняется',
    'Старое сообщение',
  ]);
  expect(moved.some(({ needsAcknowledgement }) => needsAcknowledgement)).toBe(false);
  const files = await Promise.all(moved.map(async ({ token }) => (await service.read(owner, token!)).bytes));
  // The greeting and the receipt have no file, so reading them gives no bytes. The other three
  // return the file that was sent, whole.
  expect(files.map(file => file && hex(file) === hex(bytes))).toEqual([true, true, undefined, undefined, true]);
  expect(await verifiedLegacyResolutions(owner)).toMatchObject({ pending: 0, cancelledKeys: [] });
});

test('a message whose file nobody has any more moves without it, also when half of that was here', async () => {
  // Only the header is sent and no part is uploaded, so fetching the file ends in 404.
  await boris.send('attachment', { attachment });
  const service = legacyRecoveryService(me.key);
  await service.scan(me.key);
  const [item] = await service.items(me.key);
  await expect(service.recover(me.key, item!)).rejects.toMatchObject({ status: 404 });
  // The failed attempt leaves an archive row without a manifest, which counts as pending.
  expect(await verifiedLegacyResolutions(me.key)).toMatchObject({ pending: 1 });
  for (let landed = 0; !(await switchedOffAfter(landed, () => service.recoverWithoutFile(me.key, item!))); landed++);
  // The half-made row has to be gone: nothing is pending, and the one manifest lists no parts.
  expect(await verifiedLegacyResolutions(me.key)).toMatchObject({ pending: 0, manifests: [{ parts: [] }] });
  expect((await me.get('/api/inbox')).body.items).toEqual([]);
});
