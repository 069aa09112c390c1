/*
 * Tests that the peer hears of reads and reactions once and correctly, even when the server
 * refuses a packet or a write is cut short. Each test commits messages straight into a chat on a
 * fixture server, acts on them, and then looks at what `received()` returns. Refusals are set
 * through `server.refuses`, which can be replaced while the chat runs.
 */
import { beforeEach, expect, test } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { newFriend, text } from '../conversation/conversation.fixture';
import { cutAtEachWrite, newServer, startChat } from './peer-server.fixture';

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

test('every read message is told of once, and one refused receipt holds back no other', async () => {
  const server = newServer();
  const { chat, received } = await startChat(server);
  const attachment = {
    name: 'a',
    mime: 'image/png',
    bytes: 1,
    parts: 1,
    digest: 'd'.repeat(64),
    kind: 'image' as const,
  };
  // Numbers 0 to 252 make 253 messages. The remainder is 1 for 1, 101 and 201, so 3 are previews
  // and 250 are whole.
  const messages = Array.from({ length: 253 }, (_, number) =>
    text(number + 1, {
      from: 'peer',
      // Of three only a preview has come so far.
      ...(number % 100 === 1 && { attachment: { ...attachment, delivery: { v: 1 } }, mediaDownload: 'pending' }),
    }),
  );
  await chat.serial(() => chat.commit([...messages, text(300)]));
  const ids = messages.map(({ id }) => id);
  let isRefused = false;
  // Every second call throws, beginning with the first, so `markRead` rejects although some
  // receipts get through.
  server.refuses = () => {
    isRefused = !isRefused;
    if (isRefused) throw new Error('Not now');
  };
  await expect(chat.markRead([...ids, text(300).id])).rejects.toThrow('Not now');
  server.refuses = () => {};
  // The refused receipts still wait in the history, and this flush sends them. Reading the same
  // ids again then finds `readAt` set and adds nothing.
  await chat.reads.flushReadReceipts();
  await chat.markRead(ids);

  const receipts = received().map(({ data }) => data as { [list: string]: string[] });
  const previews = receipts.flatMap(({ previewReadIds }) => previewReadIds ?? []);
  const whole = receipts.flatMap(({ messageIds }) => messageIds ?? []);
  // `sort()` without a comparator orders numbers as text, which puts 3 between 100 and 50.
  expect(receipts.map(({ messageIds, previewReadIds }) => (messageIds ?? previewReadIds)!.length).sort()).toEqual([
    100, 100, 3, 50,
  ]);
  expect(previews).toHaveLength(3);
  // An id told twice, or that of `text(300)`, would make this list longer than `ids`.
  expect([...previews, ...whole].sort()).toEqual(ids);
});

test.each(['killed', 'one failure'] as const)(
  'the friend sees the reaction that is shown: %s at each write',
  async kind => {
    const friend = newFriend();
    const first = await startChat(newServer(friend));
    const message = text(1, { from: 'peer' });
    await first.chat.serial(() => first.chat.commit([message, text(2)]));
    first.chat.close();
    const inTheEnd = await cutAtEachWrite(
      kind,
      friend,
      async ({ chat }) => {
        await chat.react(message, '👍').catch(() => {});
        await chat.react(message, '❤️').catch(() => {});
        // The same emoji a second time takes the reaction back, so an uncut run ends with an empty
        // emoji.
        await chat.react(message, '❤️');
      },
      async ({ chat, shown, received }) => {
        await chat.reactions.flushReactions();
        const own = shown.messages[0]!.reactions?.me;
        // The newest by its own time counts, not the last to arrive. When there is no reaction on
        // either side, both are undefined and the comparison still holds.
        const latest = received()
          .sort((one, other) => one.time - other.time)
          .at(-1);
        expect(latest?.data.emoji).toBe(own?.emoji);
        expect(latest?.id).toBe(own?.id);
        return own;
      },
    );
    expect(inTheEnd).toMatchObject({ emoji: '' });
  },
);

test('a reaction that fails holds back no other', async () => {
  const server = newServer();
  const { chat, received } = await startChat(server);
  await chat.serial(() => chat.commit([text(1), text(2)]));
  server.refuses = () => {
    throw new Error('Not this one');
  };
  await expect(chat.react(text(1), '👍')).rejects.toThrow('Not this one');
  // The failed reaction stays in the history, and its id lets the server refuse that packet alone
  // from here on.
  const [refused] = chat.messages.flatMap(({ reactions }) => reactions?.me?.id ?? []);
  server.refuses = (_, [id]) => {
    if (id === refused) throw new Error('Not this one');
  };
  // The call still rejects because the old reaction is tried again and fails, although the new one
  // arrives.
  await expect(chat.react(text(2), '👍')).rejects.toThrow('Not this one');
  expect(received()).toMatchObject([{ data: { messageId: text(2).id } }]);
});
