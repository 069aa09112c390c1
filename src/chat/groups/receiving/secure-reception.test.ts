/*
 * Drives the secure reception of a group chat through its endpoint, with Anna as the chat's owner
 * and a native module held in memory. Most tests open a chat with `start` and feed it messages
 * through `receive`, then look at the chat's messages, its queued controls and the stored archive
 * controls. The last two feed archive rows instead, to see what becomes of ordinary traffic once
 * the group is secure.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { Attachment } from '@/core/formats/attachment';
import { createSecureMedia } from '@/core/formats/secure-media';
import type { GroupMessage } from '@/model/messages/message-records';
import { provideNativeModule } from '@/native/find-module.memory';
import { randomBytes } from '@/platform/random';
import { secureChatEndpoint } from '@/secure/protocol/chat/endpoints';
import type { SecureReceivedMessage } from '@/secure/protocol/chat/received-message';
import { legacySecureRecoveryCount } from '@/secure/protocol/journals/legacy-inbox-review';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { GroupProtocolError } from '../conversation/errors';
import { secureControl } from '../conversation/secure-road';
import { groupOf, idOf, messageOf, newGroupChat, newPerson } from '../groups.fixture';
import type { GroupInboxAck } from '../hub/hub-records';
import { mediaPrefix, readBlob } from '../sending/blob-space';
import { ingestArchive } from './archive-ingest';
import { rowsFor } from './archive-rows.fixture';

const [anna, boris, clara] = [newPerson('Anna'), newPerson('Boris'), newPerson('Clara')];
const group = groupOf([anna, boris, clara]);
const room = secureConversationId({ kind: 'group', groupId: group.id });
const [phone, tablet] = ['b'.repeat(32), 'c'.repeat(32)];
/**
 * Epochs follow the order of the people: Anna has idOf(1), Boris idOf(2), Clara idOf(3). Anna's
 * must equal the chat's own epoch, or her messages would be refused.
 */
const epochs = new Map([anna, boris, clara].map(({ publicKey }, place) => [publicKey, idOf(place + 1)]));
/**
 * A guard that never objects, for calls where the profile stays the same.
 */
const guard = () => {};

// The module is shared by the tests, so without this the last one couldn't begin with an ordinary
// group.
afterEach(() => provideNativeModule('RivuSecureMessaging', null));

/**
 * The group counts as secure through the fence that ties its context key to the room. The status
 * repeats whichever owner it is asked about.
 */
function makeSecure(): void {
  const fences = [{ contextKey: `g:${group.id}`, room }];
  const status = { instance: tablet, revision: 1, ready: true, fences, authorities: [], upgradedPeers: [] };
  provideNativeModule('RivuSecureMessaging', {
    status: async (owner: string) => JSON.stringify({ owner, device: { device: tablet }, ...status }),
  });
}

/**
 * `canReceive` is a function, not a flag, so that a test can pause and resume reception after the
 * chat is open.
 */
async function start(canReceive = () => true) {
  const received = vi.fn();
  const opened = await newGroupChat(anna, group, { received, canReceive });
  makeSecure();
  const endpoint = secureChatEndpoint(anna.publicKey, { kind: 'group', groupId: group.id })!;
  // The number given as id also serves as the time, so messages sort by it in whatever order they
  // come. `said` is spread last into the data and `more` last into the message, which lets a test
  // spoil one field and leave the rest sound.
  const receive = (
    type: string,
    id: number,
    said: object,
    author = boris,
    more: Partial<SecureReceivedMessage> = {},
  ) => {
    // The author is left out, since a list of recipients that names the sender is refused.
    const recipients = [anna, boris, clara].map(({ publicKey }) => publicKey).filter(key => key !== author.publicKey);
    const origin = { groupId: group.id, messageId: idOf(id), senderEpoch: epochs.get(author.publicKey) };
    return endpoint.receive({
      ...{ id: idOf(id), room, sender: author.publicKey, senderDevice: phone, own: author === anna, published: false },
      payload: { type, time: id, data: { ...origin, recipients, ...said } },
      ...more,
    });
  };
  return { ...opened, endpoint, receive, received };
}

