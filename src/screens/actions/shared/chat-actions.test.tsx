import { act, render, renderHook, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { idOf, keyOf } from '@/basics/numbered-ids.fixture';
import type { OpenChat } from '@/chat/open-chat';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { applyLanguage } from '@/core/i18n/language';
import type { ChatMessage } from '@/model/messages/message-records';
import { clipboard } from '@/platform/clipboard.memory';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { useChatActions } from './chat-actions';
import { MessageSelectionToolbar } from './selection-toolbar';

const texts = ['secret', 'Hello'].map(
  (text, place): ChatMessage => ({ id: idOf(place + 1), from: 'peer', text, time: 1, status: 'delivered' }),
);
/**
 * The first is the one that gets deleted; the second stays, to show that only the lost message is
 * dropped.
 */
const [secret, hello] = texts as [ChatMessage, ChatMessage];

test('what is deleted while somebody is busy with it is neither shown, answered nor forwarded', async () => {
  // Reassigned in the loop. The hook callback and messageOf both read the variable when they run,
  // so a rerender is enough to bring the change in.
  let messages = texts;
  const chat = {
    publicKey: keyOf(1),
    target: `personal:${keyOf(2)}`,
    stagedText: () => false,
    authorOf: () => keyOf(1),
    messageOf: ({ id }) => messages.find(message => message.id === id),
  } as Partial<OpenChat> as OpenChat;
  const { result, rerender } = renderHook(() =>
    useChatActions({ chat, messages, isReady: true, focusComposer() {}, deletedForAll: '' }),
  );
  // What the user has in hand: the menu's text, the reply's text and the forwarded texts, each
  // undefined when there is none.
  const shown = () => {
    const { menu, replies, forwarding } = result.current;
    return [menu?.text, replies.reply?.text, forwarding.current?.messages.map(({ text }) => text)];
  };
  // Each row has a beginning, what is shown after it, and what is left once `secret` is gone.
  // Forwarding both keeps 'Hello'; forwarding `secret` alone leaves nothing, so that forward ends.
  for (const [begin, before, after] of [
    [() => result.current.open(secret), ['secret', undefined, undefined], [undefined, undefined, undefined]],
    [
      () => result.current.forwarding.beginForward(texts),
      [undefined, undefined, ['secret', 'Hello']],
      [undefined, undefined, ['Hello']],
    ],
    [
      () => result.current.forwarding.beginForward([secret]),
      [undefined, undefined, ['secret']],
      [undefined, undefined, undefined],
    ],
    [() => result.current.answerMessage(secret), [undefined, 'secret', undefined], [undefined, undefined, undefined]],
  ] as const) {
    // The row before has removed `secret`; it has to be back before the next action begins with
    // it.
    messages = texts;
    rerender();
    act(begin);
    expect(shown()).toEqual(before);
    // The chat may have been cleared, too.
    for (const rest of [[{ ...secret, text: '', deleted: true }], []]) {
      // First the message is still there but marked as deleted, then it is missing altogether.
      // Both must look the same to the user.
      messages = [...rest, hello];
      rerender();
      expect(shown()).toEqual(after);
      // Sending must not quote the lost message either, whatever is shown.
      expect(await result.current.replies.replyForSend()).toBeUndefined();
    }
  }
});

// The first text is taken for a connection notice and kept silent; any other failure is shown as
// it is.
test.each([
  ['Failed to fetch', ''],
  ['Out of order', 'Out of order'],
])('a reaction that fails with “%s” says “%s”', async (failure, notice) => {
  const chat = {
    publicKey: keyOf(1),
    target: `personal:${keyOf(2)}`,
    stagedText: () => false,
    authorOf: () => keyOf(1),
    messageOf: () => hello,
    react: async () => {
      throw new Error(failure);
    },
  } as Partial<OpenChat> as OpenChat;
  const { result } = renderHook(() =>
    useChatActions({ chat, messages: texts, isReady: true, focusComposer() {}, deletedForAll: '' }),
  );
  // react() takes its message from the open menu and does nothing without one.
  act(() => result.current.open(hello));
  await act(() => result.current.react('👍'));
  expect(result.current.work.notice).toBe(notice);
});

test('of what is selected the words are copied, and too many files to forward are called so', async () => {
  applyLanguage('ru');
  const photos = Array.from({ length: 5 }, (_, place): ChatMessage => {
    const attachment = { name: 'a.jpg', mime: 'image/jpeg', bytes: 1, parts: 1, digest: '', kind: 'image' } as const;
    // Numbers 3 to 7, as 1 and 2 belong to the texts.
    return { ...hello, id: idOf(place + 3), text: 'Фото', attachment };
  });
  const { result } = renderHook(() =>
    useChatActions({
      chat: undefined,
      messages: [...texts, ...photos],
      isReady: true,
      focusComposer() {},
      deletedForAll: '',
    }),
  );
  // The photo's 'Фото' is not among the copied words, and it leaves no empty paragraph between the
  // other two.
  await act(() => result.current.copy([secret, photos[0]!, hello]));
  expect(clipboard.text).toBe('secret\n\nHello');

  // With no selection, open() shows the menu, and select() turns that message into the first one
  // selected. From then on open() toggles, so the other four photos bring the count to 5, one
  // above the limit.
  act(() => result.current.open(photos[0]!));
  act(() => result.current.select());
  for (const photo of photos.slice(1)) act(() => result.current.open(photo));
  render(<MessageSelectionToolbar actions={result.current} />);
  await screen.findByText(/не более 4 файлов/);
});

test('of a photo that is still arriving a clean copy says so', async () => {
  applyLanguage('ru');
  const messenger = createMessengerSource({ hub: { calls: { isCalling: false } } as unknown as Messenger });
  const attachment = { name: 'lake.jpg', mime: 'image/jpeg', kind: 'image', bytes: 9, parts: 1, digest: 'a' } as const;
  for (const [mediaDownload, said] of [
    ['pending', 'Файл ещё загружается.'],
    ['failed', 'Не удалось подготовить чистую копию.'],
  ] as const) {
    // The data fails with the same error both times, so the wording depends on mediaDownload
    // alone: 'pending' says that the file is still coming.
    const photo: ChatMessage = { ...hello, text: '', attachment, mediaDownload };
    const chat = {
      ...{ publicKey: keyOf(1), target: `personal:${keyOf(2)}`, stagedText: () => false, authorOf: () => keyOf(1) },
      messageOf: () => photo,
      attachmentData: () => Promise.reject(new Error('Файл отсутствует на этом устройстве.')),
    } as Partial<OpenChat> as OpenChat;
    const messages = [photo];
    const { result } = renderHook(
      () => useChatActions({ chat, messages, isReady: true, focusComposer() {}, deletedForAll: '' }),
      { wrapper: ({ children }) => <MessengerProvider value={messenger}>{children}</MessengerProvider> },
    );
    await act(async () => result.current.forwarding.beginCleanCopy(photo));
    expect(result.current.work.notice).toBe(said);
  }
});
