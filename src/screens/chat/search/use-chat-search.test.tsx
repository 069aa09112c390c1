/*
 * Checks that an open search takes one "back" for itself and then lets go: the second `pressBack`
 * gives false, as nothing is left to handle it.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { pressBack } from '@/platform/back-request.memory';
import { useChatSearch } from './use-chat-search';

test('"back" closes the search, and only the next one is for the chat', () => {
  const search = renderHook(() => useChatSearch({ messages: [], isEnabled: true, jump: () => {} }));
  act(() => search.result.current.show());
  expect(search.result.current.open).toBe(true);
  act(() => void pressBack());
  expect(search.result.current.open).toBe(false);
  expect(pressBack()).toBe(false);
});
