/*
 * Tests two hooks: one that reads a stored chat, and one that takes expired locations out of the
 * shown messages. The first test disturbs a reading midway, the second moves the clock while the
 * app is in the background.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { signedInDevice } from '@/core/crypto/profile/device.fixture';
import { pairState, setPairState } from '@/core/storage/history/pair-state';
import { createSharedLocation, LOCATION_TEXT } from '@/model/messages/live-location';
import type { ChatMessage } from '@/model/messages/message-records';
import { appState } from '@/platform/app-state.memory';
import { keyValueStore } from '@/platform/key-value-store';
import { useChatMessages, useVisibleChatMessages } from './chat-messages';

const peer = 'b'.repeat(64);

test('a stored chat is read although the server tells of the contact meanwhile', async () => {
  const { publicKey } = await signedInDevice();
  // Taken before the spy is set, so that the mock can still reach the real reading.
  const { getItem } = keyValueStore;
  vi.spyOn(keyValueStore, 'getItem').mockImplementation(async key => {
    // The pair state changes in the middle of the first reading of the history. It is set only
    // while there is none, so a second reading is left in peace and can succeed.
    if (key.startsWith('roda.history') && !pairState(publicKey, peer)) {
      await setPairState(publicKey, peer, { epoch: '1'.repeat(32), active: true, cleaned: true });
    }
    return getItem(key);
  });
  const { result } = renderHook(() => useChatMessages(peer, undefined));
  await waitFor(() => expect(result.current).toEqual({ messages: [], isReady: true, error: '' }));
});

test('when a location leaves the chat, the words that were sent with it stay', async () => {
  // Only the date is faked. Timers stay real, which both waitFor and the hook's own timeout need.
  vi.useFakeTimers({ toFake: ['Date'] });
  const point = { latitude: 1, longitude: 1, accuracy: 5, updatedAt: Date.now() };
  const location = createSharedLocation(point, 15 * 60_000);
  const sent = { from: 'peer', status: 'delivered', time: Date.now(), location } as const;
  // The first message has only the standard location text, the second has words of its own.
  const messages: ChatMessage[] = [LOCATION_TEXT, 'The key is here'].map((text, place) => ({
    ...sent,
    id: idOf(place),
    text,
  }));
  const { result } = renderHook(() => useVisibleChatMessages(messages));
  // As long as nothing has ended, the very same list has to come back, not a copy.
  expect(result.current).toBe(messages);
  // The device sleeps meanwhile.
  act(() => appState.change('background'));
  // An hour is well past the 15 minutes of sharing. Coming back makes the hook set its timer anew,
  // now with no delay left.
  vi.setSystemTime(Date.now() + 3_600_000);
  act(() => appState.change('active'));
  await waitFor(() => expect(result.current).toHaveLength(1));
  // The first message is gone entirely. toEqual treats an undefined location like a missing one,
  // so the field may simply be absent.
  expect(result.current[0]).toEqual({ ...messages[1], location: undefined });
  vi.useRealTimers();
});
