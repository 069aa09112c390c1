import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { STATUS_STORY_DURATION_MS, type StatusStory } from '@/core/formats/special-content';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import type { ChatMessage } from '@/model/messages/message-records';
import type { Conversation } from '../conversation/conversation';
import { idOf, newFriend, text } from '../conversation/conversation.fixture';
import { receivePacket } from '../reception/receive-packet';
import { cutAtEachWrite, newServer, startChat } from './peer-server.fixture';

const DAY = STATUS_STORY_DURATION_MS;
const attachment = { name: 'a', mime: 'image/png', bytes: 1, parts: 1, digest: 'd'.repeat(64), kind: 'image' as const };

/** What the history still has, whether people see it or not. */
const held = ({ messages }: Conversation) => messages.filter(({ deleted }) => !deleted).map(({ id }) => id);

function status(number: number, createdAt: number, more: Partial<ChatMessage> = {}) {
  const statusStory: StatusStory = { id: idOf(900 + number), createdAt, expiresAt: createdAt + DAY };
  return { ...text(number, { attachment, ...more }), statusStory };
}

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

afterEach(() => {
  vi.useRealTimers();
});

test.each(['killed', 'one failure'] as const)('an own status is deleted for both: %s at each write', async kind => {
  const friend = newFriend();
  const first = await startChat(newServer(friend));
  const message = status(1, Date.now());
  await first.chat.serial(() => first.chat.commit([message, text(2)]));
  first.chat.close();
  const left = await cutAtEachWrite(
    kind,
    friend,
    async ({ chat }) => {
      await chat.publications.deleteStory(message.statusStory).catch(() => {});
      await chat.publications.deleteStory(message.statusStory);
    },
    async ({ chat, received }, server) => {
      await chat.publications.flushStoryDeletions();
      const isDeleted = held(chat).length === 1;
      expect(received().map(({ data }) => data)).toMatchObject(
        isDeleted ? [{ storyDeletion: message.statusStory }] : [],
      );
      expect(server.revokedFiles.flat().includes(message.id)).toBe(isDeleted);
      expect(await chat.publications.storyDeleted('me', message.statusStory.id)).toBe(isDeleted);
      return held(chat);
    },
  );
  expect(left).toEqual([text(2).id]);
});

test('of a status that the friend has deleted nothing stays', async () => {
  const server = newServer();
  const { chat, identity, friend } = await startChat(server);
  const message = status(1, Date.now(), { from: 'peer' });
  await attachmentBlobs.set(`file:${identity.publicKey}:${friend.key}:peer:${message.id}:0`, 'part');
  await chat.serial(() => chat.commit([message]));
  const deletion = { messageId: idOf(5), storyDeletion: message.statusStory };
  await receivePacket(chat, friend.packet(identity.publicKey, 'receipt', deletion, idOf(5)));
  await chat.deletions.flushMessageDeletions();
  expect(held(chat)).toEqual([]);
  expect([...device.blobs.values()].some(Boolean)).toBe(false);
});

test('what has ended or was replaced goes, and the rest is sent again one by one', async () => {
  const now = Date.now();
  vi.useFakeTimers({ now, toFake: ['Date'] });
  const { chat, shown } = await startChat(newServer());
  const retry = vi.spyOn(chat, 'retry').mockResolvedValue();
  const cover = (number: number, more: Partial<ChatMessage>) =>
    text(number, { attachment, profileCover: { revision: 'a'.repeat(32), updatedAt: 5 }, ...more });
  const [ended, running] = [
    status(1, now - DAY, { status: 'pending' }),
    status(2, now - DAY + 60_000, { status: 'pending' }),
  ];
  const [older, newer] = [cover(3, { from: 'peer' }), cover(4, { from: 'peer' })];
  const own = cover(5, { status: 'pending' });
  await chat.serial(() => chat.commit([ended, running, older, newer, own]));

  await chat.publications.flushSpecialMessages();
  await chat.publications.flushSpecialMessages();
  expect(held(chat)).toEqual([running, newer, own].map(({ id }) => id));
  expect(shown.messages).toEqual([]);
  expect(retry.mock.calls).toEqual([[running.id]]);

  vi.setSystemTime(now + 60_000);
  await chat.publications.flushSpecialMessages();
  expect(held(chat)).toEqual([newer, own].map(({ id }) => id));
  expect(retry.mock.calls).toEqual([[running.id], [own.id]]);
});
