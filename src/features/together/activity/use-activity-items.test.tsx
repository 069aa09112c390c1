/*
 * Checks that the activity hook reports threads with another person's message and drops one as
 * soon as its first message is on screen. It needs a real own identity, because the test tells own
 * messages from others by the public key.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, test } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { createKeptRecord } from '@/basics/use-part';
import type { OpenChat } from '@/chat/open-chat';
import { getIdentity, nativeProfile, provideProfileServices } from '@/core/crypto/profile/native-profile';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import { useActivityItems } from './use-activity-items';

test('a chat leads to what has news and is not on screen', async () => {
  // The profile services must be provided and the profile initialized before the identity can be
  // asked for.
  provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner: async () => {} });
  await nativeProfile.initialize();
  const { publicKey } = await getIdentity();
  const chat = { publicKey, contextKey: 'a chat' } as OpenChat;
  const say = (number: number, author: string) => ({ author, message: { id: idOf(number), text: '' } }) as ToolEntry;
  // Three threads, all begun by the user. The single message in thread 0 is the user's own and so
  // is no news; those in threads 1 and 2 come from somebody else and count 1 each.
  const own = [publicKey, 'b'.repeat(64), 'b'.repeat(64)].map((author, place) => {
    const entry = say(place, publicKey);
    return { entry, topic: () => `Topic ${place}`, entries: [say(10 + place, author)] };
  });
  const shown = createKeptRecord<ReadonlySet<string>>(new Set());
  // The empty entries mean no shared cards, so what is found comes from the three own threads.
  const { result } = renderHook(() => useActivityItems('point', chat, [], own, shown));
  const topics = () => result.current.map(({ topic, unread }) => [topic(), unread]);
  await waitFor(() => expect(topics()).toEqual([1, 2].map(place => [`Topic ${place}`, 1])));
  // Storing the new set doesn't tell the watchers; notify does. The set holds the key of the
  // thread's first message, not that of the unread one.
  act(() => {
    shown.put(new Set([entryKey(own[1]!.entry)]));
    shown.notify();
  });
  expect(topics()).toEqual([['Topic 2', 1]]);
});
