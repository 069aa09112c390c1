/*
 * Runs a draft through save, load and remove against the in-memory store, and stops a save at
 * various points on the way. Every step reads the state that the step before left in the store, so
 * their order matters.
 */
import { expect, test } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { signedInDevice } from '@/core/crypto/profile/device.fixture';
import type { Attachment } from '@/core/formats/attachment';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { boris } from '../played-chat.fixture';
import { type ChallengeDraft, loadChallengeDraft, removeChallengeDraft, saveChallengeDraft } from './drafts';
import { createChallengePlan } from './steps';

const groupId = 'e'.repeat(32);

test('a long draft is kept whole, and one that is damaged can be removed', async () => {
  const { publicKey: owner } = await signedInDevice();
  const place = { publicKey: owner, contextKey: `${groupId}:${'1'.repeat(32)}` };
  const participants = [owner, boris];
  const words = { title: '🙂'.repeat(60), description: 'Покажи', mode: 'free' } as const;
  const first: Attachment = { name: 'a.jpg', mime: 'image/jpeg', bytes: 9, parts: 1, digest: boris, kind: 'image' };
  const draft: ChallengeDraft = {
    plan: createChallengePlan({ groupId, ...words, participants, owner }),
    participants,
    first,
    example: null,
    priorRoots: Array.from({ length: 2000 }, (_, index) => idOf(index)),
  };
  const stored = () => keyValueStore.getKeys('roda.challenge-draft');
  // Saved first so that the long draft has a former part to replace; a part left over would show
  // in the count below.
  await saveChallengeDraft(place, { ...draft, priorRoots: [] });
  await saveChallengeDraft(place, draft);
  // One header and three parts.
  expect(await stored()).toHaveLength(4);
  expect(await loadChallengeDraft(place)).toEqual(draft);

  // A killed app leaves one or the other.
  const later = { ...draft, priorRoots: [] };
  // Each round lets `landed` calls of the hook pass and throws in the next. The next save starts
  // from whatever that left.
  for (let landed = 0; landed < 6; landed++) {
    let writes = 0;
    keyValueStore.beforeWrite = () => {
      if (writes++ === landed) throw new Error('Killed');
    };
    await saveChallengeDraft(place, later).catch(() => {});
    delete keyValueStore.beforeWrite;
    expect([draft, later]).toContainEqual(await loadChallengeDraft(place));
  }

  await saveChallengeDraft(place, draft);
  expect(await stored()).toHaveLength(4);
  // Skips the first key: without its header the draft would load as undefined and raise no error.
  const [, part] = await stored();
  // The joined text is now shorter than the length in the header.
  await keyValueStore.removeItem(part!);
  await expect(loadChallengeDraft(place)).rejects.toThrow('Incomplete');
  await removeChallengeDraft(place);
  expect([await stored(), await loadChallengeDraft(place)]).toEqual([[], undefined]);
});
