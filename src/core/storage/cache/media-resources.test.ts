/*
 * Runs the media cache from message to playable file on an in-memory device, then checks the key
 * matching and file naming beneath it on their own. Each test gets a new `source` object, and
 * since the cache is scoped by that object, nothing loaded for one test can be peeked in the next.
 * Removal runs through promises that nobody returns, so its effects are polled with `vi.waitFor`,
 * while counts and addresses are read directly once a load has resolved.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { encodeMediaBase64 } from '@/core/crypto/codecs';
import type { Attachment } from '@/core/formats/attachment';
import { device, emptyDeviceBeforeEach, fileOf, id, onFullDisk, peer } from '@/core/storage/media/media-device.fixture';
import { invalidatePreparedMedia, type PreparedMediaContext } from '@/core/storage/media/prepared-media';
import { provideNativeModule } from '@/native/find-module.memory';
import { files } from '@/platform/files.memory';
import { mediaResourceKey, type ResourceMessage, retainedMediaResourceKeys } from './media-resource-keys';
import { fileNameFor, type MediaSource } from './media-resource-loading';
import {
  acquireMediaResource,
  clearMediaResources,
  loadNativeMediaResource,
  peekMediaResource,
  provideLocalChatMedia,
  syncMediaResources,
} from './media-resources';
import { clearTemporaryCache, temporaryCacheSnapshot } from './temporary-cache';

emptyDeviceBeforeEach();

const owner = {};
let bytes: Uint8Array;
let attachment: Attachment;
let message: ResourceMessage;
let source: MediaSource;

beforeEach(async () => {
  ({ attachment, bytes } = await fileOf(1000));
  message = { id, from: 'peer', attachment };
  source = {
    attachmentData: vi.fn(async () => ({ meta: attachment, bytes })),
    voiceData: async () => ({ mime: 'audio/mp4', duration: 1, bytes: 1000, base64: encodeMediaBase64(bytes) }),
  };
});
afterEach(async () => {
  // This reaches only the sources that `owner` had at its last sync. Resources of a test that
  // never synced are left to the clearing of the temporary cache.
  clearMediaResources(owner);
  await clearTemporaryCache();
});

const scope = `personal:${peer}`;
const context = (): PreparedMediaContext => ({ identity: device.identity, scope, assertAvailable: async () => {} });
/**
 * Prepared files lie under `files.documents`, so they don't count here; a folder without files
 * doesn't either.
 */
const inCache = () => [...files.held.keys()].filter(uri => uri.startsWith(files.cache));
const entries = async () => (await temporaryCacheSnapshot()).entries;

test('two views share one file, which can go when both have let go of it', async () => {
  // Both calls come before anything is loaded, so the second has to join a load still under way.
  const views = [acquireMediaResource(source, message), acquireMediaResource(source, message)];
  const resource = await views[0]!.promise;
  expect(await views[1]!.promise).toBe(resource);
  expect(source.attachmentData).toHaveBeenCalledTimes(1);
  expect(await files.read(resource.url)).toEqual(bytes);
  expect(resource.url).toMatch(/\/rivu-message-\d{13}-[a-z0-9]+\/[^/]+\.txt$/);
  const leases = async () => (await entries()).map(entry => [entry.bytes, entry.leases]);
  // One lease for two views: `hold` is told only whether the count is above zero, and pins the
  // reservation once.
  expect(await leases()).toEqual([[1000, 1]]);
  for (const view of views) view.release();
  expect(await leases()).toEqual([[1000, 0]]);

  const told = vi.fn();
  resource.watch(told);
  syncMediaResources(owner, [{ source, messages: [message] }]);
  expect(peekMediaResource(source, message)).toBe(resource);
  // The key is the same as before, but a deleted message no longer counts as showing it, so the
  // sync discards the resource.
  syncMediaResources(owner, [{ source, messages: [{ ...message, deleted: true }] }]);
  // Two calls: one at once from `watch`, one from `remove`.
  await vi.waitFor(() => expect([told.mock.calls.length, resource.unavailable]).toEqual([2, true]));
  expect([peekMediaResource(source, message), inCache(), await entries()]).toEqual([undefined, [], []]);
});

