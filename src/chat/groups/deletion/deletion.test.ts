/*
 * Tests deletion in a group chat from the log of the server down to the blobs on the device. Most
 * tests build a chat with Anna as its owner, commit messages straight into its record, script the
 * answers of the server by path and then look at three things: the messages, the requests sent and
 * the leftovers in the stored record. Some close the hub and open another on the same storage, to
 * show what survives a restart.
 */
import { expect, test, vi } from 'vitest';
import { copyOfDevice, device, resetDevice, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { enqueueAttachmentJob, pendingAttachmentJobs } from '@/core/storage/media/attachment-jobs';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupDeletionMarker } from '../conversation/history-record';
import { groupOf, idOf, messageOf, newGroupChat, newHub, newPerson, type Person, refusal } from '../groups.fixture';
import { ingestArchive } from '../receiving/archive-ingest';
import { mediaPrefix, writeBlob } from '../sending/blob-space';
import { deleteLocal } from './delete-locally';
import { askDeletionStatus } from './deletion-status';

const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
const group = groupOf([anna, boris]);
const epoch = idOf(1);

/** A message that the server has under an id of its own. */
function stored(number: number, author: Person, more: Partial<GroupMessage> = {}): GroupMessage {
  const place = author === anna ? 1 : 2;
  // The wire id is `idOf(1000 + number)`, the id that `marker` gives for the same number. So
  // `marker(4, 1)` is about `stored(1, boris)`.
  const remote: GroupMessage['remote'] = {
    ...{ format: 2, seq: number, groupId: group.id, wireId: idOf(1000 + number), revision: 1 },
    ...{ sender: author.publicKey, senderEpoch: idOf(place), recipient: anna.publicKey, recipientEpoch: epoch },
    ...{ createdAt: 1, expiresAt: 9e12, payloadKey: 'ab'.repeat(32) },
  };
  return messageOf(number, author, place, { remote, from: author === anna ? 'me' : 'peer', ...more });
}

/**
 * Unless `more` says otherwise, a message of Boris was deleted for all and is to vanish here, too.
 */
function marker(seq: number, number: number, more: Partial<GroupDeletionMarker> = {}): GroupDeletionMarker {
  const id = idOf(1000 + number);
  return { seq, sender: boris.publicKey, id, scope: 'all', deleteLocal: true, createdAt: 1, ...more };
}

/**
 * The cursor defaults to the place of the last item, or to 0 for a page without items.
 */
const page = (items: readonly GroupDeletionMarker[], afterCursor = items.at(-1)?.seq ?? 0, hasMore = false) => {
  return { epoch, items, afterCursor, hasMore };
};

const voice = { voice: { mime: 'audio/mp4', duration: 1, bytes: 3 } } as Partial<GroupMessage>;
const DELETE = '/api/groups/history/delete';
const LOG = '/api/groups/history/deletions';
const SEND = '/api/groups/history/send';

test('the chat follows the log of deletions to its end', async () => {
  const { chat, server } = await newGroupChat(anna, group);
  await chat.commit([stored(1, boris), stored(2, boris), stored(3, boris)]);
  // The first page ends at 4 and promises more. The second has its only marker at 6 but ends at 9,
  // so the position must follow the cursor of the page and not its last item.
  const pages = [page([marker(4, 1, { deleteLocal: false })], 4, true), page([marker(6, 2)], 9)];
  server.answers[LOG] = () => pages.shift();
  // Both calls share one run. With two runs the log would be asked more than twice, and `shift`
  // would run out of pages.
  await Promise.all([chat.deletionLog.syncDeletions(), chat.deletionLog.syncDeletions()]);
  // The first marker has `deleteLocal: false`, so its message is flagged and keeps its text, while
  // the second becomes a tombstone.
  expect(chat.messages).toMatchObject([{ serverDeleted: true, text: 'Text 1' }, { deleted: true }, { text: 'Text 3' }]);
  const cursors = server.requests.filter(({ path }) => path === LOG).map(({ query }) => query.get('after'));
  expect([cursors, chat.deletionLog.deletionPosition]).toEqual([['0', '4'], 9]);

  // An older word about a message counts no more, but for what it deletes here.
  await chat.deletionLog.applyDeletionPage(0, page([marker(1, 1)]));
  expect(chat.messages[0]).toMatchObject({ deleted: true });
  // The marker at 4 outranks the late one at 1 and stays, but takes over its `deleteLocal`. The
  // position doesn't fall back, as the greater cursor is kept.
  expect(chat.applied?.deletions).toContainEqual(marker(4, 1));
  expect(chat.deletionLog.deletionPosition).toBe(9);
});

