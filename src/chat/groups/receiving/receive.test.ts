/*
 * Runs the receiving of a group chat with a history on the server, from the scripted reply to the
 * stored messages. `start` opens Anna's chat with Boris and Clara; `deliver` puts rows into the
 * inbox snapshot and reads it, while `show` sets what the history pages hold until the next
 * `show`. Messages can arrive both ways, so many tests let the two overlap, repeat, fail half-way
 * or bring rows that make no sense. They then look at the messages, the alerts, the waiting
 * controls and the acknowledgements.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { device, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import type { Attachment } from '@/core/formats/attachment';
import type { GroupMessage } from '@/model/messages/message-records';
import { groupOf, idOf, messageOf, newGroupChat, newHub, newPerson } from '../groups.fixture';
import type { GroupHubHooks, GroupInboxAck, GroupInboxRow } from '../hub/hub-records';
import { mediaPrefix } from '../sending/blob-space';
import { rowsFor } from './archive-rows.fixture';

const [anna, boris, clara] = [newPerson('Anna'), newPerson('Boris'), newPerson('Clara')];
const group = groupOf([anna, boris, clara]);
const SNAPSHOT = '/api/groups/history/delivery-snapshot';
const HISTORY = '/api/groups/history';
const SEND = '/api/groups/history/send';

/**
 * Nine bytes in one part: the `file` data that goes with a row has to agree with this.
 */
const photo: Attachment = {
  ...{ name: 'a.jpg', mime: 'image/jpeg', bytes: 9, parts: 1, digest: 'd'.repeat(64), kind: 'image' },
  delivery: { v: 1 },
};

async function start(hooks: GroupHubHooks = {}) {
  const opened = await newGroupChat(anna, group, hooks);
  const { hub, server } = opened;
  const page = { epoch: idOf(1), items: [], hiddenIds: [], visibilityRevision: 0, cutoff: 0, hasMore: false };
  // Spread last over the empty page, so a test names only the fields that differ. Each `show`
  // replaces the one before and adds nothing to it.
  let shown = {};
  const deletions = { groupId: group.id, epoch: idOf(1), items: [], afterCursor: 0, hasMore: false };
  server.answers[HISTORY] = () => ({ ...page, deletions, ...shown });
  server.answers['/api/groups/history/status'] = () => ({ epoch: idOf(1), serverTime: 5, items: [] });
  // The history is read here while it is still empty, so the tests start from a chat that has
  // already asked once.
  await hub.refresh();
  return {
    ...opened,
    write: rowsFor(anna, group),
    /** What the next pages of the history hold. */
    show: (more: object) => {
      shown = more;
    },
    /** The rows wait in the inbox until they are acknowledged for good. */
    deliver: async (...items: GroupInboxRow[]) => {
      // The snapshot gives these rows until the next `deliver` replaces them, whatever has been
      // acknowledged. Called without rows, it leaves an empty inbox.
      server.answers[SNAPSHOT] = () => ({ items, deletions: [deletions] });
      await hub.inbox.receivePending();
    },
    // Gathers the acknowledgements of all requests since the start, not just those of the last
    // delivery.
    acks: () => server.sent('/api/groups/history/ack').flatMap(body => (body as { items: GroupInboxAck[] }).items),
    texts: () => opened.chat.messages.map(({ text, deleted }) => (deleted ? '-' : text)),
  };
}

test('messages come in once, are confirmed to their authors, and alert the user', async () => {
  const received = vi.fn();
  const { chat, server, write, deliver, acks } = await start({ received });
  const rows = [await write(boris, 'text', 1, { text: 'Hi' }), await write(clara, 'text', 2, { text: 'Hey' })];
  await deliver(...rows);
  expect(chat.messages).toMatchObject([
    { text: 'Hi', author: boris.publicKey, authorName: 'Boris', from: 'peer', deliveryReceiptSent: true },
    { text: 'Hey', author: clara.publicKey },
  ]);
  // Group, sender and id with nothing else mean that a row was taken whole.
  expect(acks()).toEqual(rows.map(({ groupId, sender, id }) => ({ groupId, sender, id })));
  expect(received.mock.calls.map(([, { text }]) => text)).toEqual(['Hi', 'Hey']);
  expect(chat.unread).toBe(2);
  // The same rows again add nothing: there are still two messages, two alerts and two waiting
  // receipts, one for each author.
  await deliver(...rows);
  expect([chat.messages.length, received.mock.calls.length, chat.controls.length]).toEqual([2, 2, 2]);

  await chat.waitingChanges.flushControls();
  const sent = server.sent(SEND) as { kind: string; capsules: { recipient: string }[] }[];
  const readers = sent.map(({ kind, capsules }) => [kind, ...capsules.map(({ recipient }) => recipient)]);
  // A receipt goes to its author and to Anna herself, whose other devices learn from it. The third
  // member gets no capsule.
  expect(readers).toEqual([
    ['receipt', anna.publicKey, boris.publicKey],
    ['receipt', anna.publicKey, clara.publicKey],
  ]);
  expect(chat.controls).toEqual([]);
});

