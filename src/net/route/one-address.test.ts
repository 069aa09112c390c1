/*
 * Runs the route where both addresses of the server are the same one, with a `fetch` that records
 * its calls. That address counts as chosen from the start, so a health check is due only after a
 * request has failed.
 */
import { expect, test, vi } from 'vitest';
import { isLeaving } from '@/platform/app-leaving';
import { RIVU_IP_ORIGIN, RIVU_LOGICAL_ORIGINS } from '../deployment';
import { createServerRoute } from './server-route';

// The spy keeps the real function, so a single answer can be replaced below.
vi.mock('@/platform/app-leaving', { spy: true });

test('a server with one address is looked for once, by all who wait for it together', async () => {
  const fetch = vi.fn(async () => Promise.reject(new TypeError('Network request failed')));
  const route = createServerRoute({ fetch });
  const request = () => route.request(`${RIVU_IP_ORIGIN}/api/inbox`).catch(() => {});
  // This failure retires the address, and later requests must look for it first.
  await request();
  fetch.mockClear();
  await Promise.all([request(), request()]);
  expect(fetch.mock.calls).toEqual([[`${RIVU_IP_ORIGIN}/health`, expect.anything()]]);

  // The last word of a page that is being closed can't wait for that.
  fetch.mockClear();
  // With no address chosen, a leaving page skips the health check and sends its request straight
  // away.
  vi.mocked(isLeaving).mockReturnValueOnce(true);
  await request();
  expect(fetch.mock.calls).toEqual([[`${RIVU_IP_ORIGIN}/api/inbox`, expect.anything()]]);
});

test('a profile that comes from a phone finds the server at its one address', async () => {
  const fetch = vi.fn(async (_url: string) => new Response('{}'));
  const route = createServerRoute({ fetch });
  const known = RIVU_LOGICAL_ORIGINS.at(-1)!;
  expect(known).not.toBe(RIVU_IP_ORIGIN);
  // The path is kept and the origin replaced, with no health check before it.
  await route.request(`${known}/api/inbox`);
  expect(fetch.mock.calls.map(([url]) => url)).toEqual([`${RIVU_IP_ORIGIN}/api/inbox`]);
  expect(route.turnHosts(known)).toEqual([new URL(RIVU_IP_ORIGIN).hostname]);
});
