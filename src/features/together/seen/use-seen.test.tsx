import { renderHook, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import type { OpenChat } from '@/chat/open-chat';
import { getIdentity, nativeProfile, provideProfileServices } from '@/core/crypto/profile/native-profile';
import type { ToolEntry } from '@/model/activities/packet-text';
import { seenEntries } from './seen-entries';
import { useNewEntries } from './use-seen';

const boris = 'b'.repeat(64);

test('what was read on another phone is not new in a group, nor what it answers', async () => {
  provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner: async () => {} });
  await nativeProfile.initialize();
  const { publicKey } = await getIdentity();
  const entry = (id: string, author: string, more = {}) =>
    ({ author, message: { id: id.repeat(32), ...more } }) as ToolEntry;
  const replyTo = { id: '1'.repeat(32), author: boris, text: '' };
  const asked = entry('1', boris, { readAt: 5 });
  const read = entry('2', boris, { replyTo, readAt: 5 });
  const news = entry('3', boris, { replyTo });
  const own = entry('4', publicKey, { replyTo });

  const countsIn = async (chat: object) => {
    const threads = [[asked], [asked, read, news], [asked, own]].map(entries => {
      return { activity: 'point' as const, chat: { publicKey, ...chat } as OpenChat, entries };
    });
    const { result } = renderHook(() => useNewEntries(threads));
    await waitFor(() => expect(result.current[0]).toBe(1));
    return result.current;
  };
  expect(await countsIn({ contextKey: 'a group', summary: {} })).toEqual([1, 1, 0]);
  // With one contact texts count as read with the chat.
  expect(await countsIn({ contextKey: boris })).toEqual([1, 3, 1]);
});

test('what is new in all threads of a chat is found out at once', async () => {
  await nativeProfile.initialize();
  const { publicKey } = await getIdentity();
  const chat = { publicKey, contextKey: 'many threads' } as OpenChat;
  const threads = Array.from({ length: 50 }, (_, place) => {
    const entry = { author: boris, message: { id: idOf(place + 1) } } as ToolEntry;
    return { activity: 'point' as const, chat, entries: [entry] };
  });
  const heard = vi.fn();
  const unwatch = seenEntries.watch(heard);
  const { result } = renderHook(() => useNewEntries(threads));
  await waitFor(() => expect(result.current).toEqual(threads.map(() => 1)));
  unwatch();
  expect(heard).toHaveBeenCalledOnce();
});