test('a prepared file is used where it lies, and its removal reaches every view', async () => {
  const prepared = { ...source, preparedMediaContext: context };
  const { promise } = acquireMediaResource(prepared, message);
  const resource = await promise;
  expect([resource.url.startsWith(files.documents), inCache()]).toEqual([true, []]);
  await invalidatePreparedMedia(device.identity, scope, message);
  await vi.waitFor(() => expect(resource.unavailable).toBe(true));
  expect([peekMediaResource(prepared, message), await entries()]).toEqual([undefined, []]);
});

test('what is at hand is shown while something else still comes over a slow network', async () => {
  const ready = { ...source, preparedMediaContext: context };
  const first = acquireMediaResource(ready, message);
  await first.promise;
  first.release();
  clearMediaResources(owner);

  let arrive = () => {};
  // Spread from `source` and not from `ready`, it has no prepared context, so each load must go
  // through `attachmentData`.
  const slow = {
    ...source,
    attachmentData: vi.fn(
      () =>
        new Promise<Awaited<ReturnType<MediaSource['attachmentData']>>>(resolve => {
          arrive = () => resolve({ meta: attachment, bytes });
        }),
    ),
  };
  // Another id gives another key; with the same one, both views would share a single load.
  const other = { ...message, id: '2'.repeat(32) };
  const coming = [acquireMediaResource(slow, message), acquireMediaResource(slow, other)];
  await vi.waitFor(() => expect(slow.attachmentData).toHaveBeenCalled());
  // A copy is a new scope, so this really loads again. It finds the prepared file before
  // `contentOf` gets to `atLength`, and needs no turn behind the slow one.
  const again = { ...ready };
  expect((await acquireMediaResource(again, message).promise).url).toContain(files.documents);
  // One at a time: together they would all come late.
  expect(slow.attachmentData).toHaveBeenCalledTimes(1);
  arrive();
  await vi.waitFor(() => expect(slow.attachmentData).toHaveBeenCalledTimes(2));
  // `arrive` was replaced by the second call, so this ends the second load.
  arrive();
  for (const { promise } of coming) expect(await promise).toMatchObject({ bytes: 1000 });
});

test('a full disk is named as what it is, and leaves nothing half done', async () => {
  const failure = await onFullDisk(() => acquireMediaResource(source, message).promise);
  expect(failure).toEqual(new Error('database or disk is full (13)'));
  // The failed load calls `dispose`, which doesn't wait for the reservation to go.
  await vi.waitFor(async () => expect(await entries()).toEqual([]));
  expect(inCache()).toEqual([]);
  expect(await acquireMediaResource(source, message).promise).toMatchObject({ bytes: 1000 });
});

test('without an open chat the stored one supplies the media', async () => {
  // Without a peer no stored chat is asked, whether one is provided or not.
  await expect(loadNativeMediaResource(undefined, message)).rejects.toThrow('Диалог не готов.');
  provideLocalChatMedia(() => source);
  const voice = { mime: 'audio/mp4', duration: 1, bytes: 1000 } as const;
  const resource = await loadNativeMediaResource(undefined, { id, from: 'me', voice }, peer);
  expect(resource.url).toMatch(/\/voice\.m4a$/);
  resource.dispose();
  await vi.waitFor(() => expect(inCache()).toEqual([]));
  const stopped = loadNativeMediaResource(undefined, message, peer, AbortSignal.abort());
  await expect(stopped).rejects.toMatchObject({ name: 'AbortError' });
});

