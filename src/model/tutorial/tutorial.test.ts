import { expect, test } from 'vitest';
import { createMemoryStore } from '@/platform/key-value-store.memory';
import { nextTutorialCycle, tutorialPreference } from './tutorial-preference';
import { createTutorialStore } from './tutorial-store';
import { tutorialCopy, tutorialTips } from './tutorial-tips.words';

const KEY = 'roda.tutorial.v1';
const fresh = { launches: 0, enabled: true, manual: false };

test.each([
  [null, fresh],
  ['no JSON', fresh],
  ['{"launches":null}', fresh],
  [
    '{"launches":9.5,"enabled":0,"manual":true,"counts":{"invite":2,"story":3,"toString":1},"cycle":-1}',
    { launches: 3, enabled: true, manual: true, counts: { invite: 2 }, replayRemaining: 2 },
  ],
  [
    '{"launches":1,"enabled":false,"manual":true,"counts":[1],"cycle":7,"version":2,"replayRemaining":9}',
    { launches: 1, enabled: false, manual: true, cycle: 7, version: 2, replayRemaining: 2 },
  ],
])('the stored text %s', (text, record) => {
  expect(tutorialPreference(text)).toEqual(record);
});

test('cycle numbers only grow', () => {
  expect([nextTutorialCycle(5, 9), nextTutorialCycle(9, 5), nextTutorialCycle(-1, 'now')]).toEqual([9, 10, 1]);
  expect(nextTutorialCycle(Number.MAX_SAFE_INTEGER - 1, 0)).toBe(Number.MAX_SAFE_INTEGER);
});

/** One run of the app after the other on one phone. */
function phone() {
  const disk = createMemoryStore();
  const launch = () => createTutorialStore(disk, () => 1000);
  return {
    disk,
    launch,
    async session() {
      const store = launch();
      await store.beginTutorialSession();
      return store;
    },
    stored: () => JSON.parse(disk.entries.get(KEY) ?? 'null'),
  };
}

test('hints come in the first two sessions, and in two more when somebody asks for them', async () => {
  const { session, launch, stored } = phone();
  const shown = [];
  for (let run = 0; run < 4; run++) shown.push((await session()).hintsEnabled());
  await launch().setHintsEnabled(true);
  for (let run = 0; run < 3; run++) shown.push((await session()).hintsEnabled());
  expect(shown).toEqual([true, true, false, false, true, true, false]);
  expect(stored()).toMatchObject({ launches: 3, enabled: false, manual: false });
});

test('turned on while the app runs, hints show at once and in the next session only', async () => {
  const { session } = phone();
  for (let run = 0; run < 2; run++) await session();
  const third = await session();
  await third.setHintsEnabled(true);
  expect([third.hintsEnabled(), third.replayingHints()]).toEqual([true, true]);
  expect([(await session()).hintsEnabled(), (await session()).hintsEnabled()]).toEqual([true, false]);
});

test('the last use of the switch decides, also against a session that is still opening', async () => {
  const { launch, stored } = phone();
  const store = launch();
  await Promise.all([store.beginTutorialSession(), store.setHintsEnabled(true), store.setHintsEnabled(false)]);
  expect(store.hintsEnabled()).toBe(false);
  expect(stored()).toMatchObject({ launches: 1, enabled: false, manual: false });
});

test('a hint shows once in a session; what belongs to an earlier cycle changes nothing', async () => {
  const { session, stored } = phone();
  const store = await session();
  const old = store.tutorialCycle();
  await store.recordTutorialHint('invite');
  await store.recordTutorialHint('invite');
  store.dismissTutorialContext('chat');
  expect([store.hintShouldShow('invite'), store.hintShouldShow('story'), store.hintShouldShow('toString')]).toEqual([
    false,
    true,
    false,
  ]);
  expect(stored().counts).toEqual({ invite: 1 });
  await store.setHintsEnabled(true);
  expect([store.hintShouldShow('invite'), store.tutorialContextDismissed('chat')]).toEqual([true, false]);
  await store.recordTutorialHint('invite', old);
  store.skipTutorialSession(old);
  expect(store.hintShouldShow('invite')).toBe(true);
  store.skipTutorialSession();
  expect(store.hintsEnabled()).toBe(false);
  expect((await session()).hintsEnabled()).toBe(true);
});

test('what the phone could not store is told or taken back', async () => {
  const { disk, session, launch } = phone();
  const store = await session();
  disk.beforeWrite = () => {
    throw new Error('Full');
  };
  await expect(store.recordTutorialHint('invite')).rejects.toThrow('Full');
  expect(store.hintShouldShow('invite')).toBe(true);
  await expect(store.setHintsEnabled(true)).rejects.toThrow('Full');
  expect(store.hintsEnabled()).toBe(false);
  const next = launch();
  await next.beginTutorialSession();
  expect([next.tutorialSessionReady(), next.hintsEnabled()]).toEqual([true, false]);
});

test('every hint has its own words, and the name of the app in each language', () => {
  expect(new Set(tutorialTips.map(tip => tip.id)).size).toBe(19);
  expect(tutorialCopy('sound', 'ru')?.title).toContain('Rivu');
  expect(tutorialCopy('sound', 'it')?.title).toContain('Vodudi');
  expect(tutorialCopy('match', 'ru')).toBeUndefined();
});
