import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const now = 1_700_000_000_000;
const HOUR = 3_600_000;
const box = { nonce: 'a'.repeat(48), ciphertext: 'AAAA' };
const [me, other, anna, boris] = ['1', '2', 'a', 'b'].map(letter => letter.repeat(64)) as [
  string,
  string,
  string,
  string,
];
const story = (number: number) => `${number}`.repeat(32);

const part = (id: string, more = {}) => ({ account: me, owner: anna, id, part: 0, expires: now + HOUR, ...more });

beforeEach(() => {
  vi.useFakeTimers({ now });
  vi.resetModules();
});
afterEach(() => vi.useRealTimers());

async function startApp() {
  const { files } = await import('@/platform/files.memory');
  return { files, ...(await import('./story-parts')) };
}

test('parts go with their status, and the next run finds the others', async () => {
  const first = await startApp();
  const kept = [part(story(1)), part(story(2), { account: other }), part(story(3), { owner: boris })];
  const gone = [part(story(4)), part(story(1), { owner: other })];
  for (const each of [...kept, ...gone]) await first.writeStoryPartCache(each, box);
  const index = new Map([
    [anna, [story(1)]],
    [boris, [story(3)]],
    [other, [story(1)]],
  ]);
  // The write was asked for before the server's list came.
  const late = first.writeStoryPartCache(part(story(5)), box);
  await first.reconcileStoryPartCache(me, index, new Set([other]));
  await late;
  for (const each of kept) expect(await first.readStoryPartCache(each)).toEqual(box);
  for (const each of [...gone, part(story(5))]) expect(await first.readStoryPartCache(each)).toBeUndefined();
  expect(first.files.held.size).toBe(3);

  const { held } = first.files;
  vi.resetModules();
  const second = await startApp();
  for (const [uri, { content }] of held) await second.files.write(uri, content);
  expect(await second.readStoryPartCache(kept[0]!)).toEqual(box);
  await second.removeStoryPartCache(kept[0]!);
  expect(await second.readStoryPartCache(kept[0]!)).toBeUndefined();
  await vi.advanceTimersByTimeAsync(HOUR + 10);
  expect(second.files.held.size).toBe(0);
});

test('a full or broken disk costs the cache alone', async () => {
  const { files, readStoryPartCache, writeStoryPartCache } = await startApp();
  files.beforeWrite = () => {
    throw new Error('No space left on device');
  };
  await writeStoryPartCache(part(story(1)), box);
  expect(await readStoryPartCache(part(story(1)))).toBeUndefined();
  delete files.beforeWrite;
  await writeStoryPartCache(part(story(1)), box);
  await files.write([...files.held.keys()][0]!, '{');
  expect(await readStoryPartCache(part(story(1)))).toBeUndefined();
});
