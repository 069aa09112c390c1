/*
 * Checks how rows of the oldest inbox form become chat messages, receipts and reactions. `item`
 * builds a row from Boris whose clear fields repeat what is sealed inside, and `start` signs Anna
 * in at a scripted server. `deliver` answers the inbox with the given rows, refreshes the hub and
 * returns what was acknowledged during that refresh. Both tests hand over the same rows more than
 * once, so repeated delivery is covered as well.
 */
import { expect, test, vi } from 'vitest';
import { digestFile } from '@/core/crypto/codecs';
import { device } from '@/core/crypto/profile/device.fixture';
import { type PeerPacketType, type SealedBox, seal } from '@/core/crypto/sealed-packets';
import { randomBytes } from '@/platform/random';
import { groupOf, idOf, messageOf, newHub, newPerson, refusal, scriptedServer, signIn } from '../groups.fixture';
import type { GroupInboxRow } from '../hub/hub-records';

const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
const group = groupOf([anna, boris]);
const INBOX = '/api/groups/inbox';
/**
 * The two epochs differ on purpose: the receiver compares each of them with the row and with the
 * sealed data, so a mix-up of the two would show.
 */
const origin = { groupId: group.id, revision: 1, senderEpoch: idOf(2), recipientEpoch: idOf(1) };

function sealed(id: number, type: PeerPacketType, data: object): SealedBox {
  const head = { v: 1, id: idOf(id), from: boris.publicKey, to: anna.publicKey, mode: 'vps-relay', time: id } as const;
  return seal({ ...head, type, data: { ...origin, messageId: idOf(id), ...data } }, boris, randomBytes);
}

const item = (id: number, kind: PeerPacketType, data: object, more: object = {}): GroupInboxRow => {
  const row = { ...origin, id: idOf(id), sender: boris.publicKey, recipient: anna.publicKey, kind };
  // `more` is spread last, so it can make the clear row disagree with its sealed content, as `{
  // kind: 'receipt' }` does for a sealed text.
  return { ...row, ...sealed(id, kind, data), ...more };
};

/** Anna's phone at a server that knows the oldest form only. */
async function start() {
  await signIn(anna);
  const server = scriptedServer([group]);
  server.answers['/api/groups/policy'] = () => ({ protocol: 1 });
  const received = vi.fn();
  const hub = await newHub(server.client, { received });
  await hub.initialize();
  const deliver = async (...items: GroupInboxRow[]) => {
    server.answers[INBOX] = () => ({ items });
    // Emptied before each refresh, so that the acknowledgements returned below belong to this
    // delivery alone.
    server.requests.length = 0;
    await hub.refresh();
    return server.sent('/api/groups/ack').flatMap(body => (body as { items: object[] }).items);
  };
  return { hub, server, received, deliver, chat: hub.conversations.get(group.id)! };
}

test('messages, receipts and reactions come in one by one, and a damaged one is refused once', async () => {
  const { chat, deliver, received } = await start();
  // The reaction and the receipt below need their target, message 50, to be stored already.
  await chat.commit([messageOf(50, anna, 1, { from: 'me', status: 'queued', recipients: [boris.publicKey] })]);
  const voice = { mime: 'audio/mp4', duration: 1000, bytes: 3, base64: 'AQID' };
  const items = [
    item(1, 'text', { text: 'Hi' }),
    item(2, 'voice', { voice }),
    item(3, 'text', { text: '' }),
    item(4, 'reaction', { targetAuthor: anna.publicKey, targetId: idOf(50), emoji: '👍' }),
    item(5, 'receipt', { targetAuthor: anna.publicKey, ids: [idOf(50)], stage: 'read' }),
    item(6, 'text', { text: 'Hi' }, { kind: 'receipt' }),
    item(7, 'file-part', {}),
  ];
  const told = (await deliver(...items)) as { id: string; rejected?: true }[];
  // Row 3 has no text, row 6 is a text that its row calls a receipt, and row 7 is a file part,
  // which is no message by itself.
  expect(told.filter(({ rejected }) => rejected).map(({ id }) => id)).toEqual([idOf(3), idOf(6), idOf(7)]);
  expect(told).toHaveLength(7);
  expect(chat.messages).toMatchObject([
    { text: 'Hi', authorName: 'Boris', authorColorIndex: 1 },
    { text: 'Голосовое сообщение' },
    { status: 'delivered', readBy: [boris.publicKey], groupReactions: { [boris.publicKey]: { emoji: '👍' } } },
  ]);
  expect(chat.messages[2]!.readAt).toBeGreaterThan(0);
  // Only the text and the voice message alert the user.
  expect(received).toHaveBeenCalledTimes(2);
  await deliver(...items);
  expect((await chat.storedRecord()).rejected).toHaveLength(3);
  expect([chat.messages.length, received.mock.calls.length]).toEqual([3, 2]);
});

test('a file is here whole, or nothing of it', async () => {
  const { chat, server, deliver } = await start();
  const digest = await digestFile(new Uint8Array([1, 2, 3]));
  const attachment = { name: 'a.txt', mime: 'text/plain', kind: 'file', bytes: 3, parts: 1, digest };
  const row = item(1, 'attachment', { attachment });
  // One answer for each delivery, in this order: a server failure, a part that doesn't match the
  // digest, and the right part.
  const parts: (() => unknown)[] = [
    () => Promise.reject(refusal(500, 'Down')),
    () => sealed(1, 'file-part', { index: 0, base64: 'AQIE' }),
    () => sealed(1, 'file-part', { index: 0, base64: 'AQID' }),
  ];
  server.answers['/api/groups/files/part'] = () => parts.shift()!();
  // A server failure says nothing about the file, so the row stays unacknowledged and can come
  // again. A damaged file is acknowledged as rejected.
  expect(await deliver(row)).toEqual([]);
  expect(await deliver(row)).toMatchObject([{ rejected: true }]);
  expect([chat.messages, [...device.blobs.values()].filter(Boolean)]).toEqual([[], []]);
  expect(await deliver(row)).toEqual([{ groupId: group.id, sender: boris.publicKey, id: idOf(1) }]);
  expect(chat.messages).toMatchObject([{ text: 'a.txt', status: 'delivered' }]);
});
