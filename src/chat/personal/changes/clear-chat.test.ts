/*
 * Checks that a cleared chat leaves nothing behind when the clear is interrupted by a kill or a
 * single failure at one of its writes. Four stored messages form the starting state. One callback
 * then clears the chat, and another compares what is still shown with the disk, the blobs, the
 * server's withdrawals and the packets received. A message is either still there with its content
 * or gone without a trace.
 */
import { beforeEach, expect, test } from 'vitest';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { createSharedLocation } from '@/model/messages/live-location';
import type { ChatMessage } from '@/model/messages/message-records';
import { newFriend, text } from '../conversation/conversation.fixture';
import { clearChat } from './clear-chat';
import { cutAtEachWrite, newServer, type Server, startChat } from './peer-server.fixture';

const now = Date.now();
const place = { latitude: 55, longitude: 37, accuracy: 1, updatedAt: now };
const photo = { name: 'a', mime: 'image/png', bytes: 1, parts: 1, digest: 'd'.repeat(64), kind: 'image' as const };
const [letter, picture, leaving, location] = [
  text(1, { text: 'Secret 1' }),
  text(2, { text: 'Secret 2', from: 'peer', attachment: photo }),
  text(3, { text: 'Secret 3', status: 'pending', attachment: photo }),
  text(4, { text: 'Secret 4', location: createSharedLocation(place, 3_600_000, now) }),
];

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

/** Whether the friend waits for the rest of a file whose message is gone. */
function isWaitedFor({ withdrawn }: Server, messages: readonly ChatMessage[]): boolean {
  // Only the message with the unsent file matters: once it is no longer shown, the server must
  // have its withdrawal.
  return !withdrawn.has(leaving.id) && !messages.some(({ id, deleted }) => id === leaving.id && !deleted);
}

test.each(['killed', 'one failure'] as const)('nothing stays of a cleared chat: %s at each write', async kind => {
  const friend = newFriend();
  const { chat: first, identity } = await startChat(newServer(friend));
  // The only file part put on the device, so the blob check further down stands for the picture
  // alone.
  await attachmentBlobs.set(`file:${identity.publicKey}:${friend.key}:peer:${picture.id}:0`, 'part');
  await first.serial(() => first.commit([letter, picture, leaving, location]));
  first.close();

  const isOnDisk = (words: string) => [...device.disk.values()].some(stored => stored.includes(words));
  const waits: boolean[] = [];
  const leftInTheEnd = await cutAtEachWrite(
    kind,
    friend,
    async ({ chat, server }) => {
      // The first flush uses up the wipe that follows a start, so later flushes remove content
      // only for messages that are listed as deleted.
      await chat.deletions.flushMessageDeletions();
      await clearChat(chat).catch(() => {});
      // This flush may meet the failure and is allowed to; the next one has to succeed.
      await chat.deletions.flushMessageDeletions().catch(() => {});
      await chat.deletions.flushMessageDeletions();
      waits.push(kind === 'one failure' && isWaitedFor(server, chat.messages));
    },
    async ({ chat, shown, received, server }) => {
      await chat.deletions.flushMessageDeletions();
      await chat.locations.flushLocations();
      const left = shown.messages.map(({ id }) => id);
      for (const message of [letter, picture, leaving, location]) {
        expect(isOnDisk(message.text)).toBe(left.includes(message.id));
      }
      expect([...device.blobs.values()].some(Boolean)).toBe(left.includes(picture.id));
      waits.push(isWaitedFor(server, shown.messages));
      // The friend keeps the messages, and hears that the location has ended.
      const isRunning = left.includes(location.id) && !shown.messages.at(-1)!.location!.stoppedAt;
      // toMatchObject also compares array lengths, so an ended location must give exactly one stop
      // packet and a running one none.
      expect(received()).toMatchObject(isRunning ? [] : [{ data: { messageId: location.id, stop: {} } }]);
      return left;
    },
  );
  expect([leftInTheEnd, waits.includes(true)]).toEqual([[], false]);
});
