/*
 * Drives a started hub's presence pages with made-up server replies and checks what ends up in the
 * presence map. The first test follows the background reading that a first page sets off; the
 * others need no requests, since they hand pages over directly. The return values matter as much
 * as the map, because they decide whether the screens are drawn again.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import type { ServerClient } from '@/net/api/client/server-client';
import { addDialog, startedHub } from '../messenger/messenger.fixture';

beforeEach(() => resetDevice());

const entry = (letter: string, state = 'online') => ({ publicKey: letter.repeat(64), state });

test.each<[string, { next?: number }, boolean]>([
  ['to the last one', {}, true],
  ['unless one leads back', { next: 200 }, false],
  ['unless one leads too far', { next: 8192 }, false],
])('all pages are read, %s', async (_name, last, isComplete) => {
  const hub = await startedHub();
  for (const letter of ['a', 'b']) addDialog(hub, letter);
  const page = { audienceVersion: 'v', serverTime: 5 };
  // The last reply answers offset 400, so a `next` of 200 or 8192 is dropped as outside 401 to
  // 8191, and the reading ends incomplete.
  const presencePage = vi
    .fn()
    .mockResolvedValueOnce({ ...page, peers: [entry('a')], next: 400 })
    .mockResolvedValue({ ...page, peers: [entry('b'), entry('c')], ...last });
  Object.assign(hub, { server: 'online', api: { presencePage, close() {} } as unknown as ServerClient });
  const readAll = async () => {
    hub.presencePages.takeFirstPage({ ...page, peers: [], next: 200, isLast: false });
    // The pages come in no time.
    await new Promise(resolve => setTimeout(resolve));
  };
  // The second call finds the same version still being read and starts nothing, hence one request
  // per offset.
  await Promise.all([readAll(), readAll()]);
  expect(presencePage.mock.calls.map(([, , offset]) => offset)).toEqual([200, 400]);
  // There is no dialog for `c`, so its entry is skipped.
  expect([...hub.presence.keys()]).toEqual(['a', 'b'].map(letter => letter.repeat(64)));

  presencePage.mockClear();
  await readAll();
  // Only a complete reading holds off the next one for 45 seconds.
  expect(presencePage).toHaveBeenCalledTimes(isComplete ? 0 : 1);
});

test('an older page changes nothing, and the same news draws nothing', async () => {
  const hub = await startedHub();
  const { peer } = addDialog(hub, 'a');
  expect(hub.presencePages.applyPresencePage([entry('a')], 5)).toBe(true);
  const shown = hub.presence.get(peer);
  expect(hub.presencePages.applyPresencePage([entry('a', 'offline')], 4)).toBe(false);
  expect(hub.presencePages.applyPresencePage([entry('a')], 6)).toBe(false);
  // The same object, updated in place.
  expect(hub.presence.get(peer)).toBe(shown);
  expect(shown).toMatchObject({ state: 'online', serverTime: 6 });
});

test('who is online and of whom the server says no more, as after a block, counts as there only for a moment', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const hub = await startedHub();
  const [gone, there] = ['a', 'b'].map(letter => addDialog(hub, letter).peer);
  const take = (...letters: string[]) =>
    hub.presencePages.takeFirstPage({
      ...{ audienceVersion: 'v', serverTime: Date.now(), isLast: true },
      peers: letters.map(letter => entry(letter)),
    });
  take('a', 'b');
  vi.setSystemTime(Date.now() + 20_000);
  // `a` was last heard of 20 seconds ago, beyond the 16 allowed; once unknown, it is no news
  // again.
  expect([take('b'), take('b')]).toEqual([true, false]);
  expect([gone, there].map(peer => hub.presence.get(peer!)?.state)).toEqual(['unknown', 'online']);
  vi.useRealTimers();
});
