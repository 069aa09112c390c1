import { expect, onTestFinished, test, vi } from 'vitest';
import { hearServerTime } from '@/basics/shared-time';
import type { GroupMessage } from '@/model/messages/message-records';
import { groupOf, idOf, messageOf, newGroupChat, newHub, newPerson, refusal } from '../groups.fixture';
import type { GroupPacket } from '../sending/wire-records';

const [anna, boris, clara] = [newPerson('Anna'), newPerson('Boris'), newPerson('Clara')];
const group = groupOf([anna, boris, clara]);
const SEND = '/api/groups/history/send';

const remote = (seq: number, author = boris, epoch = 2): GroupMessage['remote'] => ({
  ...{ format: 2, seq, groupId: group.id, wireId: idOf(1000 + seq), revision: 1 },
  ...{ sender: author.publicKey, senderEpoch: idOf(epoch), recipient: anna.publicKey, recipientEpoch: idOf(1) },
  ...{ createdAt: 1, expiresAt: 9e12, payloadKey: 'ab'.repeat(32) },
});
const from = (number: number, author = boris, more: Partial<GroupMessage> = {}) =>
  messageOf(number, author, author === boris ? 2 : 3, more);
const own = (number: number, more: Partial<GroupMessage> = {}) =>
  messageOf(number, anna, 1, { from: 'me', status: 'queued', remote: remote(number, anna, 1), ...more });

test('reading tells each author once, in receipts of at most 100, and the server', async () => {
  const { chat, server } = await newGroupChat(anna, group);
  const packets = vi.spyOn(chat, 'packetWire');
  const attachment = {
    name: 'a',
    mime: 'image/png',
    bytes: 1,
    parts: 1,
    digest: 'd'.repeat(64),
    kind: 'image',
  } as const;
  const photo = { attachment: { ...attachment, delivery: { v: 1 as const } }, mediaDownload: 'pending' as const };
  await chat.commit([
    ...Array.from({ length: 250 }, (_, at) =>
      from(at + 1, boris, { remote: remote(at + 1), ...(at === 249 && photo) }),
    ),
    from(500, clara),
  ]);
  const ids = [...chat.messages].map(({ id }) => id);
  await Promise.all([chat.markRead(ids), chat.markRead(ids)]);
  const said = packets.mock.calls.map(([, first, , data]) => [first, (data.ids as []).length, data.previewIds]);
  expect(said).toEqual([
    [idOf(1), 100, undefined],
    [idOf(101), 100, undefined],
    [idOf(201), 50, [idOf(250)]],
    [idOf(500), 1, undefined],
  ]);
  expect([chat.unread, chat.controls.length, server.sent(SEND).length]).toEqual([0, 0, 4]);
  const told = () => server.sent('/api/groups/history/read').map(body => (body as { items: [] }).items.length);
  expect(told()).toEqual([100, 100, 49]);
  // Of the photo only the card had come.
  const { mediaDownload: _, ...whole } = chat.messages.find(({ attachment }) => attachment)!;
  await chat.change(record => ({
    ...record,
    messages: record.messages.map(each => (each.id === whole.id ? whole : each)),
  }));
  await chat.reads.flushReadMarkers();
  expect(told().at(-1)).toBe(1);

  const writes = chat.stored;
  await chat.reads.markSeen(new Set([`${boris.publicKey}:${idOf(1)}`]));
  expect(chat.stored).toBe(writes);
});

test('others see when somebody has read by the time that all phones share', async () => {
  const now = Date.now();
  const { chat } = await newGroupChat(anna, group);
  const packets = vi.spyOn(chat, 'packetWire');
  await chat.commit([from(1)]);
  hearServerTime(now + 3_600_000, now);
  onTestFinished(() => hearServerTime(now, now));
  await chat.markRead([idOf(1)]);
  expect(packets.mock.calls[0]![2]).toBeGreaterThanOrEqual(now + 3_600_000);
});

test('a refused control holds up no other, and one for members of before is sealed anew', async () => {
  const { chat, server } = await newGroupChat(anna, group);
  await chat.commit([from(1), from(2, clara), from(3)]);
  server.answers[SEND] = () => Promise.reject(refusal(500));
  for (const [message, emoji] of [
    [from(1), '👍'],
    [from(2, clara), '❤️'],
    [from(3), '🙏'],
  ] as const) {
    await expect(chat.react(message, emoji)).rejects.toThrow();
  }
  expect(chat.controls.map(({ messageId }) => messageId)).toEqual([idOf(1), idOf(2), idOf(3)]);
  const gone = { targetAuthor: idOf(9).repeat(2), ids: [idOf(8)], stage: 'read' };
  const ofGone = (await chat.packetWire('receipt', idOf(8), 1, gone)) as (typeof chat.controls)[number];
  await chat.commit([], [ofGone]);

  const [refused, stale] = chat.controls;
  const taken: string[][] = [];
  server.answers[SEND] = ({ body }) => {
    const { id, capsules } = body as { id: string; capsules: { recipient: string }[] };
    if (id === refused!.id) throw refusal(400);
    if (id === stale!.id || id === ofGone.id) throw refusal(409);
    taken.push(capsules.map(({ recipient }) => recipient));
    return {};
  };
  await chat.waitingChanges.flushControls();
  // What was read of somebody who has left is still news for the own devices.
  expect(taken).toEqual([expect.any(Array), expect.any(Array), [anna.publicKey]]);
  expect(chat.controls).toEqual([refused]);
});