test.each([
  ['another membership', { ...page([]), epoch: idOf(2) }],
  ['a place that was read before', page([marker(5, 1)])],
  ['a place behind the end', page([marker(7, 1)], 6)],
  ['places out of order', page([marker(8, 1), marker(7, 2)], 9)],
  ['more without moving on', page([], 5, true)],
  ['an end before the beginning', page([], 4)],
  ['a marker that is none', page([marker(6, 1, { scope: 'none' as never })])],
])('a page of deletions with %s is refused', async (_name, wrong) => {
  const { chat } = await newGroupChat(anna, group);
  await chat.commit([stored(1, boris)]);
  // Each page is read as if asked from 5, so a sound one would need items from 6 on and a cursor
  // of at least 5.
  await expect(chat.deletionLog.applyDeletionPage(5, wrong)).rejects.toThrow('Неверные данные удаления сообщений.');
  // Parsing comes before any change, so a refused page leaves both the message and the position as
  // they were.
  expect([chat.messages[0]!.deleted, chat.deletionLog.deletionPosition]).toEqual([undefined, 0]);
});

test('what waits to be sent about deleted messages goes, unless it is about others, too', async () => {
  const { chat } = await newGroupChat(anna, group);
  const control = (number: number, kind: string, ids?: number[]) => {
    const data = { targetAuthor: boris.publicKey, ...(ids && { ids: ids.map(idOf) }) };
    return { id: idOf(number), kind, senderEpoch: epoch, messageId: idOf(1), data } as never;
  };
  // Only message 1 gets deleted. The reaction to it goes, the receipt stays because it names
  // message 2 as well, and the waiting deletion stays although message 1 is all it names.
  const controls = [control(50, 'reaction'), control(51, 'receipt', [1, 2]), control(52, 'delete', [1])];
  await chat.commit([stored(1, boris), stored(2, boris)], controls);
  await chat.deletionLog.applyDeletionPage(0, page([marker(1, 1)]));
  expect(chat.controls.map(({ id }) => id)).toEqual([idOf(51), idOf(52)]);
});

test('250 messages are deleted in three requests, and one that failed is repeated as it was', async () => {
  const { chat, server } = await newGroupChat(anna, group);
  // The numbers run down and the authors alternate, so the selection is out of order for the check
  // of the sorting below.
  const messages = Array.from({ length: 250 }, (_, number) => stored(250 - number, number % 2 ? anna : boris));
  await chat.commit(messages);
  // One entry for each request: the first attempt sends two batches and fails at the second, and
  // the repeat sends all three.
  const refused = [false, true, false, false, false];
  server.answers[DELETE] = () => {
    if (refused.shift()) throw refusal(500);
    return { epoch, visibilityRevision: 1, cutoff: 0, hiddenIds: [] };
  };
  server.answers[LOG] = () => page([]);
  await expect(chat.deleteMessages(messages)).rejects.toThrow('No.');
  // The refusal is thrown before the local deletion, and the log is empty here, so even the batch
  // that the server took is still shown.
  expect(chat.messages.some(({ deleted }) => deleted)).toBe(false);
  await chat.deleteMessages(messages);
  expect(chat.messages.every(({ deleted }) => deleted)).toBe(true);
  const sent = server.sent(DELETE) as { requestId: string; items: { sender: string; id: string }[] }[];
  expect(sent.map(({ items }) => items.length)).toEqual([100, 100, 100, 100, 50]);
  // The second batch of the repeat equals the refused one, its request id included, because that
  // id was kept in `pendingHide`.
  expect(sent[3]).toEqual(sent[1]);
  // The first batch had succeeded and its id was dropped, so it goes out under a new one.
  expect(sent[2]!.requestId).not.toBe(sent[0]!.requestId);
  const names = sent.slice(2).flatMap(({ items }) => items.map(({ sender, id }) => sender + id));
  // The order holds across the batches, not just within each of them.
  expect(names).toEqual([...names].sort());
});

