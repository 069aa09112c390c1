import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Attachment } from '@/core/formats/attachment';
import type { ChatMessage } from '@/model/messages/message-records';
import { browserTest } from './browser-test';
import { BARE_PAGE, loadModules } from './page-modules';

const MODULES = `
  export { digestFile } from '@/core/crypto/codecs';
  export { getIdentity, nativeProfile, provideProfileServices, random } from '@/core/crypto/profile/native-profile';
  export { acquireMediaResource } from '@/core/storage/cache/media-resources';
  export { writeLocalHistory } from '@/core/storage/history/history-envelope';
  export { socialLetterStorage } from '@/core/storage/history/serialized-storage';
  export { saveAttachment } from '@/core/storage/media/attachment-store';
  export { clearPreparedMediaOwner } from '@/core/storage/media/prepared-media';
  export { loadLocalChatMessages, localChatMedia, personalHistoryKeys } from '@/model/messages/local/chat-loaders';
  export { ChatHistory } from '@/model/messages/local/chat-history';
  export { clearLocalChat } from '@/model/messages/local/clear-chat';
  export { files } from '@/platform/files';`;

declare const content: typeof import('@/core/crypto/codecs') &
  typeof import('@/core/crypto/profile/native-profile') &
  typeof import('@/core/storage/cache/media-resources') &
  typeof import('@/core/storage/history/history-envelope') &
  typeof import('@/core/storage/history/serialized-storage') &
  typeof import('@/core/storage/media/attachment-store') &
  typeof import('@/core/storage/media/prepared-media') &
  typeof import('@/model/messages/local/chat-loaders') &
  typeof import('@/model/messages/local/chat-history') &
  typeof import('@/model/messages/local/clear-chat') &
  typeof import('@/platform/files');

const peer = '1'.padEnd(64, '2');

async function start(page: Page): Promise<void> {
  await loadModules(page, 'content', MODULES);
  await page.evaluate(async () => {
    const { clearPreparedMediaOwner, nativeProfile, provideProfileServices } = content;
    provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner });
    await nativeProfile.initialize();
  });
}

/** A photo of 20 MB in which no two points are alike, with its message. */
const storePhoto = async (peer: string): Promise<void> => {
  const canvas = new OffscreenCanvas(2000, 2000);
  const picture = new ImageData(2000, 2000);
  for (let at = 0; at < picture.data.length; at += 65_536)
    crypto.getRandomValues(picture.data.subarray(at, at + 65_536));
  for (let at = 3; at < picture.data.length; at += 4) picture.data[at] = 255;
  canvas.getContext('2d')!.putImageData(picture, 0, 0);
  const bytes = new Uint8Array(20 * 2 ** 20);
  bytes.set(new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()));
  const attachment: Attachment = {
    name: 'Море: "юг"?.png',
    mime: 'image/png',
    bytes: bytes.length,
    parts: Math.ceil(bytes.length / 262_144),
    digest: await content.digestFile(bytes),
    kind: 'image',
  };
  const message: ChatMessage = { id: 'a'.repeat(32), from: 'me', text: '', status: 'sent', time: 1, attachment };
  const identity = await content.getIdentity();
  await content.saveAttachment(identity, peer, message.id, attachment, bytes);
  const key = content.personalHistoryKeys(identity.publicKey, peer)[2];
  await content.socialLetterStorage.change(key, () =>
    content.writeLocalHistory(key, [message], identity, content.random),
  );
};

/** What a person sees of the only message: the sizes of the photo and of its preview. */
const showPhoto = async (peer: string) => {
  const [message] = await content.loadLocalChatMessages(peer);
  const resource = await content.acquireMediaResource(content.localChatMedia(peer), message!).promise;
  await resource.previewReady;
  const sizes: number[] = [];
  for (const address of [resource.url, resource.previewUrl!]) {
    const { url, release } = await content.files.open(address);
    const image = new Image();
    image.src = url;
    await image.decode();
    release();
    sizes.push(image.naturalWidth);
  }
  return { sizes, isGone: resource.unavailable };
};

browserTest('a large photo is shown after every new start, until its chat is cleared', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await start(anna);
  await anna.evaluate(storePhoto, peer);
  for (let run = 0; run < 2; run++) {
    await anna.reload();
    await start(anna);
    expect(await anna.evaluate(showPhoto, peer)).toEqual({ sizes: [2000, 960], isGone: undefined });
  }
  const left = await anna.evaluate(async peer => {
    await content.clearLocalChat(peer);
    const [profile] = await content.files.list(`${content.files.documents}rivu-local-media-v1/`);
    const [chat] = await content.files.list(profile!.uri);
    return [await content.loadLocalChatMessages(peer), await content.files.list(chat!.uri)];
  }, peer);
  expect(left).toEqual([[], []]);
});

/** Stores so many files in one go and a text after them, and gives the whole chat. */
const addToChat = async ([peer, from, count]: [peer: string, from: number, count: number]): Promise<ChatMessage[]> => {
  const identity = await content.getIdentity();
  const history = new content.ChatHistory(content.personalHistoryKeys(identity.publicKey, peer)[2], identity);
  const messageOf = (number: number): ChatMessage => ({
    id: number.toString(16).padStart(32, '0'),
    from: 'me',
    text: 'Привет',
    status: 'sent',
    time: number,
  });
  const [digest, room, senderDevice] = ['d'.repeat(64), 'e'.repeat(64), 'f'.repeat(32)];
  const files = Array.from({ length: count }, (_, at): ChatMessage => {
    const { id, ...message } = messageOf(from + at);
    const attachment: Attachment = { name: 'a', mime: 'text/plain', bytes: 1, parts: 1, digest, kind: 'file' };
    const secureMedia = { v: 3, id, room, senderDevice, bytes: 1, parts: 1, digest, key: 'a'.repeat(64) } as const;
    return { ...message, id, text: '', attachment, secureMedia, secureRoom: room, secureSender: senderDevice };
  });
  await history.commit(files);
  return [...(await history.commit([messageOf(from + count)]))];
};

browserTest('a chat with many files goes on where it was after a new start', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await start(anna);
  const before = await anna.evaluate(addToChat, [peer, 1, 200] as [string, number, number]);
  await anna.reload();
  await start(anna);
  const after = await anna.evaluate(addToChat, [peer, 202, 1] as [string, number, number]);
  expect(after.slice(0, 201)).toEqual(before);
  expect(after).toHaveLength(203);
  expect(await anna.evaluate(async peer => await content.loadLocalChatMessages(peer), peer)).toEqual(after);
});
