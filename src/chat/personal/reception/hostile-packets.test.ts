/*
 * Sends packets with malformed or oversized content to a running chat and checks that they leave
 * no trace. `start` connects a chat to a fake server, and its `deliver` puts a friend's packet
 * into an envelope and hands that to the chat's inbox. In the table test the bad packet goes
 * between two ordinary ones, so the chat has to work both before and after it. The second test
 * covers the opposite case: extreme clock values that are still valid and have to be accepted.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { newServer, startChat } from '../changes/peer-server.fixture';
import { idOf, newFriend } from '../conversation/conversation.fixture';

const friend = newFriend();
const stranger = 'f'.repeat(64);
/**
 * Begins with idOf(1), the `messageId` of the cases that use it, so the receipt's list starts as a
 * receipt's list must and its length is what stands out.
 */
const manyIds = Array.from({ length: 100_000 }, (_, seed) => idOf(seed + 1));
const now = Date.now();
const file = { name: 'a.pdf', mime: 'application/pdf', bytes: 1, parts: 1, digest: 'a'.repeat(64), kind: 'file' };
const place = {
  latitude: 1,
  longitude: 2,
  accuracy: 3,
  updatedAt: now,
  startedAt: now,
  expiresAt: now + 1e6,
  sequence: 0,
};

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

async function start() {
  const server = Object.assign(newServer(friend), { ack: vi.fn() });
  const { chat, identity, shown } = await startChat(server);
  // The spread replaces whole members: a case that gives only `time` keeps the text 'Hello', while
  // one that gives `data` loses it entirely.
  const deliver = (packet: Partial<PeerPacket>) =>
    chat.inbox.receive(friend.envelope({ ...friend.packet(identity.publicKey, 'text', { text: 'Hello' }), ...packet }));
  return { chat, shown, server, deliver };
}

// 'toString' and '__proto__' are names that a plain object inherits, so a careless lookup by type
// or author would find something instead of undefined.
test.each<[string, Partial<Record<keyof PeerPacket, unknown>>]>([
  ['a time that no calendar has', { time: 1e300 }],
  ['an unknown type', { type: 'toString' }],
  ['another connection', { mode: 'p2p-vps' }],
  ['an endless text', { data: { text: 'a'.repeat(1e6) } }],
  ['no text', { data: { text: ' \n ' } }],
  ['a quote of a stranger', { data: { text: 'a', replyTo: { id: idOf(1), author: stranger, text: 'b' } } }],
  ['a place that is nowhere', { data: { text: 'a', location: { ...place, latitude: 1e308 } } }],
  ['a place for ever', { data: { text: 'a', location: { ...place, expiresAt: 8e15 } } }],
  ['a recording of another length', { type: 'voice', data: { voice: { mime: 'audio/mp4', duration: 1, bytes: 1e6 } } }],
  ['a file that leaves its folder', { type: 'attachment', data: { attachment: { ...file, name: '../../a' } } }],
  ['a file without end', { type: 'attachment', data: { attachment: { ...file, bytes: 1e15, parts: 4e9 } } }],
  [
    'a status of the old kind',
    {
      type: 'attachment',
      data: {
        attachment: { ...file, kind: 'image', mime: 'image/png' },
        statusStory: { id: idOf(2), createdAt: now, expiresAt: now + 86_400_000 },
      },
    },
  ],
  [
    'a reaction from tomorrow',
    { type: 'reaction', time: now + 1e8, data: { messageId: idOf(7), author: friend.key, emoji: '👍' } },
  ],
  ['a reaction to a stranger', { type: 'reaction', data: { messageId: idOf(7), author: '__proto__', emoji: '👍' } }],
  ['a receipt for everything', { type: 'receipt', data: { messageId: idOf(1), messageIds: manyIds } }],
  [
    'a deletion of everything',
    { type: 'receipt', data: { messageId: idOf(1), messageDeletion: { v: 1, ids: manyIds } } },
  ],
  ['an envelope without content', { type: 'social', data: { mode: 'support' } }],
  [
    'a nameless profile',
    { type: 'receipt', data: { messageId: idOf(1), contactProfile: { name: '\n', revision: 1, previousNames: [] } } },
  ],
])('%s is not taken, and leaves nothing behind', async (_name, packet) => {
  const { deliver, server, shown } = await start();
  await deliver({ id: idOf(7), data: { text: 'Before' } });
  // Taken after the first message, so that what an ordinary delivery stores is already counted.
  // Key names are compared, not their values.
  const before = [...device.disk.keys()];
  await deliver(packet as Partial<PeerPacket>).catch(() => {});
  // The one call belongs to 'Before'. Without `fastAck` the inbox awaits the acknowledgement, so
  // the count is final once `deliver` settles.
  expect(server.ack).toHaveBeenCalledTimes(1);
  expect([...device.disk.keys()]).toEqual(before);

  await deliver({ id: idOf(8), data: { text: 'After' } });
  expect(server.ack).toHaveBeenCalledTimes(2);
  expect(shown.messages.map(message => message.text)).toEqual(['Before', 'After']);
});

test('clocks that are wild but possible do not disturb the others, and nothing stays below all that comes later', async () => {
  const { deliver, shown, chat } = await start();
  // 8.64e15 milliseconds either side of 1970 is the limit of a JavaScript Date, so these two are
  // still dates, unlike the 1e300 in the table above.
  await deliver({ id: idOf(1), time: 8.64e15, data: { text: 'From the last day' } });
  await deliver({ id: idOf(2), time: -8.64e15, data: { text: 'From the first' } });
  await deliver({ id: idOf(3), data: { text: 'From today \u202egnp.exe', unknown: { of: 'a later version' } } });
  // Message 3 is listed after message 1, although 1 claims the last possible day.
  expect(shown.messages.map(message => message.id)).toEqual([2, 1, 3].map(idOf));
  for (const { time } of shown.messages) expect(() => new Date(time).toISOString()).not.toThrow();

  // A second start on the same device must show the same list, so order and times have to survive
  // being stored.
  chat.close();
  const next = await startChat(newServer(friend));
  expect(next.shown.messages).toEqual(shown.messages);
});
