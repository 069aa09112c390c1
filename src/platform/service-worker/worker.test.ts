import { afterEach, beforeEach, expect, test, vi } from 'vitest';

type Listener = (event: { request: object; respondWith(answer: Promise<Response>): void }) => void;

const FILE = `/script-${'1'.repeat(32)}.js`;
const GET = { method: 'GET', destination: '' };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ['the new page', async () => new Response('new'), 'new'],
  ['a login that the network wants first', async () => new Response('new', { status: 401 }), 'new'],
  ['the kept page without a network', () => Promise.reject(new TypeError()), 'kept'],
  ['the kept page while nobody answers', () => new Promise(() => {}), 'kept'],
  ['the kept page while only a gateway answers', async () => new Response('', { status: 502 }), 'kept'],
])('opens %s, with its own files', async (_what, answer, expected) => {
  const listeners: Record<string, Listener> = {};
  vi.stubGlobal('self', {
    addEventListener: (name: string, listener: Listener) => (listeners[name] = listener),
  });
  vi.stubGlobal('caches', { match: async () => new Response('kept') });
  vi.stubGlobal('fetch', answer);
  vi.resetModules();
  await import('./worker');
  const respondWith = vi.fn<(answer: Promise<Response>) => void>();
  const page = { ...GET, url: 'https://rivu.test/', destination: 'document' };
  listeners.fetch!({ request: page, respondWith });
  await vi.runAllTimersAsync();
  expect(await (await respondWith.mock.lastCall![0]).text()).toBe(expected);
  listeners.fetch!({ request: { ...GET, url: `https://rivu.test${FILE}` }, respondWith });
  expect(respondWith).toHaveBeenCalledTimes(expected === 'kept' ? 2 : 1);
});
