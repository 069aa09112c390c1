/*
 * Tests the share desk together with the inbox it reads, with shares put in through the in-memory
 * `incomingShares`. One test takes away a file between two looks at the inbox; the other closes a
 * chat and its desk right after sending, and lets a second pair on the same server finish the
 * work.
 */
import { beforeEach, expect, test } from 'vitest';
import { eventually, newFileServer, startChat } from '@/chat/media/file.fixture';
import { cached, pickedFile } from '@/chat/media/prepare/photo.fixture';
import { idOf } from '@/chat/personal/conversation/conversation.fixture';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { files } from '@/platform/files';
import { incomingShares } from '@/platform/shared-content.memory';
import { createShareDesk } from './share-desk';
import { collectShares, type Share } from './share-inbox';

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

test('a file whose copy is gone is not asked about', async () => {
  const { identity } = await startChat(newFileServer());
  const lost = await pickedFile('lost.pdf', new Uint8Array(100));
  incomingShares.share({ id: idOf(1), texts: ['From a friend'], files: [lost] });
  expect(await collectShares(identity)).toMatchObject([{ items: [{}, { file: { name: 'lost.pdf' } }] }]);
  await files.remove(lost.uri);
  expect(await collectShares(identity)).toMatchObject([{ items: [{ text: 'From a friend' }] }]);
});

test('a shared file that was on its way when the profile was closed goes on with the next run', async () => {
  const server = newFileServer();
  let asked: Share | undefined;
  // Stands for one run of the app: a new chat and desk each time, while `server` and what is
  // stored on the device stay.
  const start = async () => {
    const { chat, identity } = await startChat(server);
    const dialogs = new Map([[chat.peer, { initialized: true, conversation: chat }]]);
    const hub = { identity, dialogs, blocked: new Set() } as unknown as Messenger;
    const desk = createShareDesk(hub, share => {
      asked = share;
    });
    await desk.look();
    return { chat, desk };
  };
  incomingShares.share({ id: idOf(1), texts: [], files: [await pickedFile('notes.pdf', new Uint8Array(100))] });
  const { chat, desk } = await start();
  await desk.send(asked!, chat.peer);
  chat.close();
  desk.close();

  const next = await start();
  const sent = [{ from: 'me', status: 'queued', attachment: { name: 'notes.pdf' } }];
  // `look` doesn't wait for the sending, and a file is discarded only after its attachment job has
  // left the queue, so this has to poll.
  await eventually(() => expect([next.chat.messages, cached()]).toMatchObject([sent, []]));
  // The desk calls `ask` with undefined once the share has a receiver; the second run must not ask
  // again.
  expect(asked).toBeUndefined();
  next.desk.close();
});