test('after a day of many messages each author hears at once what has arrived', async () => {
  const { chat, server, write, deliver } = await start();
  // Two deliveries of 65 rows each, with the ids 1 to 65 and 66 to 130.
  for (let first = 1; first <= 130; first += 65) {
    const rows = [];
    for (let id = first; id < first + 65; id++) {
      // Every 13th row is Clara's: 13, 26 and so on up to 130 make 10, which leaves 120 for Boris.
      rows.push(await write(id % 13 ? boris : clara, 'text', id, { text: 'Hi' }));
    }
    await deliver(...rows);
  }
  const sealed = vi.spyOn(chat, 'packetWire');
  const changes = vi.spyOn(chat, 'change');
  // However busy the machine is, this takes no time.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
  onTestFinished(() => clock.mockRestore());
  await chat.waitingChanges.flushControls();
  // Each is joined, and all that were sent go at once: in a large group every write of the queue is long.
  expect(changes).toHaveBeenCalledTimes(3 + 1);
  // Counted through a `Set`, so an id named twice in one receipt would show as a lower number.
  const confirmed = sealed.mock.calls.map(([, , , { targetAuthor, ids }]) => [targetAuthor, new Set(ids as []).size]);
  // Boris's 120 ids are split at 100, and Clara has her turn before the 20 that remain.
  expect(confirmed).toEqual([
    [boris.publicKey, 100],
    [clara.publicKey, 10],
    [boris.publicKey, 20],
  ]);
  expect([server.sent(SEND).length, chat.controls]).toEqual([3, []]);
});

test('what comes from a clock far ahead stands where the server took it', async () => {
  const { write, deliver, texts } = await start();
  await deliver(
    await write(boris, 'text', 400_000, { text: 'From tomorrow' }),
    await write(clara, 'text', 2, { text: 'Hey' }),
  );
  // By the senders' clocks Clara's message would stand first. The far-ahead one keeps the place
  // that it had at the server.
  expect(texts()).toEqual(['From tomorrow', 'Hey']);
});

test('what comes into an open chat has as little to do with 2,000 own messages as with 200', async () => {
  const recipients = [boris.publicKey, clara.publicKey];
  const looksAt = async (count: number) => {
    const { hub, chat, write, show, deliver } = await start({ reuseUnchangedLocalHistory: true });
    const origin = { sender: anna.publicKey, senderEpoch: idOf(1), recipient: anna.publicKey, recipientEpoch: idOf(1) };
    const wire = { format: 2, groupId: group.id, revision: 1, createdAt: 1, expiresAt: 9e12, ...origin } as const;
    let looks = 0;
    const own = Array.from({ length: count }, (_, at) => {
      const remote = { ...wire, wireId: idOf(10_000 + at), seq: at + 1 };
      // One of the two recipients has still to confirm, so none of these messages is finished and
      // could be left out for that reason.
      const sent = { from: 'me', status: 'queued', recipients, deliveredTo: recipients.slice(1), remote } as const;
      // The proxy counts each read of a field. That measures the work itself, where a measured
      // time would depend on the machine.
      return new Proxy<GroupMessage>(messageOf(at + 1, anna, 1, sent), {
        get(message, name) {
          looks++;
          return Reflect.get(message, name);
        },
      });
    });
    await chat.commit(own);
    chat.setVisible(true);
    // The counter starts again in each round, so only the second one is returned, when whatever
    // the first arrival had to build is already there.
    for (const number of [1, 2]) {
      looks = 0;
      // The row follows the own messages in the server's order: after 200 of them the two rounds
      // use 201 and 202.
      const row = { ...(await write(boris, 'text', 20_000 + number, { text: 'Hi' })), seq: count + number };
      await deliver(row);
      show({ items: [row] });
      await hub.refresh(true);
      expect(chat.unread).toBe(number);
    }
    return looks;
  };
  const few = await looksAt(200);
  // Ten times the messages may cost less than twice the looks. A pass over the whole list at each
  // arrival would come to about ten times.
  expect(await looksAt(2000)).toBeLessThan(2 * few);
});