test('a text that waits to be sent does not leave while it is being deleted for all', async () => {
  const { chat, server } = await newGroupChat(anna, group);
  let answer = () => {};
  // The answer is held back until the test calls `answer`, which keeps the first text on its way
  // while the second waits behind it.
  server.answers[SEND] = () => {
    return new Promise(resolve => (answer = () => resolve({ seq: 1, createdAt: 1, expiresAt: 9e12 })));
  };
  const texts = Promise.allSettled([chat.sendText('First'), chat.sendText('Second')]);
  await vi.waitFor(() => expect([chat.messages.length, server.sent(SEND).length]).toEqual([2, 1]));
  // Not awaited yet, since the first text gets its answer only in the next step.
  const deletion = chat.deleteMessages([chat.messages[1]!], 'all');
  answer();
  await Promise.all([texts, deletion]);
  expect(chat.messages).toMatchObject([{ status: 'queued' }, { deleted: true }]);
  // Still the one request of the first text: the second was deleted before its turn came.
  expect(server.sent(SEND)).toHaveLength(1);

  // Nobody waits for the answer of a server that is silent.
  server.answers[DELETE] = () => ({ epoch, visibilityRevision: 1, cutoff: 0, hiddenIds: [] });
  server.answers[LOG] = () => page([]);
  const silent = chat.sendText('Third').catch(() => {});
  await vi.waitFor(() => expect(server.sent(SEND)).toHaveLength(2));
  // `answer` isn't called for the third text, so this line would hang if the deletion waited for
  // the reply.
  await chat.deleteMessages([chat.messages[2]!], 'all');
  await silent;
  expect(chat.messages[2]).toMatchObject({ deleted: true });
});

test('what was written without a network can be taken back without one, and the server hears of it later', async () => {
  const { chat, server } = await newGroupChat(anna, group);
  let isOut = true;
  const answer = (reply: object) => () => {
    // Thrown by the handler, so the request is still counted in `server.sent` though nothing comes
    // back.
    if (isOut) throw new TypeError('Failed to fetch');
    return reply;
  };
  for (const path of [DELETE, LOG, SEND, '/api/groups/history/status']) {
    server.answers[path] = answer(path === LOG ? page([]) : {});
  }
  await expect(chat.sendText('Angry words')).rejects.toThrow('Failed to fetch');
  const [text] = chat.messages as [GroupMessage];
  // The status request would fail as well, but an unanswered message doesn't need it.
  expect(await askDeletionStatus(chat, [text])).toMatchObject({ canDeleteForAll: true });
  await chat.deleteMessages([text], 'all');
  expect(chat.messages).toMatchObject([{ deleted: true }]);
  // Telling the server is started without being awaited by the deletion, so the attempt may come a
  // little later.
  await vi.waitFor(() => expect(server.sent(DELETE)).toHaveLength(1));
  isOut = false;
  // The server had it all the same, and the history may be read first.
  const [{ id, capsules, ...sent }] = server.sent(SEND) as [{ id: string; capsules: object[]; groupId: string }];
  // Builds the row that the archive would hold if the server had taken the text: the fields as
  // they were sent, under the id of that request.
  const row = { ...stored(1, anna).remote!, ...sent, id, capsule: capsules[0] };
  await ingestArchive(chat, [row]);
  // The row gives the tombstone its place on the server but doesn't bring the text back.
  expect(chat.messages).toMatchObject([{ deleted: true, remote: { wireId: id } }]);
  // Forgets the attempts made offline, so the checks below see what the flush sends.
  server.requests.length = 0;
  await chat.flush();
  expect(server.sent(SEND)).toEqual([]);
  expect(server.sent(DELETE)).toMatchObject([{ scope: 'all', items: [{ sender: anna.publicKey, id }] }]);
  // Once the server has accepted the deletion, nothing is left to tell it.
  expect((await chat.storedRecord()).leftovers).toEqual([]);
});

