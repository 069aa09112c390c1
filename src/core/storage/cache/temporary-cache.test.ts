import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newCacheFile } from '@/platform/new-cache-file';

const DAY = 86_400_000;
const now = 1_700_000_000_000;

beforeEach(() => {
  vi.useFakeTimers({ now });
  vi.resetModules();
});
afterEach(() => vi.useRealTimers());

/** A new run of the app over what the last one left in the cache folder. */
async function startWith(left: Record<string, number>) {
  const { files } = await import('@/platform/files.memory');
  for (const [name, size] of Object.entries(left)) await files.write(files.cache + name, new Uint8Array(size));
  const names = () => [...files.held.keys()].map(uri => uri.replace(files.cache, ''));
  return { files, names, cache: await import('./temporary-cache') };
}

const STORY_PART = `${'a'.repeat(64)}-${'b'.repeat(64)}-${'c'.repeat(32)}-0.json`;

test('what earlier runs left is counted, and goes when its time has come', async () => {
  const { cache, names } = await startWith({
    [`rivu-message-${now - DAY + 5000}-x1/video.mp4`]: 10,
    [`rivu-message-${now - DAY + 5000}-x1/inner/poster.jpg`]: 5,
    [`rivu-story-${now}-x2.mp4`]: 100,
    [`rivu-preview-${now}-share1`]: 3,
    [`rivu-voice-${now - 2 * DAY}-old.m4a`]: 100,
    [`rivu-clean-${now}-x3/source.jpg`]: 100,
    [`rivu-envelope-${now}-x4/0-sea.jpg`]: 100,
    [`rivu-frame-${now + 900 * DAY}-share2`]: 100,
    [`rivu-story-cipher-v1/${now + 7000}-${STORY_PART}`]: 2,
    'rivu-story-cipher-v1/half-written.json': 100,
    'rivu-picked/photo.jpg': 1,
    'Camera/photo.jpg': 1,
    [newCacheFile('Фото.JPG', 'share').split('/').at(-1)!]: 1,
    'rivu-media-transfer-v1.json': 100,
    'somebody-else.bin': 100,
  });
  expect(cache.temporaryCacheUsage()).toMatchObject({ initialized: false, bytes: 0 });
  const snapshot = await cache.temporaryCacheSnapshot();
  expect(snapshot).toMatchObject({ bytes: 23, decodedBytes: 0, otherBytes: 23 });
  expect(snapshot.entries.filter(entry => entry.preserveUntilExpiry).length).toBe(3);
  expect(names().length).toBe(9);
  // The oldest make room first.
  const expiries = snapshot.entries.sort((one, other) => one.used - other.used).map(entry => entry.expires);
  expect(expiries).toEqual(expiries.toSorted((one, other) => one - other));

  await vi.advanceTimersByTimeAsync(5001);
  expect(cache.temporaryCacheUsage().bytes).toBe(8);
  await vi.advanceTimersByTimeAsync(4000);
  expect(cache.temporaryCacheUsage().bytes).toBe(6);
  await vi.advanceTimersByTimeAsync(DAY);
  expect(cache.temporaryCacheUsage().bytes).toBe(0);
  expect(names().sort()).toEqual(['rivu-media-transfer-v1.json', 'somebody-else.bin']);
});

test('what another app shared into this one is found by the next run, too', async () => {
  const { cache, files } = await startWith({ 'inbox/photo': 5 });
  const { copyShared } = await import('@/platform/copy-shared');
  const shared = ['photo', 'missing'].map(name => ({ source: `${files.cache}inbox/${name}`, name, mime: 'image/png' }));
  expect(await copyShared(shared)).toMatchObject([{ name: 'photo', size: 5 }]);
  expect((await cache.temporaryCacheSnapshot()).entries).toMatchObject([{ bytes: 5, preserveUntilExpiry: true }]);
});

test('what a chat shows stays for as long as that is on screen', async () => {
  await startWith({});
  const { acquireMediaResource } = await import('./media-resources');
  const voice = { mime: 'audio/mp4', duration: 1, bytes: 3 } as const;
  const chat = {
    attachmentData: () => Promise.reject(new Error('No file')),
    voiceData: async () => ({ ...voice, base64: 'AAAA' }),
  };
  const resource = await acquireMediaResource(chat, { id: '1'.repeat(32), from: 'me', voice }).promise;
  await vi.advanceTimersByTimeAsync(3 * DAY);
  expect(resource.unavailable).toBeUndefined();
});

