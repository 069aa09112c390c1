/*
 * Checks how a hub takes in waiting rows and brings its chats up to date, against a scripted
 * server. `hubWith` starts a hub and replaces the step in which a chat reads a batch, so that the
 * tests see which rows reach a chat, how they were grouped and what is acknowledged. Much of it is
 * about partial failure: a damaged row, a failing chat or a bad answer must not stop the others.
 */
import { expect, test, vi } from 'vitest';
import type { GroupConversation } from '../conversation/group-conversation';
import { groupOf, idOf, newHub, newPerson, refusal, scriptedServer, signIn } from '../groups.fixture';
import type { GroupDeliveryCursor, GroupInboxAck, GroupInboxRow } from './hub-records';

const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
const SNAPSHOT = '/api/groups/history/delivery-snapshot';
const ACK = '/api/groups/history/ack';

/**
 * `more` overrides the epoch or revision, or marks the row as damaged.
 */
const row = (group: number, id: number, more: object = {}): GroupInboxRow => {
  return { groupId: idOf(group), recipientEpoch: idOf(1), sender: boris.publicKey, id: idOf(id), revision: 1, ...more };
};

/** A hub with so many groups, from number 100 on, whose chats note what they get. */
async function hubWith(count: number) {
  await signIn(anna);
  const server = scriptedServer(
    Array.from({ length: count }, (_, at) => groupOf([anna, boris], { id: idOf(100 + at) })),
  );
  const hub = await newHub(server.client);
  await hub.initialize();
  const got: string[] = [];
  const chat = (group: number) => hub.conversations.get(idOf(group)) as GroupConversation;
  for (const each of hub.conversations.values()) {
    // A damaged row fails its whole batch before anything is noted. The message carries the size
    // of the batch, which shows how often it was split.
    vi.spyOn(each.inbox, 'receiveArchiveBatch').mockImplementation(async (rows, _known, acks: GroupInboxAck[]) => {
      if (rows.some(({ damaged }) => damaged)) throw new Error(`Damaged in ${rows.length}`);
      // One text for each batch: rows 9 and 10 taken together give '9,10'.
      got.push(rows.map(({ id }) => Number.parseInt(id, 16)).join());
      for (const { groupId, sender, id } of rows) acks.push({ groupId, sender, id });
      return undefined;
    });
  }
  // Drops the requests of the start, so that the tests count only their own.
  server.requests.length = 0;
  const inbox = (...items: GroupInboxRow[]) => {
    server.answers[SNAPSHOT] = ({ body }) => ({
      items: (body as { inbox: boolean }).inbox ? items : undefined,
      deletions: [],
    });
  };
  const acknowledged = () =>
    server.sent(ACK).map(body => (body as { items: GroupInboxAck[] }).items.map(({ id }) => id));
  return { hub, server, got, chat, inbox, acknowledged };
}

test('rows go to their chats in batches; of a damaged batch all others are taken, and the server hears of each once', async () => {
  const { hub, got, chat, inbox, acknowledged } = await hubWith(2);
  // The index 1 has the id 2, so row 2 is the damaged one.
  const rows = Array.from({ length: 10 }, (_, id) => row(100, id + 1, id === 1 ? { damaged: true } : {}));
  inbox(...rows, row(101, 20));
  await expect(hub.inbox.receivePending()).rejects.toThrow('Damaged in 8');
  // Ten rows make batches of 8 and 2. The second passes whole as '9,10'; the first fails because
  // of row 2 and is tried again row by row, which gives 1 and 3 to 8 singly.
  expect(got.sort()).toEqual(['1', '20', '3', '4', '5', '6', '7', '8', '9,10']);
  expect(acknowledged()).toEqual([expect.not.arrayContaining([idOf(2)])]);
  // The pass throws its first failure, from the batch of 8, while the chat shows its last, from
  // row 2 alone.
  expect([chat(100).error, chat(101).error]).toEqual(['Damaged in 1', '']);
});

test('what belongs to a group, membership or revision of which nothing is known yet waits for the list', async () => {
  const { hub, server, got, inbox } = await hubWith(1);
  // Each has its own reason to wait: a revision above the listed one, an unknown epoch, an unknown
  // group.
  const late = [row(100, 1, { revision: 2 }), row(100, 2, { recipientEpoch: idOf(5) }), row(300, 3)];
  inbox(...late);
  expect((await hub.inbox.receiveLiveInbox()).needsDirectory).toBe(true);
  expect(got).toEqual([]);
  server.groups = [groupOf([anna, boris], { revision: 2 })];
  await hub.refresh();
  // The new list brings revision 2, but neither epoch 5 nor group 300, so the other two still
  // wait.
  expect(got).toEqual(['1']);
});