test.each([
  ['all', 'No.'],
  ['me', ''],
] as const)('who deletes for %s what all have read, though no answer had come, is told: "%s"', async (scope, told) => {
  const { hub, chat, server } = await newGroupChat(anna, group);
  const unsent = { from: 'me', status: 'pending', retryBlocked: true } as const;
  const [text, waiting] = [messageOf(1, anna, 1, unsent), messageOf(2, anna, 1, unsent)];
  await chat.commit([text, waiting]);
  // The outbox blob holds the id under which the text may have reached the server, here
  // `idOf(70)`.
  await writeBlob(chat, `${chat.blobPrefix}outbox:${text.id}`, { id: idOf(70), kind: 'text', deliveries: [] });
  // A failed connection decides nothing, so the note must outlive the hub that is closed below.
  server.answers[DELETE] = () => Promise.reject(new TypeError('Failed to fetch'));
  await chat.deleteMessages([text], scope);
  hub.close();

  // Now the server does answer, and with a refusal. That settles the matter: the user is told and
  // the leftover is dropped.
  server.answers[DELETE] = () => Promise.reject(refusal(409));
  const next = await newHub(server.client);
  await next.initialize();
  const restored = next.conversations.get(group.id)!;
  await restored.flush();
  expect(restored).toMatchObject({ messages: [{ deleted: true }, { id: waiting.id }], error: told });
  expect((await restored.storedRecord()).leftovers).toEqual([]);

  // What was written before leaves now, and takes nothing away that nobody has read yet.
  server.answers[SEND] = () => ({ seq: 1, createdAt: 1, expiresAt: 9e12 });
  await restored.retry(waiting.id);
  // Sending the older text again doesn't wipe the message about the refusal. The new text below
  // does.
  expect(restored.error).toBe(told);
  await restored.sendText('Next');
  expect(restored.error).toBe('');
  next.close();
});

test('what was deleted for oneself stays with the others, whatever is left of its sending', async () => {
  const { chat, server } = await newGroupChat(anna, group);
  const photo = stored(1, anna, voice);
  await chat.commit([photo]);
  const outbox = `${chat.blobPrefix}outbox:${photo.id}`;
  // Something is left of the sending although the message has its place on the server. The
  // cleaning must not make a deletion for all out of it.
  await writeBlob(chat, outbox, { id: photo.remote!.wireId, kind: 'voice', deliveries: [] });
  server.answers[DELETE] = () => ({ epoch, visibilityRevision: 1, cutoff: 0, hiddenIds: [] });
  await chat.deleteMessages([photo]);
  await chat.flush();
  // The flush has added no request of its own: the single one is for Anna alone.
  expect(server.sent(DELETE)).toMatchObject([{ scope: 'me' }]);
  expect([await chat.hub.storage.blobGet(outbox), (await chat.storedRecord()).leftovers]).toEqual([null, []]);

  // Another device has deleted what this one still takes for unsent.
  const text = messageOf(2, anna, 1, { from: 'me', status: 'pending', retryBlocked: true });
  await chat.commit([text]);
  await writeBlob(chat, `${chat.blobPrefix}outbox:${text.id}`, { id: idOf(70), kind: 'text', deliveries: [] });
  // The text has no place on the server here. The marker finds it through the id `idOf(70)` in its
  // outbox blob.
  await chat.deletionLog.applyDeletionPage(
    0,
    page([marker(1, 2, { sender: anna.publicKey, id: idOf(70), scope: 'me' })]),
  );
  expect(chat.messages[1]).toMatchObject({ deleted: true });
  await chat.flush();
  // Still the one request from above, as the server's own log brought this deletion.
  expect(server.sent(DELETE)).toHaveLength(1);
});

test('nobody deletes for all what others wrote', async () => {
  const { chat, server } = await newGroupChat(anna, group);
  await chat.commit([stored(1, anna), stored(2, boris)]);
  // One message of another author is enough to refuse the whole selection, the own one included.
  await expect(chat.deleteMessages(chat.messages, 'all')).rejects.toThrow(
    'Удалить у всех можно только свои сообщения.',
  );
  await expect(chat.deleteMessages(chat.messages, 'x' as never)).rejects.toThrow('Неверное действие удаления.');
  // Both refusals come before anything is sent.
  expect(server.sent(DELETE)).toEqual([]);
});

