/*
 * Runs the story buffer against an in-memory file store and a fake clock, from the request for a
 * story to the removal of its file. `openHub` imports the modules anew for each test and builds an
 * owner, whose chats and blocked people the tests change in place, and stories that record every
 * read. What the buffer did is then judged by the reads, the files that are left and the leases in
 * the temporary cache.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { StorySessionEntry } from './story-buffer';

const now = 1_700_000_000_000;
const HOUR = 3_600_000;
const MIB = 2 ** 20;

beforeEach(() => {
  vi.useFakeTimers({ now });
  // The buffers live in a map at module level. Without the reset, and the imports inside `openHub`
  // that follow it, state would pass from one test to the next.
  vi.resetModules();
});
afterEach(() => vi.useRealTimers());

async function openHub() {
  const { files } = await import('@/platform/files.memory');
  const stories = await import('./story-buffer');
  const cache = await import('./temporary-cache');
  const owner = { publicKey: 'me', blocked: new Set<string>(), dialogs: new Map([['ann', {}]]) };
  const buffer = stories.storySessionBuffer(owner);
  const loads: string[] = [];
  const story = (id: string, changes: { peer?: string; bytes?: number; gate?: Promise<void> } = {}) => {
    const { peer = 'ann', bytes = 10, gate } = changes;
    return {
      peer,
      id,
      story: { expiresAt: now + HOUR },
      attachment: { digest: id, bytes, mime: 'video/mp4' },
      async read(signal?: AbortSignal) {
        // Noted before the gate, so a load that is stopped later counts as well.
        loads.push(id);
        await gate;
        // A load that was aborted while it waited at the gate fails here and yields no bytes.
        signal?.throwIfAborted();
        return new Uint8Array(bytes);
      },
    } satisfies StorySessionEntry;
  };
  const heldFiles = () => [...files.held.keys()].length;
  return { files, stories, cache, owner, buffer, loads, story, heldFiles };
}

test('the viewer and the prefetch share one load, and a file that has vanished is loaded again', async () => {
  const { files, buffer, loads, story } = await openHub();
  const first = story('1');
  // `get` registers the story before its first await, so `prefetch` already finds it and joins the
  // same load.
  const [url] = await Promise.all([buffer.get(first), buffer.prefetch(first, new AbortController().signal)]);
  expect(url).toMatch(/\/rivu-story-1700000000000-[a-z0-9]+\.mp4$/);
  expect(await buffer.get(first)).toBe(url);
  expect(loads).toEqual(['1']);
  // Removes the file behind the buffer's back. The next `get` finds it missing, drops the story
  // and reads it again.
  await files.remove(url);
  expect(await buffer.get(first)).not.toBe(url);
  expect(loads).toEqual(['1', '1']);
});

test('a story goes with its time, its author and its place on the server', async () => {
  const { stories, cache, owner, buffer, story, heldFiles } = await openHub();
  const refused = (entry: StorySessionEntry) => expect(buffer.get(entry)).rejects.toThrow('История больше недоступна.');
  // After a start a status may be here before the chat with its author.
  const early = story('0', { peer: 'bob' });
  await buffer.get(early);
  owner.dialogs.set('bob', {});
  // This call matters: the buffer notes that Bob's chat exists when it checks the story. Without
  // that note the missing chat would later count as not yet loaded, and the story would still be
  // allowed.
  await buffer.get(early);
  owner.dialogs.delete('bob');
  await refused(early);
  await Promise.all([buffer.get(story('1')), buffer.get(story('2')), buffer.get(story('3', { peer: 'me' }))]);
  stories.reconcileStorySessionCache(
    owner,
    new Map([
      ['ann', ['2']],
      ['me', ['3']],
    ]),
  );
  // The buffer doesn't wait for its file removals. Advancing the clock lets them finish before the
  // files are counted.
  await vi.advanceTimersByTimeAsync(1);
  expect(heldFiles()).toBe(2);
  owner.blocked.add('ann');
  await refused(story('2'));
  await vi.advanceTimersByTimeAsync(1);
  expect(heldFiles()).toBe(1);
  // Nobody asks for a story here; the buffer's own timer drops the last one at its expiry.
  await vi.advanceTimersByTimeAsync(HOUR);
  expect(heldFiles()).toBe(0);
  expect(cache.temporaryCacheUsage().decodedBytes).toBe(0);
  await refused(story('3', { peer: 'me' }));
});

test('only what the viewer wants outlives a stopped prefetch or a more urgent story', async () => {
  const { buffer, story, heldFiles } = await openHub();
  let open = () => {};
  const gate = new Promise<void>(resolve => {
    open = resolve;
  });
  const control = new AbortController();
  const [wanted, unwanted, urgent] = ['1', '2', '3'].map(id => story(id, { gate }));
  buffer.retain([wanted!]);
  const prefetches = [wanted!, unwanted!].map(entry => buffer.prefetch(entry, control.signal));
  // Lets both reads start, so that the abort meets loads under way. The unwanted one is dropped,
  // the wanted one goes on.
  await Promise.resolve();
  control.abort();
  open();
  await Promise.all(prefetches);
  expect(heldFiles()).toBe(1);

  const slow = story('4', { gate: new Promise(() => {}) });
  // Its gate stays shut, so this promise must not be awaited. `prioritize` drops the story because
  // it has no file yet, while the finished first story stays.
  void buffer.prefetch(slow, new AbortController().signal);
  const loading = buffer.get(urgent!);
  buffer.prioritize(urgent!);
  await loading;
  expect(heldFiles()).toBe(2);
});

test('above 64 MiB the stories that were asked for last stay, and those that are wanted', async () => {
  const { buffer, cache, loads, story, heldFiles } = await openHub();
  const entries = ['1', '2', '3', '4'].map(id => story(id, { bytes: 20 * MIB }));
  buffer.retain([entries[0]!]);
  for (const entry of entries) {
    await buffer.get(entry);
    // Recency is measured by the clock. Without this step the stories would share one time and
    // their order of use would be lost.
    await vi.advanceTimersByTimeAsync(1);
  }
  // The fourth story would make 80 MiB. The first is the oldest but wanted, so the second goes,
  // which leaves 60 MiB.
  expect(heldFiles()).toBe(3);
  for (const kept of [0, 2, 3]) await buffer.get(entries[kept]!);
  expect(loads).toEqual(['1', '2', '3', '4']);
  const leases = async () => (await cache.temporaryCacheSnapshot()).entries.map(entry => entry.leases).sort();
  expect(await leases()).toEqual([0, 0, 1]);
  // Lets go of the lease but deletes nothing: 60 MiB are within the limit, so three entries
  // remain.
  buffer.retain([]);
  expect(await leases()).toEqual([0, 0, 0]);
});

test('a full disk leaves neither file nor entry, and the next try may succeed', async () => {
  const { files, buffer, cache, story, heldFiles } = await openHub();
  files.beforeWrite = () => {
    // The hook takes itself away first, so that just one write fails and the retry goes through.
    files.beforeWrite = undefined;
    throw new Error('disk full');
  };
  await expect(buffer.get(story('1'))).rejects.toThrow('disk full');
  expect([heldFiles(), (await cache.temporaryCacheSnapshot()).entries.length]).toEqual([0, 0]);
  await buffer.get(story('1'));
  // The buffer spares the story it is loading even when that alone is over the limit. The refusal
  // comes when room for the file is reserved, after the read.
  await expect(buffer.get(story('2', { bytes: 65 * MIB }))).rejects.toThrow(
    'Недостаточно места во временном хранилище.',
  );
});

test('a story that is dropped while it is being written leaves no file', async () => {
  const { stories, files, owner, buffer, story, heldFiles } = await openHub();
  files.beforeWrite = () => {
    files.beforeWrite = undefined;
    // At this moment the story has no URL yet, so closing can't delete the file. The load itself
    // notices after the write that it was dropped, and removes it.
    stories.closeStorySessionCache(owner);
  };
  await expect(buffer.get(story('1'))).rejects.toThrow('Aborted');
  await vi.advanceTimersByTimeAsync(1);
  expect(heldFiles()).toBe(0);
});

test('no decoded story outlives the run that opened it', async () => {
  const { files } = await import('@/platform/files.memory');
  await files.write(`${files.cache}rivu-story-${now - 5}-abc.jpg`, 'old');
  await files.write(`${files.cache}rivu-voice-${now - 5}-abc.m4a`, 'other');
  const { buffer, story, heldFiles, cache } = await openHub();
  await buffer.get(story('1'));
  // The voice file and the new story. The old story file is gone, and the voice file counts as 5
  // other bytes.
  expect(heldFiles()).toBe(2);
  expect(await cache.temporaryCacheSnapshot()).toMatchObject({ decodedBytes: 10, otherBytes: 5 });
});
