/*
 * Checks how presence is parsed, and how one reply about removals settles two promises, with a
 * second request only where that reply lacks the blocked.
 */
import { expect, test, vi } from 'vitest';
import { parseJointRoomStatus, receptionPrivacyReads } from './presence-and-privacy';

test('where both are is one of three places', () => {
  expect(parseJointRoomStatus({ self: 'here', peer: 'inApp', extra: 1 })).toEqual({ self: 'here', peer: 'inApp' });
  expect(() => parseJointRoomStatus({ self: 'online', peer: 'here' })).toThrow('Неверные данные доступности.');
});

// `peers.length` is also the expected number of calls: `items` alone needs one extra read, while a
// versioned reply with an empty `peers` needs none.
test.each([
  [{ items: [1] }, ['own list']],
  [{ version: 1, items: [1], peers: [], more: 1 }, []],
])('%j: the blocked are read on their own only when they have to be', async (reply, peers) => {
  const readBlocks = vi.fn(async () => ({ peers: ['own list'] }));
  const { removals, blocks } = receptionPrivacyReads(async () => reply, readBlocks);
  expect(await removals).toEqual({ items: [1] });
  expect(await blocks).toEqual({ peers });
  expect(readBlocks).toHaveBeenCalledTimes(peers.length);
});

// `Array(1001)` is one entry above the bound of 1,000.
test.each([{ items: [], peers: [] }, { version: 1, items: [] }, { version: 1, items: [], peers: Array(1001) }, null])(
  'a reply of neither form fails both, though only one is waited for (%#)',
  async reply => {
    const { removals, blocks } = receptionPrivacyReads(async () => reply, vi.fn());
    // `blocks` has already failed while this line waits, which would count as an unhandled
    // rejection had the reader not attached its own handlers.
    await expect(removals).rejects.toThrow('Неверный ответ сервера.');
    await expect(blocks).rejects.toThrow('Неверный ответ сервера.');
  },
);

test('a failed list of the blocked leaves the removals', async () => {
  const { removals, blocks } = receptionPrivacyReads(
    async () => ({ items: [] }),
    async () => Promise.reject(new Error('away')),
  );
  expect(await removals).toEqual({ items: [] });
  await expect(blocks).rejects.toThrow('away');
});
