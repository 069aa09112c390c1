import { expect, test } from 'vitest';
import { createGroupWire, sealGroupPayload } from '@/model/messages/groups/group-wire';
import { randomBytes } from '@/platform/random';
import { newFile, partOf } from '../../media/file.fixture';
import { groupOf, idOf, newGroupChat, newPerson } from '../groups.fixture';
import type { GroupShareJob } from './share-import';

const [anna, boris, clara] = [newPerson('Anna'), newPerson('Boris'), newPerson('Clara')];
const group = groupOf([anna, boris]);
const SEND = '/api/groups/history/send';

/** What the share sheet makes of a text or file that is shared into the group. */
async function start(data: object, kind: 'text' | 'attachment' = 'text') {
  const opened = await newGroupChat(anna, group);
  const { hub, server } = opened;
  server.answers[SEND] = () => ({ seq: 1, createdAt: 5, expiresAt: 9e12 });
  const place = { groupId: group.id, revision: 1, epoch: idOf(1), messageId: idOf(50), time: 1000 };
  const request = { ...place, kind, data: { ...data }, members: group.members };
  const wire = await createGroupWire(request, anna, randomBytes, hub.storage.digest);
  const job: GroupShareJob = {
    owner: anna.publicKey,
    id: idOf(50),
    wireId: wire.id,
    time: 1000,
    target: { kind: 'group', id: group.id, revision: 1, members: group.members },
    header: wire.payload,
    payloadKey: wire.payloadKey,
    capsules: wire.deliveries.map(({ recipient, nonce, ciphertext }) => ({ recipient, nonce, ciphertext })),
  };
  return { ...opened, job, wire, noPart: async () => undefined };
}

test('a text that another app has shared leaves once, as it was sealed there', async () => {
  const { chat, server, job, wire, noPart } = await start({ text: 'Hello' });
  const take = () => chat.importSystemShare(job, undefined, noPart);
  await Promise.all([take(), take()]);
  await expect.poll(() => chat.messages).toMatchObject([{ id: job.id, text: 'Hello', time: 1000, status: 'queued' }]);
  await take();
  expect(server.sent(SEND)).toMatchObject([{ id: wire.id, payload: wire.payload, capsules: job.capsules }]);
});

test('a file that was announced early takes the place of its announcement', async () => {
  const { meta, bytes } = await newFile('a.jpg', 900);
  const { chat, server, job, wire } = await start({ attachment: meta }, 'attachment');
  const remote = { seq: 1, groupId: group.id, wireId: wire.id, revision: 1, payloadKey: wire.payloadKey } as const;
  const own = { sender: anna.publicKey, senderEpoch: idOf(1), recipient: anna.publicKey, recipientEpoch: idOf(1) };
  const file = { bytes: 900, parts: 1, pending: true };
  await chat.commit([
    {
      ...{ id: job.id, author: anna.publicKey, senderEpoch: idOf(1), from: 'me', text: 'Фото', time: 1000 },
      ...{ status: 'queued', attachment: meta, mediaDownload: 'pending' },
      remote: { format: 2, ...remote, ...own, createdAt: 1, expiresAt: 9e12, file },
    },
  ]);
  const part = { v: 2, groupId: group.id, wireId: wire.id, index: 0, base64: partOf({ meta, bytes }, 0) };
  const sealed = sealGroupPayload(part, wire.payloadKey, randomBytes);
  await chat.importSystemShare({ ...job, progressive: 1 }, bytes, async () => sealed);
  await expect.poll(() => server.sent(SEND)).toHaveLength(1);
  expect(server.sent('/api/groups/history/files/part')).toMatchObject([{ id: wire.id, part: 0, ...sealed }]);
  await expect.poll(() => chat.messages[0]!.remote?.file).toEqual({ bytes: 900, parts: 1 });
  expect(chat.messages[0]).not.toHaveProperty('mediaDownload');
});

test.each<[what: string, change: (job: GroupShareJob) => Partial<GroupShareJob>, failure: string]>([
  ['of another profile', () => ({ owner: boris.publicKey }), 'Неверное содержимое конверта.'],
  ['for another group', ({ target }) => ({ target: { ...target, id: idOf(7) } }), 'Неверное содержимое конверта.'],
  [
    'from an earlier membership',
    ({ target }) => ({ target: { ...target, members: groupOf([boris, anna]).members } }),
    'Вы больше не участвуете',
  ],
  ['with another time', () => ({ time: 1001 }), 'Повреждённое содержимое общего чата.'],
  [
    'for people of whom one has come since',
    ({ target }) => ({ target: { ...target, members: groupOf([anna, clara]).members } }),
    'Повреждённое содержимое общего чата.',
  ],
])('a share %s is refused', async (_, change, failure) => {
  const { chat, job, noPart } = await start({ text: 'Hello' });
  await expect(chat.importSystemShare({ ...job, ...change(job) }, undefined, noPart)).rejects.toThrow(failure);
  expect(chat.messages).toEqual([]);
});
