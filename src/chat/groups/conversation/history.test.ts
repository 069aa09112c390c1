import { expect, test, vi } from 'vitest';
import { device, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { encodeChallenge } from '@/model/activities/challenge/packet';
import { createChallengePlan } from '@/model/activities/challenge/steps';
import { encodeExperiment } from '@/model/activities/experiment/packet';
import { createExperiment } from '@/model/activities/experiment/steps';
import { deleteGroupMessage } from '@/model/messages/groups/group-messages';
import type { GroupMessage } from '@/model/messages/message-records';
import { secureChatEndpoint } from '@/secure/protocol/chat/endpoints';
import { groupOf, idOf, messageOf, newGroupChat, newHub, newPerson, type Person } from '../groups.fixture';
import { mediaPrefix } from '../sending/blob-space';
import { waitingWireKey } from '../sending/waiting-wires';
import type { GroupConversation } from './group-conversation';
import type { GroupHistoryRecord } from './history-record';

const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
const group = groupOf([anna, boris]);

const remote = (seq: number): GroupMessage['remote'] => ({
  ...{ format: 2, seq, groupId: group.id, wireId: idOf(1000 + seq), revision: 1 },
  ...{ sender: boris.publicKey, senderEpoch: idOf(2), recipient: anna.publicKey, recipientEpoch: idOf(1) },
  ...{ createdAt: 1, expiresAt: 9e12, payloadKey: 'ab'.repeat(32) },
});
const text = (number: number, more: Partial<GroupMessage> = {}) => messageOf(number, boris, 2, more);
const control = (number: number) => ({ id: idOf(number), kind: 'receipt', senderEpoch: idOf(1), data: {} }) as never;

test('a change keeps the messages that it does not touch, and writes only news', async () => {
  const changed = vi.fn();
  const { chat } = await newGroupChat(anna, group, { changed });
  await chat.commit(Array.from({ length: 200 }, (_, number) => text(number + 1)));
  const before = chat.messages;
  changed.mockClear();
  await chat.commit([text(201), text(7, { readAt: 5 })], [control(1), control(1)]);
  expect(chat.messages).toHaveLength(201);
  expect(chat.messages.filter((message, place) => message !== before[place]).map(({ id }) => id)).toEqual([
    idOf(7),
    idOf(201),
  ]);
  expect(changed).toHaveBeenCalledOnce();
  const disk = new Map(device.disk);
  await chat.commit([text(201)], [control(1)]);
  await chat.change(record => ({ ...record, messages: [...record.messages] }));
  expect(new Map(device.disk)).toEqual(disk);
});

test('screens hear of a cleared chat before its files go, and nobody looks for those of texts', async () => {
  const steps: string[] = [];
  const { hub, chat } = await newGroupChat(anna, group, { changed: () => steps.push('shown') });
  await chat.commit([text(1), text(2, { voice: { mime: 'audio/mp4', duration: 1, bytes: 3 } }), text(3)]);
  vi.spyOn(hub.storage, 'invalidatePreparedMedia').mockImplementation(async (_, { id }) => void steps.push(id));
  steps.length = 0;
  await chat.commit(chat.messages.map(message => deleteGroupMessage(message)));
  expect(steps).toEqual(['shown', idOf(2)]);
});

test.each<[string, Partial<GroupHistoryRecord>]>([
  ['Очередь подтверждений общего чата заполнена.', { controls: Array.from({ length: 2001 }, (_, id) => control(id)) }],
  ['История общего чата повреждена.', { secureHidden: Array(2).fill({ sender: boris.publicKey, id: idOf(1) }) }],
  ['История общего чата повреждена.', { deletionCursor: -1 }],
  ['Неверное имя участника.', { messages: [text(1, { authorName: 'x'.repeat(81) })] }],
])('what could not be read again is refused: %s', async (failure, news) => {
  const { chat } = await newGroupChat(anna, group);
  await chat.commit([text(9)]);
  await expect(chat.change(record => ({ ...record, ...news }))).rejects.toThrow(failure);
  await chat.commit([text(10)]);
  expect(chat.messages.map(({ id }) => id)).toEqual([idOf(9), idOf(10)]);
});

const marker = {
  seq: 1,
  sender: boris.publicKey,
  id: idOf(1005),
  scope: 'all',
  deleteLocal: true,
  createdAt: 1,
} as const;
const cursor = {
  initialized: true,
  after: 9,
  before: 1,
  hasOlder: false,
  visibilityRevision: 1,
  cutoff: 0,
  hiddenIds: [],
};
test.each<[string, Partial<GroupHistoryRecord>, Partial<GroupMessage>]>([
  ['hidden up to here', { history: { ...cursor, cutoff: 5 } }, { deleted: true }],
  ['hidden below', { history: { ...cursor, cutoff: 4 } }, { text: 'Text 1' }],
  [
    'hidden by name',
    { history: { ...cursor, hiddenIds: [{ sender: boris.publicKey, id: idOf(1005) }] } },
    { deleted: true },
  ],
  [
    'deleted at the server',
    { deletions: [{ ...marker, deleteLocal: false }] },
    { serverDeleted: true, text: 'Text 1' },
  ],
  ['deleted', { deletions: [marker] }, { serverDeleted: true, deleted: true }],
  ['cleared here', { secureHidden: [{ sender: boris.publicKey, id: idOf(1) }] }, { deleted: true }],
])('a message that was %s stays so, whoever brings it again', async (_name, fences, expected) => {
  const { chat } = await newGroupChat(anna, group);
  await chat.commit([text(1, { remote: remote(5) }), text(2)]);
  await chat.change(record => ({ ...record, ...fences }));
  const check = () => expect(chat.messages).toMatchObject([expected, { text: 'Text 2' }]);
  check();
  await chat.change(record => ({ ...record, messages: [text(1, { remote: remote(5) }), record.messages[1]!] }));
  check();
  expect(JSON.stringify([...device.disk.values()]).includes('Text 1')).toBe(!expected.deleted);
});

test('what a stored history hides goes with the next change, whoever has stored it', async () => {
  const { hub, server, chat } = await newGroupChat(anna, group);
  await chat.commit([text(1, { remote: remote(5) }), text(2)]);
  hub.close();
  const hiding = JSON.stringify({ ...cursor, cutoff: 5 });
  device.disk.set(chat.historyKey, device.disk.get(chat.historyKey)!.replace(/(?<="history":){.*?}/, hiding));
  const next = await newHub(server.client);
  await next.initialize();
  const reopened = next.conversations.get(group.id)!;
  await reopened.commit([]);
  expect(reopened.messages).toMatchObject([{ deleted: true }, { text: 'Text 2' }]);
  expect(JSON.stringify([...device.disk.values()])).not.toContain('Text 1');
});

test('two hubs of one profile see what the other stores', async () => {
  const { hub, server, chat } = await newGroupChat(anna, group);
  await chat.commit([text(1)]);
  const backup = await newHub(server.client);
  await backup.initialize();
  const other = backup.conversations.get(group.id)!;
  await other.commit([text(2)]);
  await chat.commit([text(3)]);
  await other.setMuted(true);
  await hub.refresh();
  expect(chat.messages).toHaveLength(3);
  expect(chat.muted).toBe(true);
  expect(hub.groups[0]!.muted).toBe(true);
});

test('a damaged history stays as it is, and stops no other group', async () => {
  const other = groupOf([anna, boris], { id: idOf(200) });
  const { hub, server, chat } = await newGroupChat(anna, group);
  await chat.commit([text(1)]);
  hub.close();
  const stored = device.disk.get(chat.historyKey)!;
  device.disk.set(chat.historyKey, stored.replace('"from":"peer"', '"from":"stranger"'));
  const damaged = device.disk.get(chat.historyKey);
  server.groups = [group, other];
  const waiting = { groupId: group.id, sender: boris.publicKey, id: idOf(1002) };
  const row = { ...waiting, recipientEpoch: idOf(1), revision: 1 };
  server.answers['/api/groups/history/delivery-snapshot'] = () => ({ items: [row], deletions: [] });

  const next = await newHub(server.client);
  await next.initialize();
  // It waits in the server's history, and not where it would take the place of others.
  expect(server.sent('/api/groups/history/ack')).toEqual([{ items: [{ ...waiting, headerOnly: true }] }]);
  delete server.answers['/api/groups/history/delivery-snapshot'];
  const open = (id: string) => next.conversations.get(id) as GroupConversation;
  const takesSecure = (id: string) => secureChatEndpoint(anna.publicKey, { kind: 'group', groupId: id }) !== undefined;
  expect(open(group.id).error).not.toBe('');
  expect(next.error).toBe(open(group.id).error);
  expect([takesSecure(group.id), takesSecure(other.id)]).toEqual([false, true]);
  await open(other.id).commit([text(2)]);
  await expect(open(group.id).commit([text(3)])).rejects.toThrow();
  expect(device.disk.get(chat.historyKey)).toBe(damaged);

  const { groupStorage } = await import('../storage/group-storage');
  await groupStorage.change(chat.historyKey, () => stored);
  await next.refresh();
  expect(open(group.id)).toMatchObject({ error: '', messages: [{ text: 'Text 1' }] });
  expect([next.error, takesSecure(group.id)]).toEqual(['', true]);
});

test('unread is what somebody else wrote and nobody saw; in a discussion of a card nothing is', async () => {
  const { chat } = await newGroupChat(anna, group);
  const own = { author: anna.publicKey, senderEpoch: idOf(1), from: 'me' } as const;
  await chat.commit([
    text(1),
    text(2, { readAt: 1 }),
    text(3, { localSeenAt: 1 }),
    text(4, { deleted: true, text: '' }),
    text(5, own),
  ]);
  expect(chat.unread).toBe(1);
  await chat.commit([text(6)]);
  expect(chat.unread).toBe(2);
  chat.summary = {
    ...chat.summary,
    purpose: { kind: 'together', tool: 'point', cardId: idOf(1), creator: anna.publicKey },
  };
  expect([chat.unread, chat.isSilentActivity(chat.messages[0]!)]).toEqual([0, true]);
});

test('the room of an event is a chat as soon as something stands there to which no card leads', async () => {
  const purpose = { kind: 'together', tool: 'surprise', cardId: idOf(1), creator: anna.publicKey } as const;
  const { chat } = await newGroupChat(anna, groupOf([anna, boris], { purpose }));
  const people = [anna, boris];
  const plan = (by: Person) =>
    encodeExperiment(createExperiment('surprise', 'Picnic', '', ['Tea'], people, by.publicKey));
  const own = { author: anna.publicKey, senderEpoch: idOf(1), from: 'me' } as const;
  await chat.commit([text(1, { ...own, text: plan(anna) })]);
  expect(chat.isTalk()).toBe(false);
  const caption = encodeChallenge(
    createChallengePlan({
      ...{ groupId: group.id, title: 'Smile', description: 'Show it', mode: 'free', owner: boris.publicKey },
      participants: [boris.publicKey, anna.publicKey],
    }),
  );
  const photo = {
    name: 'a.jpg',
    mime: 'image/jpeg',
    bytes: 9,
    parts: 1,
    digest: 'a'.repeat(64),
    kind: 'image',
  } as const;
  for (const other of [{ text: 'Hello' }, { text: plan(boris) }, { text: 'Фото', attachment: { ...photo, caption } }]) {
    await chat.commit([text(2, other)]);
    expect(chat.isTalk()).toBe(true);
    await chat.change(record => ({ ...record, messages: record.messages.slice(0, 1) }));
  }
});

test('a secure group that is being left can be read, and nothing more', async () => {
  const { chat } = await newGroupChat(anna, group);
  await chat.commit([text(1)]);
  const { secureConversationId } = await import('@/secure/protocol/trust/chat-context');
  const lifecycle = { room: secureConversationId({ kind: 'group', groupId: group.id }), state: 'leaving' } as const;
  chat.summary = { ...chat.summary, secureLifecycle: lifecycle };
  await expect(chat.reconcileLifecycle({ ...lifecycle, room: 'a'.repeat(64) })).rejects.toThrow('Неверный контекст');
  await chat.reconcileLifecycle(lifecycle);
  expect(() => chat.assertOpen()).not.toThrow();
  expect(() => chat.assertSending()).toThrow('доступен для чтения');
  expect((await chat.storedRecord()).secureLifecycle).toEqual(lifecycle);
  chat.summary = { ...groupOf([anna, boris]), state: 'left' };
  expect(() => chat.assertOpen()).toThrow('Вы больше не участвуете');
});

test('what an earlier membership left in the history goes at the next start, with its files, wherever the app is killed', async () => {
  for (let landed = 0, wasKilled = true; wasKilled; landed++) {
    const { hub, server, chat } = await newGroupChat(anna, group);
    const own = text(1, { author: anna.publicKey, from: 'me', senderEpoch: idOf(8) });
    await chat.commit([own, text(2)]);
    expect(chat.messages).toMatchObject([{ text: 'Text 2' }]);
    await hub.storage.blobSet(`${mediaPrefix(chat, own)}part:0`, 'A file');
    await hub.storage.blobSet(waitingWireKey(chat, own.id), 'A sealed text');
    hub.close();
    const start = async () => {
      const next = await newHub(server.client);
      await next.initialize();
      return next;
    };
    const tries = await withFailingWrite(landed, 'killed', async () => (await start()).close());
    wasKilled = tries > landed;
    const next = await start();
    expect((await next.conversations.get(group.id)!.storedRecord()).messages).toMatchObject([{ text: 'Text 2' }]);
    expect([...device.blobs.values()].join()).not.toMatch(/A file|A sealed text/);
  }
});
