import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { idOf, keyOf } from '@/basics/numbered-ids.fixture';
import type { OpenChat } from '@/chat/open-chat';
import type { ChatMessage } from '@/model/messages/message-records';
import { useChatActions } from './chat-actions';

const texts = ['secret', 'Hello'].map(
  (text, place): ChatMessage => ({ id: idOf(place + 1), from: 'peer', text, time: 1, status: 'delivered' }),
);
const [secret, hello] = texts as [ChatMessage, ChatMessage];

test('what is deleted while somebody is busy with it is neither shown, answered nor forwarded', async () => {
  let messages = texts;
  const chat = {
    stagedText: () => false,
    authorOf: () => keyOf(1),
    messageOf: ({ id }) => messages.find(message => message.id === id),
  } as Partial<OpenChat> as OpenChat;
  const { result, rerender } = renderHook(() =>
    useChatActions({ chat, messages, isReady: true, focusComposer() {}, deletedForAll: '' }),
  );
  const shown = () => {
    const { menu, reply, forwarding } = result.current;
    return [menu?.text, reply?.text, forwarding?.messages.map(({ text }) => text)];
  };
  for (const [begin, before, after] of [
    [() => result.current.open(secret), ['secret', undefined, undefined], [undefined, undefined, undefined]],
    [
      () => result.current.beginForward(texts),
      [undefined, undefined, ['secret', 'Hello']],
      [undefined, undefined, ['Hello']],
    ],
    [
      () => result.current.beginForward([secret]),
      [undefined, undefined, ['secret']],
      [undefined, undefined, undefined],
    ],
    [() => result.current.answerMessage(secret), [undefined, 'secret', undefined], [undefined, undefined, undefined]],
  ] as const) {
    messages = texts;
    rerender();
    act(begin);
    expect(shown()).toEqual(before);
    // The chat may have been cleared, too.
    for (const rest of [[{ ...secret, text: '', deleted: true }], []]) {
      messages = [...rest, hello];
      rerender();
      expect(shown()).toEqual(after);
      expect(await result.current.replyForSend()).toBeUndefined();
    }
  }
});

test.each([
  ['Failed to fetch', ''],
  ['Out of order', 'Out of order'],
])('a reaction that fails with “%s” says “%s”', async (failure, notice) => {
  const chat = {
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
  act(() => result.current.open(hello));
  await act(() => result.current.react('👍'));
  expect(result.current.notice).toBe(notice);
});