test('a deleted message takes its files along, wherever the app was killed', async () => {
  const { hub, chat, server } = await newGroupChat(anna, group);
  const unsent = messageOf(3, anna, 1, { from: 'me', status: 'pending', retryBlocked: true });
  await chat.commit([stored(1, boris, voice), stored(2, boris, voice), unsent]);
  const { storage } = hub;
  // No message has the number 21, so its file must survive all the cleaning.
  for (const number of [1, 2, 21]) {
    await storage.blobSet(`${chat.blobPrefix}${boris.publicKey}:${idOf(number)}:voice`, `file ${number}`);
  }
  await writeBlob(chat, `${chat.blobPrefix}outbox:${unsent.id}`, { id: idOf(70), kind: 'text', deliveries: [] });
  await storage.blobSet(`${chat.blobPrefix}wire:${idOf(70)}:0`, 'sealed');
  hub.close();
  const before = copyOfDevice();
  // Takes the last part but one of each key, which is the id for a voice file or a sealed wire.
  // Blobs set to null count as gone.
  const files = () => [...device.blobs].filter(([, text]) => text !== null).map(([key]) => key.split(':').at(-2));
  // Three voice files, the outbox blob and the sealed wire.
  expect(files()).toHaveLength(5);

  server.answers['/api/groups/history/delivery-snapshot'] = () => ({ items: [], deletions: [] });
  // From the start the log names both messages of Boris. From any later place it is empty and ends
  // at 2.
  server.answers[LOG] = ({ query }) => page(query.get('after') === '0' ? [marker(1, 1), marker(2, 2)] : [], 2);
  let isKilled = true;
  // Each round starts from the same copy of the device and lets a later write fail, so the app
  // gets killed at every step in turn. The loop ends with the first round whose result isn't above
  // `landed`, which means that the work got through.
  for (let landed = 0; isKilled; landed++) {
    resetDevice(before);
    const first = await newHub(server.client);
    const work = async () => {
      await first.initialize();
      await deleteLocal(first.conversations.get(group.id)!, [unsent]);
    };
    isKilled = (await withFailingWrite(landed, 'killed', work)) > landed;
    first.close();

    // The second hub finds whatever the killed one had stored and must bring it to the same end.
    const next = await newHub(server.client);
    await next.initialize();
    const restored = next.conversations.get(group.id)!;
    // What was killed before it was noted can be done again.
    if (!restored.messages[2]!.deleted) await deleteLocal(restored, [unsent]);
    // `landed` stands in both arrays so that a failure names its round.
    expect([landed, restored.messages.map(({ deleted }) => deleted)]).toEqual([landed, [true, true, true]]);
    await restored.flush();
    // Files, outbox blob and wire are gone after one flush, wherever the first run stopped.
    expect([landed, files()]).toEqual([landed, [idOf(21)]]);
    expect((await restored.storedRecord()).leftovers).toEqual([]);
    next.close();
  }
});

test('who clears a chat keeps nothing of it, the unsent included, and all of it while the server refuses', async () => {
  const { hub, chat, server } = await newGroupChat(anna, group);
  const unsent = messageOf(9, anna, 1, { from: 'me', status: 'pending', retryBlocked: true });
  await chat.commit([stored(1, boris), stored(2, anna), unsent]);
  const outbox = `${chat.blobPrefix}outbox:${unsent.id}`;
  // The blob can't be read as an outbox entry, and clearing has to remove it all the same.
  await hub.storage.blobSet(outbox, 'damaged');
  const work = () => Promise.reject(new Error('No network.'));
  enqueueAttachmentJob({ scope: chat, name: 'lake.mp4', url: '', kind: 'video', dispose() {}, work });
  const CLEAR = '/api/groups/history/clear';
  let isRefused = true;
  server.answers[CLEAR] = () => {
    if (isRefused) throw refusal(500);
    return { epoch, visibilityRevision: 1, cutoff: 2, hiddenIds: [] };
  };
  server.answers[LOG] = () => page([]);
  await expect(chat.deletions.clear()).rejects.toThrow('No.');
  // After the refusal the unsent message is no tombstone and its attachment job still waits:
  // nothing local goes before the server agrees.
  expect([chat.messages.at(-1)!.deleted, pendingAttachmentJobs(chat).length]).toEqual([undefined, 1]);
  isRefused = false;
  await chat.deletions.clear();
  expect([chat.messages.at(-1)!.deleted, await hub.storage.blobGet(outbox)]).toEqual([true, null]);
  const [first, again] = server.sent(CLEAR);
  // The second request repeats the first unchanged, and the waiting job is gone with the rest.
  expect([again, pendingAttachmentJobs(chat)]).toEqual([first, []]);
});