test('a folder is one entry, however its address is written', async () => {
  const name = `rivu-message-${now}-x1`;
  const { cache, files } = await startWith({ [`${name}/a`]: 4 });
  const early = cache.pinTemporaryCache(files.cache + name);
  const leases = async () => (await cache.temporaryCacheSnapshot()).entries.map(entry => entry.leases);
  expect(await leases()).toEqual([1]);
  early();
  const unpin = cache.pinTemporaryCache(`${files.cache}${name}/`);
  expect(await leases()).toEqual([1]);
  unpin();
  expect(await leases()).toEqual([0]);
  cache.forgetTemporaryCache(files.cache + name);
  expect(await leases()).toEqual([]);
  expect(await cache.temporaryDirectoryBytes(files.cache + name)).toBe(4);
  expect(await cache.temporaryDirectoryBytes(`${files.cache}missing`)).toBe(0);
});

test('whoever cleans up deletes what was counted, and neither what is in use nor what is newer', async () => {
  const inUse = `rivu-message-${now}-x1`;
  const { cache, files, names } = await startWith({
    [`rivu-preview-${now}-a.jpg`]: 4,
    [`${inUse}/photo.jpg`]: 2,
    'ImagePicker/unsent.jpg': 8,
  });
  cache.pinTemporaryCache(files.cache + inUse);
  const spare = await cache.spareTemporaryCache();
  expect(spare.bytes).toBe(4);
  const later = `${files.cache}rivu-voice-${now}-b.m4a`;
  const request = {
    key: later,
    kind: 'media' as const,
    bytes: 1,
    expires: now + 1000,
    remove: () => files.remove(later),
  };
  const written = await cache.reserveTemporaryCache(request);
  await files.write(later, new Uint8Array(1));
  written!.commit(1);
  written!.release();
  await spare.remove();
  expect(names()).toEqual([`${inUse}/photo.jpg`, 'ImagePicker/unsent.jpg', `rivu-voice-${now}-b.m4a`]);
});

test('with a deleted profile all of it goes, also what is in use or shared', async () => {
  const inUse = `rivu-message-${now}-x1`;
  const { cache, files, names } = await startWith({ [`${inUse}/photo.jpg`]: 4, [`rivu-envelope-${now}-share1`]: 3 });
  cache.pinTemporaryCache(files.cache + inUse);
  await cache.trimTemporaryCache();
  await files.write(newCacheFile('spoken in this run.m4a'), new Uint8Array(2));
  await cache.clearTemporaryCache();
  expect(names()).toEqual([]);
});

test('a folder that cannot be read is tried again by the next caller', async () => {
  const { cache, files } = await startWith({ [`rivu-voice-${now}-a.m4a`]: 4 });
  const list = vi.spyOn(files, 'list').mockRejectedValueOnce(new Error('I/O'));
  await expect(cache.trimTemporaryCache()).rejects.toThrow('Не удалось проверить временное хранилище.');
  expect(await cache.trimTemporaryCache()).toBe(0);
  expect(cache.temporaryCacheUsage()).toMatchObject({ initialized: true, bytes: 4 });
  expect(list).toHaveBeenCalledTimes(2);
});

test('a burst of changes is told once, and what cannot be deleted is tried again', async () => {
  const { cache, files } = await startWith({});
  const listener = vi.fn();
  cache.watchTemporaryCacheUsage(() => {
    throw new Error('broken screen');
  });
  cache.watchTemporaryCacheUsage(listener);
  let isStuck = true;
  for (const key of ['a', 'b', 'c']) {
    const reservation = await cache.reserveTemporaryCache({
      key: files.cache + key,
      kind: 'media',
      bytes: 5,
      expires: now + 1000,
      remove: () => {
        if (isStuck) throw new Error('stuck');
      },
    });
    reservation!.commit(5);
  }
  await vi.advanceTimersByTimeAsync(1);
  expect(listener).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(1000);
  expect(cache.temporaryCacheUsage().bytes).toBe(15);
  isStuck = false;
  await vi.advanceTimersByTimeAsync(5001);
  expect(cache.temporaryCacheUsage().bytes).toBe(0);
});
