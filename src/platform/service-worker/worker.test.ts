import { afterEach, beforeEach, expect, test, vi } from 'vitest';

type Listener = (event: { request: object; respondWith(answer: Promise<Response>): void }) => void;

const FILE = `/script-${'1'.repeat(32)}.js`;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A worker that has just begun, with something kept under each name. */
async function startWorker(answer: () => Promise<unknown>) {
  const listeners: Record<string, Listener> = {};
  vi.stubGlobal('self', {
    addEventListener: (name: string, listener: Listener) => (listeners[name] = listener),
  });
  vi.stubGlobal('caches', { match: async () => new Response('kept') });
  vi.stubGlobal('fetch', answer);
  vi.stubGlobal('navigator', { onLine: true });
  vi.resetModules();
  await import('./worker');
  const respondWith = vi.fn<(answer: Promise<Response>) => void>();
  return {
    respondWith,
    ask: (path: string, destination = '') =>
      listeners.fetch!({ request: { method: 'GET', destination, url: `https://rivu.test${path}` }, respondWith }),
    text: async () => (await respondWith.mock.lastCall![0]).text(),
  };
}

test.each([
  ['the new page', async () => new Response('new'), 'new'],
  ['a login that the network wants first', async () => new Response('new', { status: 401 }), 'new'],
  ['the kept page without a network', () => Promise.reject(new TypeError()), 'kept'],
  ['the kept page while nobody answers', () => new Promise(() => {}), 'kept'],
  ['the kept page while only a gateway answers', async () => new Response('', { status: 502 }), 'kept'],
])('opens %s, with its own files', async (_what, answer, expected) => {
  const { respondWith, ask, text } = await startWorker(answer);
  ask('/', 'document');
  await vi.runAllTimersAsync();
  expect(await text()).toBe(expected);
  ask(FILE);
  expect(respondWith).toHaveBeenCalledTimes(expected === 'kept' ? 2 : 1);
});

test.each([
  ['from the network', async () => new Response('new'), 'new'],
  ['as they were kept without one', () => Promise.reject(new TypeError()), 'kept'],
  ['as they were kept while only a gateway answers', async () => new Response('', { status: 502 }), 'kept'],
])('an open page gets its files %s after the browser has ended the worker', async (_way, answer, expected) => {
  const { ask, text } = await startWorker(answer);
  ask(FILE);
  expect(await text()).toBe(expected);
});
