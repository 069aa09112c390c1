import { renderHook, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { signedInDevice } from '@/core/crypto/profile/device.fixture';
import { pairState, setPairState } from '@/core/storage/history/pair-state';
import { keyValueStore } from '@/platform/key-value-store';
import { useChatMessages } from './chat-messages';

const peer = 'b'.repeat(64);

test('a stored chat is read although the server tells of the contact meanwhile', async () => {
  const { publicKey } = await signedInDevice();
  const { getItem } = keyValueStore;
  vi.spyOn(keyValueStore, 'getItem').mockImplementation(async key => {
    if (key.startsWith('roda.history') && !pairState(publicKey, peer)) {
      await setPairState(publicKey, peer, { epoch: '1'.repeat(32), active: true, cleaned: true });
    }
    return getItem(key);
  });
  const { result } = renderHook(() => useChatMessages(peer, undefined));
  await waitFor(() => expect(result.current).toEqual({ messages: [], isReady: true, error: '' }));
});
