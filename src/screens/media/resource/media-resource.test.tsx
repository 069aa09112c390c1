/*
 * Follows one photo through the hook as its load fails, is tried again, moves to another source
 * and is deleted. Two held sources stand for the stored and the connected chat, so the test
 * decides when each of them answers.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, test } from 'vitest';
import { clearMediaResources, syncMediaResources } from '@/core/storage/cache/media-resources';
import { heldMedia, photo } from './held-media.fixture';
import { useNativeMediaResource } from './media-resource';

test('a photo stays on screen while the chat connects, until it is deleted', async () => {
  const [stored, live] = [heldMedia(), heldMedia()];
  const message = photo('1');
  const { result, rerender } = renderHook(
    ({ chat, attempt }) => useNativeMediaResource(chat.source, message, undefined, attempt),
    { initialProps: { chat: stored, attempt: 0 } },
  );
  await stored.settle('1', 'fail');
  expect(result.current.error).toBe('Медиа больше недоступно.');
  // Only the attempt changes: an error counts for its own turn alone, so it vanishes before the
  // new load ends.
  rerender({ chat: stored, attempt: 1 });
  expect(result.current.error).toBeUndefined();
  await stored.settle('1', 'arrive');
  await waitFor(() => expect(result.current.resource).toBeTruthy());
  const first = result.current.resource;

  // The message is the same, so the loaded file stays until the other source delivers.
  rerender({ chat: live, attempt: 1 });
  expect(result.current.resource).toBe(first);
  await live.settle('1', 'arrive');
  await waitFor(() => expect(result.current.resource).not.toBe(first));

  syncMediaResources(live, [{ source: live.source, messages: [message] }]);
  await act(async () => clearMediaResources(live));
  expect(result.current).toMatchObject({ error: 'Медиа удалено.' });
  expect(result.current.resource).toBeUndefined();
});