test('many wakes during one pass cause one more', async () => {
  const { hub, server } = await hubWith(1);
  const first = hub.inbox.receivePending();
  // Lets the first pass begin, so that the three calls after it meet one that is running.
  await Promise.resolve();
  await Promise.all([first, hub.inbox.receivePending(), hub.inbox.receivePending(), hub.inbox.receivePending()]);
  expect(server.sent(SNAPSHOT)).toHaveLength(2);
});

test('beyond 100 chats the deletions come in further requests, and a failed one keeps the rows of its chats back', async () => {
  const { hub, server, got, chat } = await hubWith(102);
  const checked = vi.spyOn(chat(201).deletionLog, 'applyDeletionSnapshot');
  // The chats are 100 to 201, so the second request is for 200 and 201. Its answer is refused, and
  // row 2 for chat 201 has to wait while row 1 for chat 100 goes through.
  server.answers[SNAPSHOT] = ({ body }) => {
    const { rooms, inbox } = body as { rooms: { groupId: string }[]; inbox: boolean };
    if (!inbox) return { deletions: [{ groupId: rooms[0]!.groupId }, { groupId: rooms[0]!.groupId }] };
    return { items: [row(100, 1), row(201, 2)], deletions: [] };
  };
  await expect(hub.inbox.receivePending()).rejects.toThrow('Неверный снимок удалений.');
  expect(got).toEqual(['1']);
  server.answers[SNAPSHOT] = ({ body }) => {
    const { rooms, inbox } = body as { rooms: GroupDeliveryCursor[]; inbox: boolean };
    // Only the last chat of each request has an entry: 199 in the first, 201 in the second.
    const deletions = rooms.slice(-1).map(({ groupId, epoch, after }) => {
      return { groupId, epoch, items: [], afterCursor: after, hasMore: false };
    });
    return { items: inbox ? [row(201, 2)] : undefined, deletions };
  };
  await hub.inbox.receivePending();
  expect(got).toEqual(['1', '2']);
  expect(checked).toHaveBeenCalledExactlyOnceWith(0, expect.objectContaining({ groupId: idOf(201) }));
});

test('a chat that fails, or a server that refuses a receipt, stops neither the refresh nor the others', async () => {
  const { hub, server, chat } = await hubWith(2);
  vi.spyOn(chat(100), 'flush').mockRejectedValue(new Error('No room'));
  const others = vi.spyOn(chat(101).archive, 'syncHistory');
  await hub.refresh();
  expect(others).toHaveBeenCalledOnce();
  // The hub counts as online, since the server did answer; only the text tells of the chat.
  expect(hub).toMatchObject({ online: true, error: 'No room' });
  expect(chat(100).error).toBe('No room');
  vi.restoreAllMocks();
  await hub.refresh();
  expect([hub.error, chat(100).error]).toEqual(['', '']);

  // Somebody who leaves while the groups are refreshed hears nothing of what then can't be done.
  const left = { ...chat(101).summary, revision: 2, state: 'left', members: [] } as const;
  // Loading chat 100 applies a list in which 101 has been left, so 101 goes away in the middle of
  // the run.
  vi.spyOn(chat(100), 'load').mockImplementationOnce(() => hub.apply([{ ...left, members: [] }]));
  await hub.refresh();
  expect([hub.conversations.size, hub.error]).toEqual([1, '']);

  // Without the list of groups nothing can go on, so here the refresh itself fails.
  server.answers['/api/groups'] = () => Promise.reject(refusal(500, 'Down'));
  await expect(hub.refresh()).rejects.toThrow('Down');
  expect(hub).toMatchObject({ online: false, error: 'Down' });
  hub.close();
  await expect(hub.refresh()).rejects.toThrow('Общий чат закрыт.');
});

test('while nothing may come in, nothing is asked for', async () => {
  const { hub, server } = await hubWith(1);
  hub.hooks.canReceive = () => false;
  await hub.inbox.receivePending();
  expect(server.requests).toEqual([]);
  expect(await hub.inbox.sendInboxAcknowledgements([row(100, 1)])).toBeUndefined();
  expect(server.requests).toEqual([]);
});
