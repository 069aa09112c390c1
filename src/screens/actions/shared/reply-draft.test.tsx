/*
 * Checks what the reply draft does when the picture of the quoted message is slow: whether sending
 * waits for it, which reply receives it, and what remains after an unmount. The file store and the
 * native preview maker are replaced by ones in memory, and `slowChat` holds its media back until
 * `arrive` is called, so each test decides the order of events itself.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cached, jpeg } from '@/chat/media/prepare/photo.fixture';
import type { Attachment } from '@/core/formats/attachment';
import type { ChatMessage } from '@/model/messages/message-records';
import { provideNativeModule } from '@/native/find-module.memory';
import { files } from '@/platform/files.memory';
import { useReplyDraft } from './reply-draft';

const still = jpeg(240, 180, 300);
const author = 'a'.repeat(64);

beforeEach(() => {
  files.held.clear();
  // Writes the same still for whatever is asked, and reports the size it was made with.
  provideNativeModule('ZidaZiver', {
    async preparePreview(_source: string, _isVideo: boolean, target: string) {
      await files.write(target, still);
      return { width: 240, height: 180 };
    },
  });
});
afterEach(() => provideNativeModule('ZidaZiver', null));

/**
 * One character of `id` makes the whole message distinct: '2' gives an id of 32 twos and a digest
 * of 64.
 */
function messageOf(kind: 'image' | 'video', id = '1'): ChatMessage {
  const mime = kind === 'image' ? 'image/jpeg' : 'video/mp4';
  const attachment: Attachment = { name: 'lake', mime, kind, bytes: 300, parts: 1, digest: id.repeat(64) };
  return { id: id.repeat(32), from: 'peer', text: '', time: 1, status: 'delivered', attachment };
}

/** A chat with somebody that has a file for each message as soon as `arrive` is called. */
function slowChat(peer = 'b') {
  let arrive = () => {};
  // The executor runs at once, so `arrive` is already the real resolver when it is returned.
  const arrival = new Promise<void>(resolve => (arrive = resolve));
  const source: Parameters<typeof useReplyDraft>[0] = {
    publicKey: author,
    target: `personal:${peer.repeat(64)}`,
    async attachmentData(message) {
      await arrival;
      return { meta: message.attachment!, bytes: still };
    },
    voiceData: () => Promise.reject(new Error('No voice')),
  };
  return { source, arrive };
}

test('an answer to a video waits for its picture, one to a photo does not', async () => {
  const { source, arrive } = slowChat();
  const { result } = renderHook(() => useReplyDraft(source, () => false));
  act(() => result.current.selectReply(messageOf('image'), author));
  // Nothing has arrived yet, so this line would hang if an answer to a photo waited for its
  // picture.
  expect(await result.current.replyForSend()).toEqual({ id: '1'.repeat(32), author, text: 'Фото' });

  act(() => result.current.selectReply(messageOf('video', '2'), author));
  // Begun before the arrival and awaited after it, which shows that the answer to a video is held
  // up.
  const sent = result.current.replyForSend();
  await act(async () => arrive());
  const reply = await act(() => sent);
  expect(reply).toMatchObject({ id: '2'.repeat(32), mediaKind: 'video' });
  expect(reply!.thumbnail).toMatch(/^data:image\/jpeg;base64,/);
  // The draft is replaced in a step of its own, hence the waiting; `toBe` asks for the very object
  // that was sent.
  await vi.waitFor(() => expect(result.current.reply).toBe(reply));

  act(() => result.current.clearSavedReply(reply));
  expect([result.current.reply, await result.current.replyForSend()]).toEqual([undefined, undefined]);
});

test('a picture that comes too late belongs to nobody', async () => {
  const { source, arrive } = slowChat();
  const { result, unmount } = renderHook(() => useReplyDraft(source, () => false));
  act(() => result.current.selectReply(messageOf('video', '3'), author));
  const first = result.current.reply;
  // A text without attachment fetches no picture, and choosing it stops the fetch for the video.
  act(() => result.current.selectReply({ ...messageOf('image', '4'), attachment: undefined, text: 'Hello' }, author));
  await act(async () => arrive());
  // The first reply is no longer the draft, so clearing it must leave the second alone.
  act(() => result.current.clearSavedReply(first));
  const second = result.current.reply;
  expect(second).toEqual({ id: '4'.repeat(32), author, text: 'Hello' });
  unmount();
  // Whoever comes back to the chat still answers it, and in no other one.
  const open = (chat: typeof source) => renderHook(() => useReplyDraft(chat, () => false)).result.current.reply;
  expect([open(source), open(slowChat('c').source)]).toEqual([second, undefined]);
  expect(cached().filter(uri => uri.endsWith('.jpg'))).toEqual([]);
});
