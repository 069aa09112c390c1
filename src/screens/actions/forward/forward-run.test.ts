/*
 * Checks the forwarding run against a chat on a test server and against a hand-made group. The
 * first test forwards the same messages again and again, breaking one server call later each time,
 * and expects a full set of copies in every round. The other two follow a shared location: in a
 * personal chat it arrives as stopped, in a group as text with a place.
 */
import { beforeEach, expect, test } from 'vitest';
import { eventually, newFile, newFileServer, startChat } from '@/chat/media/file.fixture';
import type { OpenChat } from '@/chat/open-chat';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { createSharedLocation, LOCATION_TEXT } from '@/model/messages/live-location';
import type { MessageOptions } from '@/model/messages/message-records';
import { continueForwardRun, startForwardRun, waitingCopies } from './forward-run';

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

test('messages are forwarded once and in order, wherever the connection breaks', async () => {
  const server = newFileServer();
  const { chat } = await startChat(server);
  const photo = await newFile('lake.jpg', 1000);
  await chat.sendText('One');
  await chat.sendAttachment(photo.meta, photo.bytes, {
    replyTo: { id: '1'.repeat(32), author: chat.peer, text: 'What?' },
  });
  await chat.sendText('Two');
  const messages = chat.messages;

  // Round 1 breaks the first server call, round 2 the second, and so on. The loop ends with a
  // round that makes fewer calls than `breaking`, since nothing broke in that one.
  for (let breaking = 1; ; breaking++) {
    const before = chat.messages.length;
    let calls = 0;
    server.before = async () => {
      if (++calls === breaking) throw new Error('The connection broke.');
    };
    let run = startForwardRun(chat, messages);
    // The window may close right after that.
    await continueForwardRun(
      run,
      chat,
      () => true,
      next => (run = next),
    );
    // Copies of earlier rounds stay in the same chat, so this round's begin at `before`. It is a
    // function because the statuses change while the copies leave.
    const copies = () => chat.messages.slice(before);
    expect(run).toMatchObject({ copies: copies().map(({ id }) => id), left: [] });
    await eventually(() => {
      chat.goOnAfterOutage();
      expect(waitingCopies(run)).toEqual([]);
    });
    expect(copies().map(({ text, status, replyTo, forwarded }) => [text, status, replyTo, forwarded])).toEqual(
      messages.map(({ text }) => [text, 'queued', undefined, true]),
    );
    if (calls < breaking) break;
  }
});

test('of somebody whose clock runs a little ahead, a location is forwarded as one that has ended', async () => {
  const { chat } = await startChat(newFileServer());
  // The start lies a minute ahead, so a stop at the present time would come before it. The copy
  // has to stop at `startedAt` itself.
  const startedAt = Date.now() + 60_000;
  const point = { latitude: 1, longitude: 2, accuracy: 3, updatedAt: startedAt };
  await chat.sendText('Here', undefined, { location: createSharedLocation(point, 900_000, startedAt) });
  await continueForwardRun(
    startForwardRun(chat, chat.messages),
    chat,
    () => true,
    () => {},
  );
  expect(chat.messages.at(-1)).toMatchObject({ forwarded: true, location: { stoppedAt: startedAt } });
});

test('a location that somebody shares is forwarded to a group as the place where they are', async () => {
  const { chat } = await startChat(newFileServer());
  const sent: string[] = [];
  const group = {
    summary: {},
    messages: [],
    // The `summary` makes the run treat this object as a group, and `saved` reports the copy as
    // stored.
    async sendText(text: string, saved: (id: string) => void, options: MessageOptions) {
      sent.push(text);
      expect(options).toEqual({ forwarded: true });
      saved('');
    },
  } as unknown as OpenChat;
  const point = { latitude: 55.75582, longitude: 37.6173, accuracy: 12.04, updatedAt: Date.now() };
  const location = createSharedLocation(point, 900_000);
  for (const words of [LOCATION_TEXT, 'By the lake', 'A line\twith a tab'])
    await chat.sendText(words, undefined, { location });
  await continueForwardRun(
    startForwardRun(group, chat.messages),
    chat,
    () => true,
    () => {},
  );
  // The accuracy of 12.04 comes out as 12. Of the three texts only the second stays as a caption:
  // `LOCATION_TEXT` adds no words, and the third has a tab in it.
  const place = 'geo:55.75582,37.6173;u=12';
  expect(sent).toEqual([place, `${place}\nBy the lake`, place]);
});
