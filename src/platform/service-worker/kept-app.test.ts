import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as keptApp from './kept-app';

type Answer = { status?: number; type?: string; text: string };

const named = (name: string, build: number, type: string) => `/${name}-${String(build).repeat(32)}.${type}`;
const SOUND = named('sound', 0, 'wav');
const SCRIPT = named('script', 1, 'js');
const NEW_SCRIPT = named('script', 2, 'js');

let kept: Map<string, Response>;
let site: Record<string, Answer>;
let asked: string[];
let room: number;
let cutOff: string | undefined;

/** The page of this build is the open one from now on, unless an earlier one still is. */
function release(build: number, open = build): void {
  const list = named('files', build, 'json');
  const script = named('script', build, 'js');
  site = {
    '/': { type: 'text/html', text: `<script data-files="${list}" async></script>` },
    [list]: { text: JSON.stringify([script, SOUND]) },
    [script]: { text: `script ${build}` },
    [SOUND]: { text: 'sound' },
  };
  vi.stubGlobal('document', { querySelector: () => ({ dataset: { files: named('files', open, 'json') } }) });
}

async function keepApp(): Promise<void> {
  const end = keptApp.keepApp();
  await Promise.all([end, vi.runAllTimersAsync()]);
}

const cache = {
  keys: async () => Array.from(kept.keys(), path => ({ url: `https://rivu.test${path}` })),
  match: async (path: string) => kept.get(path)?.clone(),
  async put(path: string, answer: Response) {
    if (path === cutOff) throw new DOMException('The network is gone.', 'NetworkError');
    if (kept.size >= room) throw new DOMException('The disk is full.', 'QuotaExceededError');
    kept.set(path, answer);
  },
  delete: async (path: string) => kept.delete(path),
};

beforeEach(() => {
  vi.useFakeTimers();
  kept = new Map();
  asked = [];
  room = Infinity;
  cutOff = undefined;
  release(1);
  vi.stubGlobal('caches', { open: async () => cache });
  vi.stubGlobal('fetch', async (path: string) => {
    asked.push(path);
    const { status = 200, type = 'text/plain', text } = site[path] ?? { status: 404, text: '' };
    return new Response(text, { status, headers: { 'Content-Type': type } });
  });
});

afterEach(() => void vi.useRealTimers());

test('an update fetches only the files that are new, and drops the old ones', async () => {
  await keepApp();
  expect([...kept.keys()]).toEqual([SCRIPT, SOUND, '/']);
  release(2);
  asked = [];
  await keepApp();
  expect(asked).toEqual(['/', named('files', 2, 'json'), NEW_SCRIPT]);
  expect([...kept.keys()]).toEqual([SOUND, NEW_SCRIPT, '/']);
});

test('a page of an earlier build has its files until a newer one opens', async () => {
  await keepApp();
  release(2, 1);
  await keepApp();
  expect([...kept.keys()]).toEqual([SCRIPT, SOUND, '/', NEW_SCRIPT]);
  expect(await kept.get('/')!.clone().text()).toBe(site['/']!.text);
  release(2);
  await keepApp();
  expect([...kept.keys()]).toEqual([SOUND, '/', NEW_SCRIPT]);
});

test.each<Answer>([
  { type: 'text/html; charset=utf-8', text: 'Log in' },
  { status: 502, text: 'Bad gateway' },
])('what a gateway answers in the place of a file is not kept: $text', async answer => {
  const sound = site[SOUND]!;
  site[SOUND] = answer;
  await keepApp();
  expect([...kept.keys()]).toEqual([SCRIPT]);
  site[SOUND] = sound;
  await keepApp();
  expect([...kept.keys()]).toEqual([SCRIPT, SOUND, '/']);
});

test('a network that ends in the middle of a file takes nothing away that was kept', async () => {
  cutOff = SOUND;
  await expect(keepApp()).rejects.toThrow('gone');
  expect([...kept.keys()]).toEqual([SCRIPT]);
});

test('where there is no room for all of it, none is taken', async () => {
  room = 1;
  await expect(keepApp()).rejects.toThrow('full');
  expect([...kept.keys()]).toEqual([]);
});

test('an earlier build opens no more once a newer one has run, even if it was left at once', async () => {
  await keepApp();
  release(2);
  void keptApp.keepApp();
  await vi.advanceTimersByTimeAsync(0);
  expect([...kept.keys()]).toEqual([SCRIPT, SOUND]);
});
