import { afterEach, expect, test, vi } from 'vitest';
import { createSecureMedia, sealSecureMediaPart } from '@/core/formats/secure-media';
import { provideNativeModule } from '@/native/find-module.memory';
import { randomBytes } from '@/platform/random';
import { newFile } from '../../media/file.fixture';
import { GroupProtocolError } from '../conversation/errors';
import { groupOf, idOf, messageOf, newGroupChat, newPerson } from '../groups.fixture';
import { mediaPrefix, writeBlob } from '../sending/blob-space';
import { fetchSecureMedia } from './secure-media';

const [room, phone, tablet] = ['a'.repeat(64), 'b'.repeat(32), 'c'.repeat(32)];

afterEach(() => provideNativeModule('RivuSecureMessaging', null));

/** A secure group into which Boris has sent a file. */
async function start() {
  const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
  const group = groupOf([anna, boris]);
  const opened = await newGroupChat(anna, group);
  const fences = [{ contextKey: `g:${group.id}`, room }];
  const status = { instance: tablet, revision: 1, ready: true, fences, authorities: [], upgradedPeers: [] };
  provideNativeModule('RivuSecureMessaging', {
    status: async (owner: string) => JSON.stringify({ owner, device: { device: tablet }, ...status }),
  });
  const { meta, bytes } = await newFile('a.jpg', 900);
  const sealed = { id: idOf(1), room, senderDevice: phone, bytes: 900, digest: meta.digest };
  const secureMedia = createSecureMedia(sealed, randomBytes);
  const relay = vi.fn(async () => ({
    index: 0,
    ...(await sealSecureMediaPart(secureMedia, 0, bytes, randomBytes)),
  }));
  Object.assign(opened.server.client, { secureMessagingRequest: relay });
  const secure = { room, senderDevice: phone };
  const message = messageOf(1, boris, 2, { attachment: meta, secureMedia, secure });
  await opened.chat.commit([message]);
  return { ...opened, message, bytes, relay };
}

test('a file of a secure group is fetched once, and again when its stored part is a wrong one', async () => {
  const { chat, hub, message, bytes, relay } = await start();
  const open = async () => Buffer.from((await chat.attachmentData(message)).bytes);
  expect([(await open()).equals(bytes), (await open()).equals(bytes), relay.mock.calls.length]).toEqual([
    true,
    true,
    1,
  ]);
  await hub.storage.invalidatePreparedGroup(chat.summary.id, hub.identity);
  const wrong = Buffer.alloc(900).toString('base64');
  await writeBlob(chat, `${mediaPrefix(chat, message)}part:0`, { index: 0, base64: wrong });
  expect([(await open()).equals(bytes), relay.mock.calls.length]).toEqual([true, 2]);
});

test('a file that is not that of its message is refused for good', async () => {
  const { chat, message, bytes } = await start();
  const foreign = { ...message, secureMedia: { ...message.secureMedia!, id: idOf(2) } };
  await expect(fetchSecureMedia(chat, foreign)).rejects.toBeInstanceOf(GroupProtocolError);
  bytes[0]! ^= 1;
  await expect(fetchSecureMedia(chat, message)).rejects.toBeInstanceOf(GroupProtocolError);
});