test('a message alerts the user once, also when the history was faster than the inbox', async () => {
  const received = vi.fn();
  const { chat, hub, write, deliver, show } = await start({ received });
  const promoted = vi.spyOn(hub, 'promoteGroup');
  const row = await write(boris, 'text', 1, { text: 'Hi' });
  show({ items: [row] });
  await chat.archive.syncHistory(true);
  // The history alone stores the message but neither alerts the user nor moves the group up; that
  // is left to the inbox.
  expect([received.mock.calls.length, promoted.mock.calls.length]).toEqual([0, 0]);
  // The first delivery alerts although the message is already known, and the second no longer
  // does.
  for (let time = 0; time < 2; time++) await deliver(row);
  expect([received.mock.calls.length, promoted.mock.calls.length]).toEqual([1, 1]);
});

test('a note for the badge that fails costs no alert, and the rows come again', async () => {
  const received = vi.fn();
  const { hub, write, deliver, acks } = await start({ received });
  const rows = [await write(boris, 'text', 1, { text: 'Hi' }), await write(clara, 'text', 2, { text: 'Hey' })];
  // Only the first call fails, so the second delivery can go through.
  const noting = vi.spyOn(hub.storage, 'processed').mockRejectedValueOnce(new Error('Full'));
  onTestFinished(() => noting.mockRestore());
  await expect(deliver(...rows)).rejects.toThrow('Full');
  // Nothing was acknowledged, not even the row whose note might have succeeded, so the server
  // still has both.
  expect(acks()).toEqual([]);
  await deliver(...rows);
  // Over both deliveries together, each message has alerted just once.
  expect(received.mock.calls.map(([, { text }]) => text)).toEqual(['Hi', 'Hey']);
  expect(acks()).toHaveLength(2);
});

test.each(['first', 'last'])(
  'what others have read stays, though its author sends other words (it comes %s)',
  async place => {
    const { write, deliver, texts } = await start();
    const rows = [await write(boris, 'text', 1, { text: 'I owe you 1000' })];
    rows.push(await write(boris, 'text', 1, { text: 'I owe you 10' }));
    // Both rows have the same author and id. In reverse order the 10 arrives first and must give
    // way to the 1000, whose row was made first, so the order of arrival doesn't decide.
    for (const row of place === 'first' ? rows : rows.reverse()) await deliver(row);
    expect(texts()).toEqual(['I owe you 1000']);
  },
);

test.each([{ sender: clara.publicKey }, { payload: null }, { capsule: {} }, { expiresAt: 0 }])(
  'a message is not lost by a reply that was spoilt on its way (%#)',
  async spoilt => {
    const { hub, server, write, deliver, texts, acks } = await start();
    const row = await write(boris, 'text', 1, { text: 'Hi' });
    // Called without rows just to install the snapshot answer, which is wrapped below.
    await deliver();
    const answer = server.answers[SNAPSHOT]!;
    let looks = 0;
    server.answers[SNAPSHOT] = request => ({
      ...(answer(request) as object),
      items: [looks++ ? row : { ...row, ...spoilt }],
    });
    // Whether this round fails is left open. What counts is that the row isn't refused for good
    // and is taken once it comes unspoilt.
    await hub.inbox.receivePending().catch(() => {});
    await hub.inbox.receivePending();
    expect(texts()).toEqual(['Hi']);
    expect(acks().some(({ rejected }) => rejected)).toBe(false);
  },
);

