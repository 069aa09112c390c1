import { beforeEach, expect, test } from 'vitest';
import { newFile, newFileServer, startChat } from '@/chat/media/file.fixture';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { continueForwardRun, hasCaughtUp, startForwardRun } from './forward-run';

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

  for (let breaking = 1; ; breaking++) {
    const before = chat.messages.length;
    let calls = 0;
    server.before = async () => {
      if (++calls === breaking) throw new Error('The connection broke.');
    };
    let run = startForwardRun(chat, messages);
    const go = () => continueForwardRun(run, chat, next => (run = next));
    const hasFailed = await go().then(
      () => false,
      () => true,
    );
    expect(hasCaughtUp(run)).toBe(false);
    // Every other time the chat is faster than the user.
    if (run.pendingId && breaking % 2) {
      await chat.retry(run.pendingId);
      expect(hasCaughtUp(run)).toBe(true);
    }
    if (hasFailed) await go();
    expect(run).toMatchObject({ completed: 3, left: [] });
    const copies = chat.messages.slice(before);
    expect(copies.map(({ text, status, replyTo, forwarded }) => [text, status, replyTo, forwarded])).toEqual(
      messages.map(({ text }) => [text, 'queued', undefined, true]),
    );
    if (!hasFailed) break;
  }
});