test('a message is stored once, announced once, and its receipt waits to be sent', async () => {
  const { chat, receive, received } = await start();
  // The real flush is replaced so that the receipt stays in the queue, where the test can look at
  // it.
  const flush = vi.spyOn(chat.waitingChanges, 'flushControls').mockResolvedValue();
  for (let time = 0; time < 2; time++) await receive('text', 1, { text: 'Hi', authorName: 'Boris' });
  await receive('text', 2, { text: 'From the tablet' }, anna);
  const [first, own] = chat.messages;
  expect(first).toMatchObject({ text: 'Hi', from: 'peer', secure: { room, senderDevice: phone }, status: 'delivered' });
  expect(own).toMatchObject({ from: 'me', status: 'pending' });
  // One receipt for three calls: the repeat finds a message that already has its receipt marked,
  // and an own message needs none.
  expect(chat.controls).toMatchObject([{ format: 3, kind: 'receipt', data: { ids: [idOf(1)], stage: 'delivered' } }]);
  expect(received).toHaveBeenCalledOnce();
  // The flush is deferred, hence the wait. Three receptions in a row end in a single flush.
  await vi.waitFor(() => expect(flush).toHaveBeenCalledOnce());
});

const photo: Attachment = {
  ...{ name: 'a.jpg', mime: 'image/jpeg', bytes: 9, parts: 1, digest: 'd'.repeat(64), kind: 'image' },
};
/**
 * Size and digest agree with the photo, so a refusal comes from the id alone: media(2) in message
 * 1 fails.
 */
const media = (id: number, more: object = {}) =>
  createSecureMedia({ id: idOf(id), room, senderDevice: phone, bytes: 9, digest: photo.digest, ...more }, randomBytes);

test('what lies in the message is refused for good, so that it holds back no other', async () => {
  const { chat, receive } = await start();
  // This message has no secure mark, so a secure one with the same id 8 and author must not
  // replace it. Number 9 below is stored as sent from the phone, for the case where the tablet
  // claims its id.
  const old = messageOf(8, boris, 2);
  await chat.commit([old]);
  await receive('text', 9, { text: 'Mine' });
  const before = chat.messages;
  // Each case is the expected failure followed by the arguments of `receive`. Apart from the two
  // about ids 8 and 9, they use id 1, which the chat doesn't hold, so none is refused for being
  // known.
  const cases: [failure: string, ...Parameters<typeof receive>][] = [
    ['Сообщение относится к другому общему чату.', 'text', 1, { text: 'a' }, boris, { room: 'a'.repeat(64) }],
    ['Сообщение относится к другому общему чату.', 'text', 1, { text: 'a', groupId: idOf(7) }],
    ['Сообщение относится к другому общему чату.', 'text', 1, { text: 'a' }, boris, { own: true }],
    ['Неподдерживаемое сообщение общего чата.', 'missed', 1, {}],
    ['Неподдерживаемое сообщение общего чата.', 'text', 1, { text: 'a', messageId: idOf(2) }],
    ['Неподдерживаемое сообщение общего чата.', 'text', 1, { text: 'a', location: {} }],
    [
      'Идентификатор уже принадлежит сообщению другого устройства.',
      'text',
      9,
      { text: 'a' },
      boris,
      { senderDevice: tablet },
    ],
    ['Идентификатор относится к старому сообщению.', 'text', 8, { text: 'a' }],
    ['Защищённый файл относится к другому сообщению.', 'text', 1, { text: 'a', secureMedia: media(1) }],
    ['Защищённый файл относится к другому сообщению.', 'attachment', 1, { attachment: photo, secureMedia: media(2) }],
    ['Не удалось проверить защищённый медиафайл.', 'attachment', 1, { attachment: photo }],
    ['Неверные участники сообщения.', 'text', 1, { text: 'a', recipients: [boris.publicKey] }],
    ['Неверные участники сообщения.', 'text', 1, { text: 'a', authorName: 'x'.repeat(81) }],
    ['Версия общего чата изменилась.', 'text', 1, { text: 'a', senderEpoch: idOf(7) }, anna],
    ['Повреждённое действие в общем чате.', 'delete', 1, { targetAuthor: clara.publicKey, ids: [idOf(1)] }],
    ['Повреждённое действие в общем чате.', 'receipt', 1, { targetAuthor: anna.publicKey, ids: [], stage: 'read' }],
  ];
  for (const [failure, ...message] of cases) {
    // The error is turned into a value. If the message were accepted, the value would be undefined
    // and the class check below would fail.
    const refusal = await receive(...message).catch((other: unknown) => other);
    expect(refusal, failure).toBeInstanceOf(GroupProtocolError);
    expect((refusal as Error).message).toBe(failure);
  }
  // The very same array must still be there: a refused message doesn't even cause an equal copy to
  // be stored.
  expect(chat.messages).toBe(before);
});