test.each([
  ['is kept beside a prepared file', 1000, true],
  ['that is too large takes its resource along', 2 ** 21 + 1, false],
])('a preview %s', async (_, size, isKept) => {
  // The file itself lies outside the folder, so the reservation covers just the preview: 2 * 2 **
  // 20 bytes, the same as 2 ** 21. The second case is one byte over, `commit` fails in `settle`,
  // and the resource is disposed of.
  const preparePreview = async (_source: string, _isVideo: boolean, target: string) => {
    await files.write(target, new Uint8Array(size));
    return { width: 20, height: 10 };
  };
  provideNativeModule('ZidaZiver', { preparePreview });
  const photo = { ...message, attachment: { ...attachment, kind: 'image', mime: 'image/png' } as const };
  const supplied = { ...source, preparedMediaContext: context };
  const resource = await acquireMediaResource(supplied, photo).promise;
  const told = vi.fn();
  resource.watch(told);
  await resource.previewReady;
  // `settle` measures the folder apart from `previewReady`, so the outcome may come later.
  await vi.waitFor(() => expect(resource.unavailable).toBe(isKept ? undefined : true));
  if (!isKept) return;
  expect(resource).toMatchObject({
    ratio: 2,
    bytes: 1000 + size + 800,
    previewUrl: `${resource.url}.rivu-preview-v1.jpg`,
  });
  // Once on `watch`, once when the preview was attached.
  expect(told).toHaveBeenCalledTimes(2);
  // The saved preview is found, so none is rendered. This resource is the caller's own: its
  // disposal leaves the cached one alone, because `removed` compares the two first.
  const again = await loadNativeMediaResource(supplied, photo);
  expect(again).toMatchObject({ ratio: 2, previewReady: undefined });
  again.dispose();
});

/**
 * 360 bytes, as each letter takes two. With `.pdf`, 251 bytes are left, enough for 125 letters.
 * After `a.` the ending is 361 bytes, too long to be kept, so the name is simply cut: 2 + 126 * 2
 * = 254.
 */
const long = 'Я'.repeat(180);
test.each([
  ['../../secret\\file', '.._.._secret_file'],
  ['...', 'attachment'],
  ['', 'attachment'],
  [`${long}.pdf`, `${'Я'.repeat(125)}.pdf`],
  [`a.${long}`, `a.${'Я'.repeat(126)}`],
  ['\ud800.txt', '\ufffd.txt'],
])('a file called "%s" is stored as "%s"', (name, stored) => {
  expect(fileNameFor(name)).toBe(stored);
  expect(new TextEncoder().encode(stored).length).toBeLessThanOrEqual(255);
});

test('cached keys stay while a message shows the same media', () => {
  const voice = { mime: 'audio/mp4', duration: 1, bytes: 9 } as const;
  const photo = (digit: string, change = {}): ResourceMessage => ({
    id: digit.repeat(32),
    from: 'me',
    attachment,
    ...change,
  });
  // Against the cached keys below: the second is deleted, the third has another digest, the fourth
  // expires, and `secureFailure` changes the voice key of the fifth.
  const messages: ResourceMessage[] = [
    photo('1'),
    photo('2', { deleted: true }),
    photo('3', { attachment: { ...attachment, digest: 'e'.repeat(64) } }),
    photo('4', { statusStory: { expiresAt: 1000 } }),
    { id, from: 'peer', voice, secureFailure: 'closed' },
    { id, from: 'me', voice },
  ];
  const cached: ResourceMessage[] = [
    photo('1'),
    photo('2'),
    photo('3'),
    photo('4'),
    { id, from: 'peer', voice },
    messages[5]!,
  ];
  // The last two name no message: one parses to a number, the other doesn't parse. Both must be
  // passed over without an error.
  const keys = [...cached.map(mediaResourceKey), 'voice:[1]', 'voice:[broken'];
  const keyOf = vi.fn(mediaResourceKey);
  const memo = new Map<string, number>();
  const kept = (now: number) => [...retainedMediaResourceKeys(keys, messages, keyOf, memo, now)];
  expect(kept(999)).toEqual([keys[0], keys[3], keys[5]]);
  // A status is gone at the very moment it expires, as `expiresAt` must be greater than `now`.
  expect(kept(1000)).toEqual([keys[0], keys[5]]);
  keyOf.mockClear();
  expect([...retainedMediaResourceKeys([keys[5]!], messages, keyOf, memo)]).toEqual([keys[5]]);
  // The memo leads straight to index 5, so one key is built and the list isn't searched. Entries
  // of keys no longer asked for are deleted.
  expect([keyOf.mock.calls.length, memo.size]).toEqual([1, 1]);
});
