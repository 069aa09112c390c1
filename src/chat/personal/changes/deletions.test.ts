/*
 * Checks deletions on this device and for both sides, from the call to what the server and the
 * friend get. The first test interrupts a deletion at its writes and demands that each message is
 * either wholly there or wholly gone. The others cover a server that refuses one message, polls
 * that have nothing left to do, and messages that may not be deleted for both.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import type { Attachment } from '@/core/formats/attachment';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import type { ChatMessage } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store.memory';
import type { Conversation } from '../conversation/conversation';
import { newFriend, text } from '../conversation/conversation.fixture';
import { cutAtEachWrite, newServer, type Server, type Started, startChat } from './peer-server.fixture';

const attachment: Attachment = {
  name: 'a.pdf',
  mime: 'application/pdf',
  bytes: 10,
  parts: 1,
  digest: 'd'.repeat(64),
  kind: 'file',
};
/**
 * Both own messages have a file, but only the queued one is expected to be withdrawn from the
 * server; the delivered one has already left.
 */
const delivered = text(1, { text: 'Secret 1', status: 'delivered', attachment });
const queued = text(2, { text: 'Secret 2', status: 'queued', attachment });
const other = text(3, { from: 'peer' });

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

/**
 * Starts a chat, stores a file part for both own messages and then commits the history.
 */
async function startWithMessages(server: Server, messages: readonly ChatMessage[] = [delivered, queued, other]) {
  const started = await startChat(server);
  const { chat, identity, friend } = started;
  for (const { id } of [delivered, queued]) {
    await attachmentBlobs.set(`file:${identity.publicKey}:${friend.key}:me:${id}:0`, 'part');
  }
  await chat.serial(() => chat.commit(messages));
  return started;
}

const isOnDisk = (words: string) => [...device.disk.values()].some(stored => stored.includes(words));
/**
 * Packets of another kind have no messageDeletion; stringify then gives undefined, which the
 * optional call turns into no match.
 */
const deletionsOf = ({ received }: Started, { id }: ChatMessage) =>
  received().filter(({ data }) => JSON.stringify(data.messageDeletion)?.includes(id));

test.each([
  ['all', 'killed'],
  ['all', 'one failure'],
  ['me', 'killed'],
  ['me', 'one failure'],
] as const)('a deletion for %s happens to a message as a whole: %s at each write', async (scope, kind) => {
  const friend = newFriend();
  // Only stored state is needed from this session, so it is closed before the interrupted runs
  // begin.
  (await startWithMessages(newServer(friend))).chat.close();
  const leftInTheEnd = await cutAtEachWrite(
    kind,
    friend,
    async ({ chat }) => {
      await chat.deleteMessages([delivered, queued], scope).catch(() => {});
      // A flush that does work on a command still reports it as unfinished, so a second poll can
      // confirm it or repeat what failed.
      for (let poll = 0; poll < 2; poll++) await chat.deletions.flushMessageDeletions().catch(() => {});
    },
    async (started, server) => {
      await started.chat.deletions.flushMessageDeletions();
      const left = started.shown.messages.map(({ id }) => id);
      for (const message of [delivered, queued]) {
        const isDeleted = !left.includes(message.id);
        // A key may remain with an empty part, which counts as removed.
        expect([...device.blobs].some(([key, part]) => part && key.includes(message.id))).toBe(!isDeleted);
        expect(isOnDisk(message.text)).toBe(!isDeleted);
        // The friend hears of a deletion for both exactly once, even when the run was interrupted,
        // and never of one made only here.
        expect(deletionsOf(started, message)).toHaveLength(isDeleted && scope === 'all' ? 1 : 0);
      }
      // The friend is to have what is still there, and not what isn't.
      expect(server.withdrawn.has(queued.id)).toBe(!left.includes(queued.id));
      // A message the server has already delivered has its files revoked and is not withdrawn.
      expect(server.withdrawn.has(delivered.id)).toBe(false);
      return left;
    },
  );
  expect(leftInTheEnd).toEqual([other.id]);
});

/** What a poll does for a chat. */
async function pollOnce(chat: Conversation): Promise<void> {
  await Promise.all([chat.reads.flushReadReceipts(), chat.reactions.flushReactions(), chat.locations.flushLocations()]);
  await Promise.all([
    chat.publications.flushSpecialMessages(),
    chat.deletions.flushMessageDeletions(),
    chat.publications.flushStoryDeletions(),
  ]);
}

test('a deletion that fails holds back no other, and a finished one costs nothing', async () => {
  const server = newServer();
  const started = await startWithMessages(server);
  const { chat } = started;
  // Refuses calls that concern the delivered message and lets the queued one through.
  server.refuses = (_, ids) => {
    if (ids.includes(delivered.id)) throw new Error('Not this one');
  };
  await chat.deleteMessages([delivered, queued], 'all');
  // The flush that the deletion starts by itself swallows its errors; this one reports the
  // refusal.
  await expect(chat.deletions.flushMessageDeletions()).rejects.toThrow('Not this one');
  expect(deletionsOf(started, queued)).toHaveLength(1);
  expect(deletionsOf(started, delivered)).toHaveLength(0);

  server.refuses = () => {};
  // More polls than the work needs: the command must be sent once and not again.
  for (let poll = 0; poll < 3; poll++) await pollOnce(chat);
  expect(deletionsOf(started, delivered)).toHaveLength(1);

  // Spies are set only after everything is finished, so the next poll must manage without a single
  // read of the store or call to the server.
  const reads = (['getItem', 'multiGet', 'getKeys', 'getAllKeys'] as const).map(name => vi.spyOn(keyValueStore, name));
  const { calls } = server;
  await pollOnce(chat);
  expect(reads.map(read => read.mock.calls.length)).toEqual([0, 0, 0, 0]);
  expect(server.calls).toBe(calls);
  vi.restoreAllMocks();
});

test('only own messages are deleted for both, and again without harm', async () => {
  const cover = text(4, { profileCover: { revision: 'a'.repeat(32), updatedAt: 1 } });
  const started = await startWithMessages(newServer(), [delivered, queued, other, cover]);
  const { chat, shown } = started;
  for (const message of [other, cover, text(9)]) {
    // Each pair joins a message that may be deleted with one that may not: from the peer, a
    // profile cover, or not in the history. The whole call has to fail and leave the queued
    // message alone.
    const deletion = chat.deleteMessages([queued, message], 'all');
    await expect(deletion).rejects.toThrow('Удалить у всех можно только свои сообщения.');
  }
  expect(shown.messages).toHaveLength(3);

  await chat.deleteMessages([queued], 'all');
  // The queued message already has a command, so only the delivered one gets a new one.
  await chat.deleteMessages([queued, delivered], 'all');
  await chat.deletions.flushMessageDeletions();
  expect(deletionsOf(started, queued)).toHaveLength(1);
  // A copy from elsewhere, as an import brings it, changes nothing.
  await chat.serial(() => chat.commit([queued]));
  expect(shown.messages.map(({ id }) => id)).toEqual([other.id]);
});