test('reception may pause, and a full queue of receipts keeps no message out', async () => {
  let isPaused = true;
  const { chat, receive } = await start(() => !isPaused);
  const paused = receive('text', 1, { text: 'Hi' });
  await expect(paused).rejects.toThrow('Получение сообщений приостановлено.');
  // The class matters here: a plain error means that the message comes again later, while
  // GroupProtocolError would give it up for good.
  await expect(paused).rejects.not.toBeInstanceOf(GroupProtocolError);
  // The pause holds back messages of others, not those from Anna's own devices.
  await receive('text', 2, { text: 'Own' }, anna);
  isPaused = false;
  const control = (id: number) => secureControl(chat, 'receipt', idOf(id), 1, {});
  // The queue is filled directly in the record. The next message is still stored, but its receipt
  // finds no room, so the length stays 2000.
  await chat.change(record => ({ ...record, controls: Array.from({ length: 2000 }, (_, id) => control(id)) }));
  await receive('text', 1, { text: 'Hi' });
  // Number 2 was stored first, yet number 1 precedes it, because the order follows the time.
  expect(chat.messages.map(({ text }) => text)).toEqual(['Hi', 'Own']);
  expect(chat.controls).toHaveLength(2000);
});

test('what was said of a message before it came holds, a deletion too, and is then forgotten', async () => {
  const { chat, receive, received } = await start();
  const to = (author: typeof anna, ...ids: number[]) => ({ targetAuthor: author.publicKey, ids: ids.map(idOf) });
  // Each control arrives before its target: a deletion of 1, a reaction to 2 and a receipt for 3.
  // Clara's reaction comes twice and is stored once, which leaves three waiting.
  await receive('delete', 11, to(boris, 1));
  await receive('reaction', 12, { targetAuthor: boris.publicKey, targetId: idOf(2), emoji: '👍' }, clara);
  await receive('reaction', 12, { targetAuthor: boris.publicKey, targetId: idOf(2), emoji: '👍' }, clara);
  await receive('receipt', 13, { ...to(anna, 3), stage: 'read' }, clara);
  expect(chat.applied?.archiveControls).toHaveLength(3);
  const voice = { mime: 'audio/mp4', duration: 1000, bytes: 3, base64: 'AQID' };
  // The deletion that waited strikes the voice message as it is stored, so its recording must be
  // gone from the blobs too.
  await receive('voice', 1, { voice });
  await receive('text', 2, { text: 'Hi' });
  await receive('text', 3, { text: 'Own' }, anna, { published: true });
  expect(chat.messages).toMatchObject([
    { deleted: true },
    { groupReactions: { [clara.publicKey]: { emoji: '👍' } } },
    { readBy: [clara.publicKey], status: 'queued' },
  ]);
  expect(await readBlob(chat, `${mediaPrefix(chat, chat.messages[0]!)}voice`)).toBeUndefined();
  // Of the three messages one is news: the first is deleted on arrival and the third is Anna's
  // own.
  expect(received).toHaveBeenCalledOnce();
  // When an own message was read no server could tell.
  expect(chat.applied?.archiveControls).toMatchObject([{ type: 'receipt' }]);
  // A deletion that finds its message takes effect at once and empties the text.
  await receive('delete', 14, to(boris, 2));
  expect(chat.messages[1]).toMatchObject({ deleted: true, text: '' });
});

