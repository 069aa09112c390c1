/*
 * Runs the fetch of the quality settings against a local server that answers as each test tells
 * it, starting with revision 4. Every test has a newly signed-in owner whose stored access points
 * at that server. The tests change the answer, move the clock, and then look at what a fetch gives
 * or at how many requests came in. What one step has learned stays in the session for the next
 * ones, so the order of steps within a test matters.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sealed } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { sessionChanged } from '@/net/api/access/session';
import { neverAnswers, replies, startFaultyServer } from '@/net/test-server/faulty-server';
import { signInSomebodyNew } from '@/net/test-server/signed-in-client';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { fetchMediaQualitySettings } from './quality-settings';

const settings = (revision: number, photo = 'standard') => ({ version: 1, revision, photo, video: '720p' });
const INVALID = 'Неверные настройки качества фото и видео.';

let server: Awaited<ReturnType<typeof startFaultyServer>>;

beforeEach(async () => {
  const owner = await signInSomebodyNew();
  server = await startFaultyServer(replies(settings(4)));
  const identity = await nativeProfile.getIdentity();
  // Comes after the sign-in and the server's start: the key needs the owner, the value needs the
  // server's address.
  await keyValueStore.setItem(`roda.server-access.v1:${owner}`, sealed({ url: server.url }, identity));
  // Just `Date` is faked, because the ages of settings are computed from it; the network still
  // runs on real timers.
  vi.useFakeTimers({ toFake: ['Date'] });
});

afterEach(async () => {
  vi.useRealTimers();
  await server.close();
});

/**
 * Counts from the time already set, so jumps add up: 29 and then 2 seconds make 31.
 */
const later = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000);
const asked = () => server.requests.length;

test('the settings of the last minutes serve at once, and are looked after in the background', async () => {
  const control = new AbortController();
  server.answer((response, request) => {
    // An abort that has already happened fires no event any more, so that case must be answered at
    // once, or the request would hang.
    if (control.signal.aborted) replies(settings(4))(response, request);
    else control.signal.addEventListener('abort', () => replies(settings(4))(response, request));
  });
  const given = fetchMediaQualitySettings(control.signal);
  const both = fetchMediaQualitySettings();
  await vi.waitFor(() => expect(asked()).toBe(1));
  control.abort();
  await expect(given).rejects.toMatchObject({ name: 'AbortError' });
  expect(await both).toEqual(settings(4));
  later(29);
  await fetchMediaQualitySettings();
  expect(asked()).toBe(1);

  server.answer(replies(settings(5, 'high')));
  // Now 31 seconds old: past the 30 of a fresh answer, but below the 300 for which it serves. So
  // revision 4 comes back while revision 5 is fetched behind it.
  later(2);
  expect(await fetchMediaQualitySettings()).toEqual(settings(4));
  await vi.waitFor(async () => expect(await fetchMediaQualitySettings()).toEqual(settings(5, 'high')));
  expect(asked()).toBe(2);

  server.answer(replies({ error: 'Down' }, 500));
  later(299);
  expect(await fetchMediaQualitySettings()).toEqual(settings(5, 'high'));
  // 301 seconds after revision 5 was confirmed, the caller has to wait for the server and gets its
  // failure.
  later(2);
  await expect(fetchMediaQualitySettings()).rejects.toThrow('Down');
});

test('a server that was set back does not bring old settings back', async () => {
  await fetchMediaQualitySettings();
  server.answer(replies(settings(3, 'original')));
  later(120);
  await fetchMediaQualitySettings();
  await vi.waitFor(() => expect(asked()).toBe(2));
  expect(await fetchMediaQualitySettings()).toEqual(settings(4));
  // The older revision 3 didn't renew the confirmation, so revision 4 is now 320 seconds old and
  // no longer serves.
  later(200);
  await expect(fetchMediaQualitySettings()).rejects.toThrow(INVALID);
  // The same revision with other content: the settings already held stay, and are merely confirmed
  // anew.
  server.answer(replies(settings(4, 'high')));
  expect(await fetchMediaQualitySettings()).toEqual(settings(4));
});

test('nothing stands in for settings that the server does not give', async () => {
  await fetchMediaQualitySettings();
  for (const [answer, failure] of [
    [replies({ error: 'Who?' }, 401), 'Who?'],
    [replies({ photo: 'tiny' }), INVALID],
  ] as const) {
    server.answer(answer);
    later(60);
    // In the first round this still gives the old settings and starts the request whose refusal
    // drops them; hence the repeated tries below.
    await fetchMediaQualitySettings().catch(() => {});
    await vi.waitFor(() => expect(fetchMediaQualitySettings()).rejects.toThrow(failure));
  }
});

test('without a way to the server what it said last still serves, also in the next run', async () => {
  await fetchMediaQualitySettings();
  server.answer(replies({ error: 'Soon' }, 503));
  later(3600);
  expect(await fetchMediaQualitySettings()).toEqual(settings(4));
  // The new session has no entry yet, so the answer has to come from the device's store.
  sessionChanged();
  expect(await fetchMediaQualitySettings()).toEqual(settings(4));
});

test('a sign-out ends the wait', async () => {
  server.answer(neverAnswers);
  const waiting = fetchMediaQualitySettings();
  // The session may change only once the request is under way, or the test wouldn't cover a
  // running wait.
  await vi.waitFor(() => expect(asked()).toBe(1));
  sessionChanged();
  await expect(waiting).rejects.toMatchObject({ name: 'AbortError' });
});
