/*
 * Checks that a failure already told under a waiting message stays silent at the end of the chat
 * until the failure has been cleared.
 */
import { renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { ChatMessage } from '@/model/messages/message-records';
import { useUntoldFailure } from './use-sending-of';

test('what stands under a message is not said again at the end of the chat, also while it is sent once more', () => {
  const waiting = [{ id: '1', from: 'me', status: 'pending' }] as ChatMessage[];
  const { result, rerender } = renderHook(
    ({ failure, below }) => useUntoldFailure(failure, { outgoingError: () => below }, waiting),
    { initialProps: { failure: 'Full', below: 'Full' } as { failure: string; below?: string } },
  );
  // The first drawing remembers 'Full'. These steps have no `below`, so only that memory silences
  // the first; the empty failure wipes it, and the last 'Full' is told.
  const steps = [{ failure: 'Full' }, { failure: 'Damaged' }, { failure: '' }, { failure: 'Full' }].map(step => {
    rerender(step);
    return result.current;
  });
  expect(steps).toEqual(['', 'Damaged', '', 'Full']);
});