test('an own reaction shows at once, is later than the one before it, and goes when it is refused', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { chat } = await newGroupChat(anna, group);
  await chat.commit([from(1)]);
  const shown = () => chat.presentedMessages[0]!.groupReactions?.[anna.publicKey]?.emoji;
  const first = chat.react(from(1), '👍');
  expect(shown()).toBe('👍');
  await first;
  const { time } = chat.messages[0]!.groupReactions![anna.publicKey]!;
  await chat.react(from(1), '');
  expect(chat.messages[0]!.groupReactions![anna.publicKey]).toMatchObject({ emoji: '', time: time + 1 });
  vi.useRealTimers();

  vi.spyOn(chat, 'packetWire').mockRejectedValueOnce(new Error('No'));
  await expect(chat.react(from(1), '🙏')).rejects.toThrow('No');
  expect(shown()).toBe('');
  await expect(chat.react(from(9), '🙏')).rejects.toThrow('Неверная реакция.');
  await expect(chat.react(from(1), '🍏' as never)).rejects.toThrow('Неверная реакция.');
});

test('a reaction that is stored while the last receipt leaves is sent, too', async () => {
  const { chat, server } = await newGroupChat(anna, group);
  await chat.commit([from(1)]);
  const read = { targetAuthor: boris.publicKey, ids: [idOf(1)], stage: 'read' };
  await chat.commit([], [(await chat.packetWire('receipt', idOf(1), 1, read)) as (typeof chat.controls)[number]]);
  const store = chat.change.bind(chat);
  let answer = () => {};
  server.answers[SEND] = () => new Promise<void>(resolve => (answer = resolve));
  const flushed = chat.waitingChanges.flushControls();
  await vi.waitFor(() => expect(server.sent(SEND)).toHaveLength(1));
  server.answers[SEND] = () => ({});
  vi.spyOn(chat, 'change').mockImplementationOnce(async (...given) => {
    answer();
    await new Promise(resolve => setTimeout(resolve, 20));
    await store(...given);
  });
  await Promise.all([chat.react(from(1), '👍'), flushed]);
  expect([server.sent(SEND).length, chat.controls]).toEqual([2, []]);
});

test('nobody waits for the receipts of whoever has left, also where the server knows nothing of a message any more', async () => {
  const { hub, chat, server } = await newGroupChat(anna, group);
  server.answers['/api/groups/history/status'] = () => ({ epoch: idOf(1), serverTime: 77, items: [] });
  const [recipients, byBoris] = [[boris, clara].map(({ publicKey }) => publicKey), [boris.publicKey]];
  await chat.commit([
    own(1, { recipients, deliveredTo: byBoris }),
    own(2, { recipients, deliveredTo: recipients, readBy: byBoris, status: 'delivered' }),
    own(3, { recipients }),
  ]);
  const seen = () => chat.messages.map(({ status, readAt }) => [status, readAt !== undefined]);
  await chat.reads.syncReadStatus();
  expect(seen()).toEqual([
    ['queued', false],
    ['delivered', false],
    ['queued', false],
  ]);
  server.groups = [{ ...group, revision: 2, members: group.members.slice(0, 2) }];
  await hub.syncGroups();
  await chat.reads.syncReadStatus();
  expect(seen()).toEqual([
    ['delivered', false],
    ['delivered', true],
    ['queued', false],
  ]);
});

test('who has read own messages is asked in rounds, and only a sound answer counts', async () => {
  const { chat, server } = await newGroupChat(anna, group);
  const asked: string[][] = [];
  let answer = {};
  server.answers['/api/groups/history/status'] = ({ body }) => {
    const items = (body as { items: { sender: string; id: string }[] }).items;
    asked.push(items.map(({ id }) => id));
    const read = { readStateKnown: true, allRead: false, recipientCount: 2, readCount: 1 };
    return {
      epoch: idOf(1),
      serverTime: 77,
      items: items.map((item, at) => ({ ...item, author: item.sender, ...read, ...(at === 0 && answer) })),
    };
  };
  await chat.commit(Array.from({ length: 250 }, (_, at) => own(at + 1)));
  for (let round = 0; round < 4; round++) await chat.reads.syncReadStatus();
  const newest = (at: number) => idOf(1000 + 250 - at);
  expect(asked.map(ids => [ids.length, ids[0], ids.at(-1)])).toEqual([
    [100, newest(0), newest(99)],
    [100, newest(100), newest(199)],
    [100, newest(200), newest(49)],
    [100, newest(50), newest(149)],
  ]);
  answer = { allRead: true };
  await expect(chat.reads.syncReadStatus()).rejects.toThrow('Неверный статус прочтения сообщений.');
  answer = { allRead: true, readCount: 2 };
  await chat.reads.syncReadStatus();
  const read = chat.messages.filter(({ readAt }) => readAt);
  expect(read).toMatchObject([{ id: idOf(100), status: 'delivered', readAt: 77 }]);
});

test('over a slow network the queue gets shorter, however often the app is ended', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { hub, chat, server } = await newGroupChat(anna, group);
  const queue: (typeof chat.controls)[number][] = [];
  for (const number of [1, 2, 3, 4]) {
    const read = { targetAuthor: boris.publicKey, ids: [idOf(number)], stage: 'read' };
    queue.push((await chat.packetWire('receipt', idOf(number), 1, read)) as (typeof queue)[number]);
  }
  await chat.commit([], queue);
  server.answers[SEND] = ({ body }) => {
    if ((body as GroupPacket).id === queue[3]!.id) hub.close();
    vi.advanceTimersByTime(5000);
    return {};
  };
  await expect(chat.waitingChanges.flushControls()).rejects.toThrow();
  server.answers[SEND] = () => Promise.reject(refusal(500));
  const next = await newHub(hub.api);
  await next.initialize();
  expect(next.conversations.get(group.id)!.controls).toEqual(queue.slice(3));
});