test('a row that makes no sense is refused for good, and stops no other', async () => {
  const { chat, server, hub, write, deliver, acks, show, texts } = await start();
  // In order: an empty text, a file without its `file` data, one whose row says 8 bytes where the
  // attachment says 9, a receipt for 101 messages, a row under another sender than its author, and
  // a text with an empty location.
  const bad = [
    await write(boris, 'text', 1, { text: '' }),
    await write(boris, 'attachment', 2, { attachment: photo }),
    await write(boris, 'attachment', 3, { attachment: photo }, { file: { bytes: 8, parts: 1 } }),
    await write(boris, 'receipt', 4, { targetAuthor: anna.publicKey, ids: Array(101).fill(idOf(1)), stage: 'read' }),
    await write(boris, 'text', 5, { text: 'Not from Clara' }, { sender: clara.publicKey }),
    await write(boris, 'text', 6, { text: 'Where', location: {} }),
  ];
  const good = await write(clara, 'text', 7, { text: 'Hi' });
  // The error comes out only after all rows were handled: Clara's message stands last and is still
  // taken.
  await expect(deliver(...bad, good)).rejects.toThrow('Неверное текстовое сообщение.');
  expect(texts()).toEqual(['Hi']);
  // A single request carries all seven acknowledgements, with the good row ahead of the six
  // refused ones.
  expect(server.sent('/api/groups/history/ack')).toHaveLength(1);
  expect(acks().map(({ rejected }) => rejected)).toEqual([undefined, ...bad.map(() => true)]);
  expect((await chat.storedRecord()).rejected).toMatchObject(bad.map(({ sender, id }) => ({ sender, id })));

  server.answers[SNAPSHOT] = () => ({ items: [], deletions: [] });
  // The refused rows now come through the history too. They must not keep Clara's next message
  // from being read, though the archive reports an error, and the hub must stay open.
  show({ items: [...bad, await write(clara, 'text', 8, { text: 'More' })] });
  await chat.archive.syncHistory(true);
  expect(texts()).toEqual(['Hi', 'More']);
  expect(chat.archive.error).not.toBe('');
  expect(hub.closed).toBe(false);
});

test('a file is confirmed when it is here, and its row stays readable until then', async () => {
  const { chat, write, deliver, acks } = await start();
  const video: Attachment = { ...photo, name: 'a.mp4', mime: 'video/mp4', kind: 'video' };
  // The same video without `delivery`: it has to wait for its file just like the photo that has
  // this field.
  const { delivery: _, ...older } = video;
  const file = { file: { bytes: 9, parts: 1 } };
  await deliver(
    await write(boris, 'attachment', 1, { attachment: photo }, file),
    await write(boris, 'attachment', 2, { attachment: older }, file),
  );
  expect(chat.messages.map(({ mediaDownload, deliveryReceiptSent }) => [mediaDownload, deliveryReceiptSent])).toEqual([
    ['pending', undefined],
    ['pending', undefined],
  ]);
  // Such an acknowledgement covers the message but not its file, so the server keeps the row
  // readable for the download.
  expect(acks().map(({ headerOnly }) => headerOnly)).toEqual([true, true]);
  // No receipt is queued yet, as the author would take it to mean that the file has arrived.
  expect(chat.controls).toEqual([]);
});

test('while the queue is full the rows wait at the server, and nothing is lost', async () => {
  const { chat, write, deliver, acks, texts } = await start();
  const control = (id: number) => ({ id: idOf(id), kind: 'receipt', senderEpoch: idOf(1), data: {} }) as never;
  // 2000 waiting controls leave no room for the receipt that a new message needs.
  await chat.change(record => ({ ...record, controls: Array.from({ length: 2000 }, (_, id) => control(id)) }));
  const row = await write(boris, 'text', 1, { text: 'Hi' });
  await expect(deliver(row)).rejects.toThrow('Очередь подтверждений общего чата заполнена.');
  expect(acks()).toEqual([]);
  await chat.change(record => ({ ...record, controls: [] }));
  // With room in the queue, the same row gives the message, one acknowledgement and one receipt,
  // and none of them twice.
  await deliver(row);
  expect([texts(), acks().length, chat.controls.length]).toEqual([['Hi'], 1, 1]);
});

test('receipts and reactions wait for their messages', async () => {
  const { chat, write, show } = await start();
  const to = { targetAuthor: anna.publicKey };
  const own = await write(anna, 'text', 1, { text: 'Who comes?' });
  const replies = [
    await write(boris, 'receipt', 1, { ...to, ids: [idOf(1)], stage: 'delivered' }),
    await write(clara, 'receipt', 1, { ...to, ids: [idOf(1)], stage: 'read' }),
    await write(boris, 'reaction', 1, { ...to, targetId: idOf(1), emoji: '👍' }),
  ];
  // The newest page holds only the replies; `hasMore` says that older rows, among them the message
  // itself, are still to come.
  show({ items: replies, afterCursor: 4, beforeCursor: 2, hasMore: true });
  await chat.archive.syncHistory(true);
  // With no message to apply them to, all three controls are kept aside.
  expect([chat.messages, chat.applied?.archiveControls?.length]).toEqual([[], 3]);
  show({ items: [own], afterCursor: 1, beforeCursor: 1 });
  await chat.archive.syncHistory(true);
  // Clara's reading counts as delivery too. Together with Boris's receipt that covers both
  // recipients, so the message is delivered, but it has been read by Clara alone.
  expect(chat.messages).toMatchObject([
    { status: 'delivered', readBy: [clara.publicKey], groupReactions: { [boris.publicKey]: { emoji: '👍' } } },
  ]);
  expect(chat.applied?.archiveControls).toEqual([]);
});

