/*
 * Drives a real StatusStage against a hub made by hand and a server whose answers come from the
 * replaceable `answer` function. Each test opens, leaves or updates the stage and then reads
 * `stage.shown`, the toast or what useStatuses provides to screens. The clock is fake, so
 * refreshes and the end of a status come only when a test lets time pass. Requested paths gather
 * in `asked`, which isn't emptied between tests.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { Toast } from '@/chat/personal/messenger/toast';
import { serverStoryEntries } from '@/chat/stories/feed';
import { newStory } from '@/chat/stories/stories.fixture';
import { useStatuses } from '@/chat/stories/use-statuses';
import { makeIdentity } from '@/core/crypto/identity';
import { SERVER, sealed as sealedFor, signedInDevice } from '@/core/crypto/profile/device.fixture';
import { wrapStory } from '@/core/crypto/story-packets';
import { ServerClient } from '@/net/api/client/server-client';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { StatusStage } from './stage';

// Reads the store directly instead of subscribing to it, so useStatuses can be called in a test
// without a component. Each call gives the value of that moment, which is why the tests call it
// again after every change.
vi.mock(import('react'), async load => ({ ...(await load()), useSyncExternalStore: (_watch, read) => read() }));

const anna = makeIdentity(randomBytes);
const HOUR = 3_600_000;
let hub: Messenger & { calls: { isCalling: boolean } };
let stage: StatusStage;
let answer: (path: string) => unknown;
const asked: string[] = [];

/** Anna has one status, which ends in an hour. */
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'setInterval', 'clearTimeout', 'clearInterval'] });
  const identity = await signedInDevice();
  await keyValueStore.setItem(`roda.server-access.v1:${identity.publicKey}`, sealedFor({ url: SERVER }, identity));
  const { story, meta } = await newStory(undefined, { createdAt: Date.now() - 23 * HOUR });
  const { id, createdAt, expiresAt } = story;
  const sealed = wrapStory({ story, meta, key: 'c'.repeat(64) }, anna, identity.publicKey, randomBytes);
  // The index names the contact alone, and only a path that ends with their key yields the status.
  // Any other list is empty, so the own statuses count as none.
  answer = path => {
    if (path === '/api/stories/index') return { peers: [{ owner: anna.publicKey, ids: [id] }] };
    return { items: path.endsWith(anna.publicKey) ? [{ id, createdAt, expiresAt, ...sealed }] : [] };
  };
  // Looks up `answer` at the time of the request, so a test can swap it halfway. The path is noted
  // first, which records failing requests too, and an error thrown by `answer` becomes a rejected
  // promise.
  vi.spyOn(ServerClient.prototype, 'storyRequest').mockImplementation(async path => {
    asked.push(path);
    return answer(path);
  });
  const dialogs = new Map([[anna.publicKey, { initialized: false }]]);
  const { publicKey } = identity;
  hub = {
    identity,
    publicKey,
    blocked: new Set(),
    dialogs,
    calls: { isCalling: false },
    toast: new Toast(),
    // The stage calls this after it refuses to open statuses during a call, so it has to exist,
    // though nothing listens.
    emit() {},
  } as unknown as typeof hub;
  stage = new StatusStage(hub);
  // Leaves time for the first refresh: the first test expects the status to be known without
  // waiting.
  await pass(10);
});
afterEach(() => {
  // Closes the stage while the fake clock is still in place, before the real timers come back.
  stage.close();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);
/**
 * A stage that shows nothing counts as settled as well. With fake timers, waitFor moves the clock
 * on by itself between its checks.
 */
const settled = () => vi.waitFor(() => expect(stage.shown?.isLoading).not.toBe(true));

test('a contact’s statuses open, and close for a call or a block', async () => {
  expect(useStatuses().hasUnseenStatus(anna.publicKey)).toBe(true);
  useStatuses().openPeer(anna.publicKey);
  // The visit is shown at once, before the server has answered.
  expect(stage.shown).toMatchObject({ target: anna.publicKey, isLoading: true });
  await settled();
  expect(serverStoryEntries(hub, anna.publicKey)).toHaveLength(1);
  hub.calls.isCalling = true;
  // The call ends the visit here. The opening that follows is then refused, and leaves only the
  // toast.
  stage.update();
  stage.open(anna.publicKey);
  expect([stage.shown, hub.toast.text]).toEqual([undefined, 'Сначала завершите текущий звонок']);
  hub.calls.isCalling = false;
  stage.open(anna.publicKey);
  // A block closes what is open, and the next opening is turned down without a word. The status
  // also stops counting for its author.
  Object.assign(hub, { blocked: new Set([anna.publicKey]) });
  stage.update();
  stage.open(anna.publicKey);
  expect([stage.shown, useStatuses().hasStatus(anna.publicKey)]).toEqual([undefined, false]);
});

test('the own ones lead to the composer, which stays below a call, and an earlier visit changes nothing', async () => {
  // The own public key is turned into "me", so both ways of naming the own statuses lead to the
  // same target.
  stage.open(hub.publicKey!);
  const { visit, target } = stage.shown!;
  expect(target).toBe('me');
  stage.leave(visit, 'create');
  expect(stage.shown).toMatchObject({ target: 'create', isLoading: false });
  // This number belongs to the visit that ended when the composer opened, so nothing may happen.
  stage.leave(visit);
  expect(stage.shown?.target).toBe('create');
  hub.calls.isCalling = true;
  stage.update();
  expect(stage.shown?.target).toBe('create');
  // During a call the next target isn't opened: leaving the composer just clears the screen.
  stage.leave(stage.shown!.visit, 'me');
  expect(stage.shown).toBeUndefined();
});

test('a failed refresh is told to whoever still waits for it, until another one goes well', async () => {
  const works = answer;
  answer = () => {
    throw new Error('Сервер недоступен.');
  };
  // The second opening replaces the first before its failure arrives. That failure finds another
  // visit on screen and is dropped, and only the one for "me" is told.
  stage.open(anna.publicKey);
  stage.open('me');
  await settled();
  expect(stage.shown).toMatchObject({ target: 'me', error: 'Сервер недоступен.' });
  answer = works;
  // Nobody opens anything again: the regular refresh goes well in this time, and that alone clears
  // the error.
  await pass(15_000);
  expect(stage.shown).toMatchObject({ target: 'me', error: '' });
});

test('without news a refresh fetches the lists alone, and screens are told of the end of a status', async () => {
  await pass(15_000);
  // Empties the list in place, because the mocked request keeps pushing into this same array.
  asked.length = 0;
  const told = vi.fn();
  const end = stage.watch(told);
  await pass(15_000);
  expect(asked.filter(path => !path.includes('/files/')).length).toBeGreaterThan(1);
  expect(asked.filter(path => path.includes('/files/'))).toEqual([]);
  expect(told).not.toHaveBeenCalled();
  // Some 30 seconds have passed since the start, so this stops about 15 seconds before the hour is
  // over. The next 30 seconds lead about 15 seconds beyond it.
  await pass(HOUR - 45_000);
  expect(useStatuses().hasStatus(anna.publicKey)).toBe(true);
  await pass(30_000);
  expect([useStatuses().hasStatus(anna.publicKey), told.mock.calls.length > 0]).toEqual([false, true]);
  end();
});