test('an own message is sent or has failed, and not both', async () => {
  const { chat, endpoint, receive } = await start();
  // The second message has no recipients, so once published it is delivered at once, while the
  // first becomes queued.
  for (const id of [1, 2, 3]) await receive('text', id, { text: 'Own', ...(id === 2 && { recipients: [] }) }, anna);
  const control = secureControl(chat, 'reaction', idOf(1), 1, {});
  // A control of Anna's own waits in the queue, to show that `published` accepts its id as well as
  // a message's and removes it.
  await chat.commit([], [control]);
  const failure = (id: number, more: object = {}) =>
    endpoint.failed!({ room, id: idOf(id), queueId: idOf(1), device: phone, reason: 'removed', ...more }, guard);
  // Stands for a profile that changed during the call: the guard's error must come through to the
  // caller.
  const changed = () => {
    throw new Error('Another profile');
  };
  await expect(endpoint.published!(idOf(1), 1, changed)).rejects.toThrow('Another profile');
  for (const id of [idOf(1), idOf(2), control.id]) await endpoint.published!(id, 1, guard);
  // A failure hides the status, so one list shows both.
  const states = () => chat.messages.map(({ status, secureFailure }: GroupMessage) => secureFailure ?? status);
  expect([states(), chat.controls]).toEqual([['queued', 'delivered', 'pending'], []]);

  // Message 1 is already sent and can't fail any more. Message 3 can, but only on word from the
  // phone that sent it. The same failure may be repeated; another reason for it, or a confirmation
  // of delivery, is refused.
  await expect(failure(1)).rejects.toThrow('Доставленное сообщение нельзя пометить неотправленным.');
  await expect(failure(3, { device: tablet })).rejects.toThrow('Источник неотправленного сообщения изменился.');
  await failure(3);
  await failure(3);
  await expect(failure(3, { reason: 'closed' })).rejects.toThrow('Статус неотправленного сообщения изменился.');
  await expect(endpoint.published!(idOf(3), 1, guard)).rejects.toThrow('Противоречивое подтверждение доставки.');
  // A receipt that comes after the failure doesn't bring the message back: it still shows
  // 'removed'.
  await receive('receipt', 13, { targetAuthor: anna.publicKey, ids: [idOf(3)], stage: 'delivered' });
  expect(states()).toEqual(['queued', 'delivered', 'removed']);
});

test('what still comes in the ordinary way is kept aside, and the server is told nothing', async () => {
  const { chat } = await start();
  const row = await rowsFor(anna, group)(boris, 'text', 1, { text: 'Too late' });
  const acks: GroupInboxAck[] = [];
  // The row is neither shown nor acknowledged. It adds one to the recovery count, and the
  // archive's error tells the user that it was saved apart.
  expect(await chat.inbox.receiveArchiveBatch([row], undefined, acks)).toBeUndefined();
  expect([chat.messages, acks, await legacySecureRecoveryCount(anna.publicKey)]).toEqual([[], [], 1]);
  expect(chat.archive.error).toContain('сохранены отдельно');
});

test('of what was taken in while the group was an ordinary one, nothing is kept aside', async () => {
  const { chat } = await newGroupChat(anna, group);
  const write = rowsFor(anna, group);
  const about = { targetAuthor: boris.publicKey, targetId: idOf(1) };
  const rows = [
    await write(boris, 'text', 1, { text: 'Hi' }),
    await write(anna, 'receipt', 2, { targetAuthor: boris.publicKey, ids: [idOf(1)], stage: 'read' }),
    await write(clara, 'reaction', 3, { ...about, emoji: '👍' }),
    await write(clara, 'reaction', 4, { ...about, targetId: idOf(9), emoji: '👍' }),
  ];
  // The rows are taken in while the group is still ordinary, and the module is put in afterwards.
  // The last reaction names message 9, which isn't here, and it too must count as taken in.
  await ingestArchive(chat, rows);
  makeSecure();
  const acks: GroupInboxAck[] = [];
  // The same four rows come again after the switch. All four are acknowledged and none is kept
  // aside.
  await chat.inbox.receiveArchiveBatch(rows, undefined, acks);
  const unread = await write(boris, 'text', 6, { text: 'An older page' });
  // An older page, asked for by the reader, isn't stored or set aside either. Though the reply
  // says there is more, the chat stops offering older messages.
  await ingestArchive(chat, [unread], { reply: { items: [unread], hasMore: true }, mode: 'before' });
  expect(await legacySecureRecoveryCount(anna.publicKey)).toBe(0);
  expect([acks.length, chat.archive.hasOlder, chat.messages.length]).toEqual([rows.length, false, 1]);
  // A reaction the chat never took in shows the difference: this one is kept aside, and the count
  // goes from 0 to 1.
  await chat.inbox.receiveArchiveBatch([await write(clara, 'reaction', 5, { ...about, emoji: '🙏' })], undefined, acks);
  expect(await legacySecureRecoveryCount(anna.publicKey)).toBe(1);
});