test('receipts for messages that never were are not kept without end', async () => {
  const { chat, write, show } = await start();
  const to = { targetAuthor: anna.publicKey, stage: 'read' };
  const own = await write(anna, 'text', 1, { text: 'Who comes?' });
  const items = [];
  // Boris's 198 receipts name the messages 2 to 199, which never come. Clara's stands last and
  // names message 1, which arrives on the third page.
  for (let id = 2; id < 200; id++) items.push(await write(boris, 'receipt', id, { ...to, ids: [idOf(id)] }));
  items.push(await write(clara, 'receipt', 1, { ...to, ids: [idOf(1)] }));
  for (const rows of [items.slice(0, 99), items.slice(99), [own]]) {
    show({ items: rows });
    await chat.archive.syncHistory(true);
  }
  expect(chat.messages).toMatchObject([{ readBy: [clara.publicKey] }]);
  // Some of the 198 must have been dropped, while Clara's receipt was kept until its message came.
  expect(chat.applied?.archiveControls?.length).toBeLessThan(150);
});

test('a new phone knows what was read on the old one, however much that was', async () => {
  const { chat, write, show } = await start();
  const read = { targetAuthor: boris.publicKey, stage: 'read' };
  const items = [];
  for (let id = 1; id <= 150; id++) items.push(await write(boris, 'text', id, { text: 'Hi' }));
  for (let id = 1; id <= 150; id++) items.push(await write(anna, 'receipt', id, { ...read, ids: [idOf(id)] }));
  // The newest rows come first.
  for (let start = 225; start >= 0; start -= 75) {
    // Of the 300 rows, the pages from 225 and 150 hold nothing but own receipts, and those from 75
    // and 0 the messages. All 150 receipts must therefore be kept until their messages come, with
    // none dropped.
    show({ items: items.slice(start, start + 75) });
    await chat.archive.syncHistory(true);
  }
  expect([chat.messages.length, chat.unread, chat.applied?.archiveControls?.length]).toEqual([150, 0, 0]);
});

test('the history is read page by page, and not more often than it changes', async () => {
  // Only `Date` is replaced, so promises and timers run as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  const { chat, server, write, show, texts } = await start();
  const rows = [await write(boris, 'text', 1, { text: 'Old' }), await write(boris, 'text', 2, { text: 'New' })];
  const asked: string[] = [];
  const answer = server.answers[HISTORY]!;
  server.answers[HISTORY] = request => {
    const [before, after] = ['before', 'after'].map(name => request.query.get(name));
    asked.push(`${before}-${after}`);
    // A request with `before` gets the older row, one with `after` an empty page, and the very
    // first, which has neither, the newest row with `hasMore`.
    if (before) show({ items: rows.slice(0, 1), afterCursor: 1, beforeCursor: 1 });
    else show(after ? {} : { items: rows.slice(1), afterCursor: 2, beforeCursor: 2, hasMore: true });
    return answer(request);
  };
  // It was empty when it was read first, and has got more than one page since.
  await chat.archive.syncHistory(true);
  expect([texts(), chat.archive.hasOlder]).toEqual([['New'], true]);
  vi.setSystemTime(Date.now() + 14_000);
  await chat.archive.syncHistory();
  chat.visible = true;
  await Promise.all([chat.archive.syncHistory(), chat.archive.loadOlder(), chat.archive.loadOlder()]);
  await chat.archive.loadOlder();
  // Of the two syncs that aren't forced only one asks the server. The two `loadOlder` calls made
  // together share a request, and the last one finds nothing older to ask for.
  expect(asked).toEqual(['null-null', 'null-2', '2-null']);
  expect([texts(), chat.archive.hasOlder]).toEqual([['Old', 'New'], false]);

  // A page of 101 rows is refused as a whole, and the chat keeps the same error that the caller
  // gets.
  server.answers[HISTORY] = request => ({ ...(answer(request) as object), items: Array(101).fill(rows[0]) });
  await expect(chat.archive.syncHistory(true)).rejects.toThrow('Неверная страница истории общего чата.');
  expect(chat.archive.error).toBe('Неверная страница истории общего чата.');
});

