/*
 * Mounts the hook once, on a stubbed chat and an index without threads, and follows `isTouched`
 * through a run of edits. Each expectation builds on the state the one before it left, so their
 * order matters.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { idOf, keyOf } from '@/basics/numbered-ids.fixture';
import type { OpenChat } from '@/chat/open-chat';
import type { ChallengeIndex } from '@/model/activities/challenge/threads';
import { useChallengeDraft } from './use-challenge-draft';

test('a new challenge is begun work once something of it is chosen or written, and as long as that stands there', async () => {
  const [own, other] = [keyOf(1), keyOf(2)];
  const chat = { publicKey: own, summary: { id: idOf(1) } } as OpenChat;
  const index = { threads: new Map() } as Partial<ChallengeIndex> as ChallengeIndex;
  const participants = [own, other].map(publicKey => ({ publicKey, name: '' }));
  const { result } = renderHook(() => useChallengeDraft({ chat, index, participants, isCreating: true }));
  // Begins from one empty form as both given and written. The awaited `act` also gives the load of
  // the saved draft, begun on mounting, a chance to report inside it.
  await act(async () => result.current.clear());
  const isTouchedAfter = (change: () => void) => {
    act(change);
    // Read anew after `act`, since each render returns another object.
    return result.current.isTouched;
  };
  expect(result.current.isTouched).toBe(false);
  expect(isTouchedAfter(() => result.current.edit({ title: 'Smile' }))).toBe(true);
  // Emptying the title again counts as untouched: contents are compared, not whether `edit` was
  // called.
  expect(isTouchedAfter(() => result.current.edit({ title: '' }))).toBe(false);
  expect(isTouchedAfter(() => result.current.edit({ people: [own, other] }))).toBe(true);
  expect(isTouchedAfter(() => result.current.clear())).toBe(false);
});