test('the files of a message can go without it', async () => {
  const { hub, chat } = await newGroupChat(anna, group);
  const own = messageOf(3, anna, 1, { from: 'me', status: 'pending', retryBlocked: true, ...voice });
  await chat.commit([stored(1, boris, voice), stored(2, boris), own]);
  const key = `${mediaPrefix(chat, chat.messages[0]!)}voice`;
  await hub.storage.blobSet(key, 'file');
  const [first, text] = chat.messages as [GroupMessage, GroupMessage];
  await expect(chat.removedFiles.removeLocalMedia([text])).rejects.toThrow('Файл больше недоступен. Обновите список.');
  // The file of a message that is still to be sent can't be removed, since the sending needs it.
  await expect(chat.removedFiles.removeLocalMedia([own])).rejects.toThrow('Дождитесь завершения отправки файла.');
  await expect(chat.removedFiles.removeLocalMedia([{ id: first.id, from: 'peer' }])).rejects.toThrow(
    'Автор сообщения не найден.',
  );
  // Naming the message twice does no harm, and its key is noted once.
  await chat.removedFiles.removeLocalMedia([first, first]);
  // Only the file is gone. The message itself is no tombstone.
  expect([await hub.storage.blobGet(key), chat.messages[0]!.deleted]).toEqual([null, undefined]);
  expect([...chat.removedMediaKeys]).toEqual([`${boris.publicKey}:${first.id}`]);
});

test('a message can be deleted for all as long as the server says so', async () => {
  const { chat, server } = await newGroupChat(anna, group);
  const unsent = messageOf(9, anna, 1, { from: 'me', status: 'pending', retryBlocked: true });
  await chat.commit([stored(1, anna), stored(2, anna), stored(3, boris), unsent]);
  // The wire id of message 2, as the server knows messages by that id.
  const readByAll = idOf(1002);
  const status = ({ id, sender }: { id: string; sender: string }) => {
    return { sender, id, allRead: id === readByAll, canDeleteForAll: id !== readByAll };
  };
  server.answers['/api/groups/history/status'] = ({ body }) => {
    return { epoch, items: (body as { items: { id: string; sender: string }[] }).items.map(status) };
  };
  const [first, read, theirs, waiting] = chat.messages as GroupMessage[];
  const mayDelete = async (...messages: (GroupMessage | undefined)[]) => {
    return (await askDeletionStatus(chat, messages as GroupMessage[])).canDeleteForAll;
  };
  // The server is asked about the first message alone. The waiting one has no place there and is
  // Anna's own, so it may go.
  expect(await mayDelete(first, waiting)).toBe(true);
  expect(await mayDelete(first, read)).toBe(false);
  // The server's answer allows it, but the message isn't Anna's, and that is checked here as well.
  expect(await mayDelete(theirs)).toBe(false);
  expect(await mayDelete()).toBe(false);
});

test.each([
  [{ recipientCount: 1 }, true],
  [{ recipientCount: 0 }, false],
  [{ epoch: idOf(2) }, false],
  [{ readers: [{ publicKey: anna.publicKey, name: null, readAt: 5 }] }, false],
  [{ readers: [{ publicKey: boris.publicKey, name: null, readAt: 0 }] }, false],
])('a list of readers that says %j is taken: %s', async (more, isSound) => {
  const { chat, server } = await newGroupChat(anna, group);
  await chat.commit([stored(1, anna)]);
  const readers = [{ publicKey: boris.publicKey, name: 'Boris', readAt: 5 }];
  // `more` replaces single fields of a sound reply, so each row tests one departure: fewer
  // recipients than readers, another epoch, the author as her own reader, or a reading time of 0.
  const reply = { epoch, readStateKnown: false, recipientCount: 1, readers, ...more };
  server.answers['/api/groups/history/readers'] = () => reply;
  const answer = chat.reads.readers(chat.messages[0]!);
  if (isSound) expect(await answer).toMatchObject({ readers });
  else await expect(answer).rejects.toThrow('Неверный список прочтений.');
});