test('what was written on another device before the newest page comes by itself in a chat that was empty', async () => {
  const { hub, chat, server, write, show, texts } = await start();
  const rows = [await write(anna, 'text', 1, { text: 'Old' }), await write(boris, 'text', 2, { text: 'New' })];
  const answer = server.answers[HISTORY]!;
  let isCut = true;
  server.answers[HISTORY] = request => {
    const { query } = request;
    // The request for older rows fails the way `fetch` does when the connection is gone.
    if (query.get('before') && isCut) throw new TypeError('Failed to fetch');
    if (query.get('before')) show({ items: rows.slice(0, 1), afterCursor: 1, beforeCursor: 1 });
    else show(query.get('after') ? {} : { items: rows.slice(1), afterCursor: 2, beforeCursor: 2, hasMore: true });
    return answer(request);
  };
  await chat.archive.syncHistory(true);
  // The older page is fetched without being asked for, and its failure may show only after
  // `syncHistory` has resolved, hence the wait.
  await vi.waitFor(() => expect(chat.archive.error).not.toBe(''));
  expect(texts()).toEqual(['New']);
  // The app was closed before it had all.
  hub.close();
  isCut = false;
  // The new hub starts from what the first one stored, which must tell it that older rows are
  // missing: nothing here asks for them.
  const next = await newHub(server.client);
  await next.initialize();
  await vi.waitFor(() => {
    const { messages } = next.conversations.get(group.id)!;
    expect(messages.map(({ text }) => text)).toEqual(['Old', 'New']);
  });
});

// Fewer than 50 where long ones fill the reply.
test.each([50, 20])('a device that was off while another one was on catches up at once, by %i', async most => {
  const { chat, server, write } = await start();
  const rows: Awaited<ReturnType<typeof write>>[] = [];
  for (let id = 1; id <= 120; id++) rows.push(await write(boris, 'text', id, { text: `Text ${id}` }));
  const answer = server.answers[HISTORY]!;
  // How many rows the server has: one at the first sync, all 120 at the second.
  let there = 1;
  server.answers[HISTORY] = request => {
    // Without `after` this is 0, so the slice starts at the first row. The 119 rows missing later
    // take three replies by 50 and six by 20.
    const after = Number(request.query.get('after'));
    const items = rows.slice(after, Math.min(after + most, there));
    return {
      ...(answer(request) as object),
      items,
      ...(items[0] && { afterCursor: items.at(-1)!.seq, beforeCursor: 1 }),
    };
  };
  await chat.archive.syncHistory(true);
  there = rows.length;
  await chat.archive.syncHistory(true);
  // A single call must lead to all the pages, and the later ones may still be arriving after it
  // has resolved.
  await vi.waitFor(() => expect([chat.messages.length, chat.messages.at(-1)!.text]).toEqual([120, 'Text 120']));
});

test('what the server hides goes with its files, wherever the app is killed', async () => {
  // Each round lets one more write land before the app is killed: none at first, then one, then
  // two. It ends when `landed` has caught up with the number of writes that the last round
  // reported.
  for (let landed = 0, writes = 1; writes > landed; landed++) {
    const { chat, hub, write, deliver, show } = await start();
    const file = { file: { bytes: 9, parts: 1 } };
    await deliver(
      await write(boris, 'attachment', 1, { attachment: photo }, file),
      await write(boris, 'text', 2, { text: 'Hidden by name' }),
      await write(boris, 'text', 3, { text: 'Stays' }),
    );
    const [picture, named] = chat.messages;
    // Stands for a downloaded file, as this test fetches none.
    await hub.storage.blobSet(`${mediaPrefix(chat, picture!)}part:0`, 'A file');
    const hiddenIds = [{ sender: boris.publicKey, id: named!.remote!.wireId }];
    // The two ways of hiding are used at once: the cutoff takes the picture, and `hiddenIds` takes
    // the second message by its wire id. The third is touched by neither.
    show({ visibilityRevision: 2, cutoff: 1, hiddenIds });
    writes = await withFailingWrite(landed, 'killed', () => chat.archive.syncHistory(true));
    hub.close();

    const next = await newHub(hub.api);
    await next.initialize();
    // The next start has to arrive at the same end wherever the last one broke off: the hidden
    // messages stay as empty entries, and no blob holds the file any more.
    expect(next.conversations.get(group.id)!.messages.map(({ text }) => text)).toEqual(['', '', 'Stays']);
    expect([...device.blobs.values()].join()).not.toContain('A file');
  }
});
