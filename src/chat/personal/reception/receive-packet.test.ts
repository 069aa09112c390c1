import { beforeEach, expect, test, vi } from 'vitest';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import type { PeerPacket, PeerPacketType } from '@/core/crypto/sealed-packets';
import { loadVoice } from '@/core/storage/media/voice-store';
import type { ChatMessage } from '@/model/messages/message-records';
import { mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import { randomBytes } from '@/platform/random';
import { cutAtEachWrite, newServer, type Started, startChat } from '../changes/peer-server.fixture';
import { idOf, newFriend, text } from '../conversation/conversation.fixture';
import { receivePacket } from './receive-packet';

const friend = newFriend();

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

async function start(...messages: ChatMessage[]) {
  const started = await startChat(newServer(friend));
  await started.chat.serial(() => started.chat.commit(messages));
  return { ...started, receive: receiver(started) };
}

/** Hands a packet of the friend over, as the inbox does. */
function receiver({ chat, identity }: Started) {
  return (type: PeerPacketType, data: object, id = idOf(1), changes: Partial<PeerPacket> = {}) =>
    receivePacket(chat, { ...friend.packet(identity.publicKey, type, data as never, id), ...changes });
}

const voice = { mime: 'audio/mp4', duration: 1000, bytes: 3, base64: 'AAAA' };

test.each([
  ['text', { text: 'Hello' }, 'killed'],
  ['voice', { voice }, 'killed'],
  ['voice', { voice }, 'one failure'],
] as const)('a %s is there once, wherever its reception was cut (%#)', async (type, data, kind) => {
  let isTaken = false;
  await cutAtEachWrite(
    kind,
    friend,
    async started => {
      isTaken = false;
      isTaken = await receiver(started)(type, data);
    },
    async next => {
      // The server has forgotten what was taken.
      if (isTaken) expect(next.chat.messages).toHaveLength(1);
      else expect(await receiver(next)(type, data)).toBe(true);
      expect(next.chat.messages).toMatchObject([{ id: idOf(1), from: 'peer', status: 'delivered' }]);
      expect(next.received().at(-1)).toMatchObject({ type: 'receipt', data: { messageId: idOf(1) } });
      if (type === 'voice') await loadVoice(next.identity, friend.key, 'peer', idOf(1));
    },
  );
});

test('a deleted message does not come back, not even when its deletion was faster', async () => {
  const { chat, receive, shown, received } = await start();
  await receive('text', { text: 'Seen, then deleted' });
  await chat.deleteMessages([{ id: idOf(1), from: 'peer' }], 'me');
  const deletion = { messageId: idOf(9), messageDeletion: { v: 1, ids: [idOf(2), idOf(3)] } };
  expect(await receive('receipt', deletion, idOf(9))).toBe(true);

  // Its author had reacted to it. On a device that never had it, that waits for nothing.
  const reaction = { messageId: idOf(2), author: friend.key, emoji: '👍' };
  expect(await receive('reaction', reaction, idOf(10))).toBe(true);
  expect(await receive('text', { text: 'Seen, then deleted' })).toBe(true);
  expect(await receive('text', { text: 'Never seen' }, idOf(2))).toBe(true);
  expect(await receive('voice', { voice }, idOf(3))).toBe(true);
  expect(shown.messages).toEqual([]);
  expect([...device.disk.values()].some(stored => /Seen|Never/.test(stored))).toBe(false);
  await expect(loadVoice(chat.identity, friend.key, 'peer', idOf(3))).rejects.toThrow();
  expect(
    received()
      .slice(-3)
      .map(({ data }) => data.messageId),
  ).toEqual([idOf(1), idOf(2), idOf(3)]);
});

test('a text counts as read once it is stored and before the eyes of the user, not earlier', async () => {
  let isOnScreen = false;
  const server = newServer(friend);
  const { chat, identity } = await startChat(server);
  chat.hooks.canReadIncomingText = () => isOnScreen;
  const commit = vi.spyOn(chat, 'commit');
  const receive = receiver({ chat, identity } as Started);
  await receive('text', { text: 'In the pocket' });
  isOnScreen = true;
  await receive('text', { text: 'On the screen' }, idOf(2));
  expect(commit.mock.calls.slice(0, 2).map(([[message]]) => message?.readAt)).toEqual([undefined, undefined]);
  expect(server.packets(identity.publicKey).map(({ data }) => data)).toEqual([
    { messageId: idOf(1) },
    { messageId: idOf(2), messageIds: [idOf(2)], status: 'read' },
  ]);
});

const share = { latitude: 1, longitude: 2, accuracy: 3 };

test('a reaction and a location wait for their message, and the later one holds', async () => {
  const { chat, receive } = await start(text(1), text(2, { deleted: true, text: '' }));
  const me = chat.identity.publicKey;
  const startedAt = Date.now() - 1000;
  const location = { ...share, updatedAt: startedAt, startedAt, expiresAt: startedAt + 3_600_000, sequence: 0 };
  const moved = { messageId: idOf(5), location: { ...location, latitude: 9, sequence: 1 } };
  const ended = { ...location, startedAt: 1, updatedAt: 1, expiresAt: 3_600_000 };

  expect(await receive('location', moved, idOf(6))).toBe(false);
  expect(await receive('location', { messageId: idOf(5), location: ended }, idOf(7))).toBe(true);
  // Of all positions only the newest waits: on a phone that never had the message they would fill the inbox.
  const next = { messageId: idOf(5), location: { ...location, latitude: 8, sequence: 2 } };
  expect([await receive('location', next, idOf(9)), await receive('location', moved, idOf(6))]).toEqual([false, true]);
  expect(await receive('reaction', { messageId: idOf(5), author: friend.key, emoji: '👍' }, idOf(8))).toBe(false);
  // Nobody waits for ever: not for what an older backup lacks, nor for what the user wrote on another device.
  const old = { time: Date.now() - 3_700_000 };
  expect(await receive('reaction', { messageId: idOf(5), author: friend.key, emoji: '👍' }, idOf(8), old)).toBe(true);
  expect(await receive('reaction', { messageId: idOf(4), author: me, emoji: '👍' }, idOf(14))).toBe(true);
  await receive('text', { text: 'Here', location }, idOf(5));
  expect(await receive('location', next, idOf(9))).toBe(true);

  const time = Date.now();
  const react = (messageId: string, emoji: string, id: string, at = time) =>
    receive('reaction', { messageId, author: me, emoji }, id, { time: at });
  expect(await react(idOf(2), '👍', idOf(10))).toBe(true);
  await react(idOf(1), '👍', idOf(12));
  await react(idOf(1), '🙏', idOf(11));
  await react(idOf(1), '😢', idOf(13), time - 1);

  const find = (id: string) => chat.messages.find(message => message.id === id);
  expect(find(idOf(5))?.location).toMatchObject({ latitude: 8, sequence: 2 });
  expect(find(idOf(1))?.reactions?.peer).toEqual({ emoji: '👍', time, id: idOf(12) });
  expect(find(idOf(2))?.reactions).toBeUndefined();
});

test('a receipt moves messages on, whatever else it names, and frees what was kept for another attempt', async () => {
  const failed = { secureRoom: 'a'.repeat(64), secureSender: 'b'.repeat(32), secureFailure: 'closed' } as const;
  const video = { sourceBytes: 9, reservedBytes: 9, maxSegments: 2, durationMs: 900, segmentDurationMs: 500 };
  const givenUp: Partial<ChatMessage> = {
    attachment: mediaV2ProvisionalAttachment({ name: 'a.mp4', reservedBytes: 9 }),
    mediaV2: { v: 2, state: 'open', ...video },
    mediaDownload: 'failed',
    mediaV2SendCancelled: true,
  };
  const { chat, receive } = await start(
    text(1),
    text(2, { ...failed, status: 'pending' }),
    text(3, { from: 'peer' }),
    text(6, { ...givenUp, status: 'pending' }),
  );
  const announcement = text(4, { status: 'queued' });
  const staged = `${chat.historyKey}:admin-pending:${idOf(4)}`;
  device.disk.set(staged, encryptLocal(announcement, chat.identity, randomBytes));
  const outbox = `${chat.historyKey}:outbox:${idOf(1)}`;
  device.disk.set(outbox, '{}');

  const messageIds = [1, 2, 3, 4, 5, 6].map(idOf);
  expect(await receive('receipt', { messageId: idOf(1), messageIds, status: 'read' }, idOf(9))).toBe(true);
  expect(chat.messages.map(({ id, status, readAt }) => [id, status, readAt !== undefined])).toEqual([
    [idOf(1), 'delivered', true],
    [idOf(2), 'pending', false],
    [idOf(3), 'sent', false],
    [idOf(4), 'delivered', true],
    [idOf(6), 'pending', false],
  ]);
  expect(device.disk.has(outbox)).toBe(false);
});

test('a status that ended or was deleted, and a cover that was replaced, leave nothing but a receipt', async () => {
  const { chat, receive, shown, received } = await start();
  const attachment = { name: 'a.png', mime: 'image/png', bytes: 1, parts: 1, digest: 'a'.repeat(64), kind: 'image' };
  const storyOf = (id: string, createdAt: number) => ({ id, createdAt, expiresAt: createdAt + 86_400_000 });
  const [live, ended] = [storyOf(idOf(20), Date.now()), storyOf(idOf(21), 1000)];
  const cover = (updatedAt: number) => ({
    text: 'Cover',
    profileCover: { revision: idOf(updatedAt), updatedAt, removed: true },
  });
  expect(await receive('attachment', { attachment, statusStory: live }, idOf(1))).toBe(false);
  await receive('receipt', { messageId: idOf(2), storyDeletion: live }, idOf(2));
  await receive('text', cover(2000), idOf(3));
  expect(received()).toHaveLength(1);

  expect(await receive('attachment', { attachment, statusStory: live }, idOf(1))).toBe(true);
  expect(await receive('attachment', { attachment, statusStory: ended }, idOf(4))).toBe(true);
  expect(await receive('text', cover(1000), idOf(5))).toBe(true);
  expect(received().map(({ data }) => data.messageId)).toEqual([3, 1, 4, 5].map(idOf));
  expect(chat.messages.map(({ id }) => id)).toEqual([idOf(3)]);
  expect(shown.messages).toEqual([]);
});
