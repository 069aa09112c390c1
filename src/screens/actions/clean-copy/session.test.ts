import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cached } from '@/chat/media/prepare/photo.fixture';
import { FILE_MAX_BYTES } from '@/core/formats/attachment';
import type { CleanCopyModule } from '@/native/clean-copy';
import { files } from '@/platform/files.memory';
import { installCleanCopy, jpeg, photo, size } from './module.fixture';
import { type CleanCopyInput, createCleanCopySession } from './session';

const all = { x: 0, y: 0, width: 1, height: 1 };
/**
 * Never fired, so it serves wherever a test isn't about cancelling.
 */
const { signal } = new AbortController();

/**
 * `dispose` returns before the files are gone, hence the waiting.
 */
const nothingLeft = () => vi.waitFor(() => expect(cached()).toEqual([]));

beforeEach(() => installCleanCopy());
afterEach(() => files.held.clear());

test('the photo goes with the session, a copy when its holder is done with it', async () => {
  const session = await createCleanCopySession(photo, signal);
  // The unprepared source has already been removed; only the working picture is left.
  expect(cached()).toEqual([session.previewUri]);
  const [first, second] = [await session.render([all], signal), await session.render([], signal)];
  expect(first).toMatchObject({ ...size, bytes: jpeg, mime: 'image/jpeg', name: 'Rivu-clean-copy.jpg' });
  session.dispose();
  await vi.waitFor(() => expect(cached()).toEqual([first.uri, second.uri]));
  // The second call must change nothing: if it lowered the count of held copies again, the folder
  // would go while `second` is still held.
  first.dispose();
  first.dispose();
  await vi.waitFor(() => expect(cached()).toEqual([second.uri]));
  second.dispose();
  await nothingLeft();
});

// Each row changes either the input or one answer of the module. A side of 2049 is one point over
// the limit, and the last row reports a good size without writing a file.
test.each<[what: string, input: Partial<CleanCopyInput>, module: Partial<CleanCopyModule>, text: string]>([
  ['no bytes', { bytes: new Uint8Array() }, {}, 'Invalid clean copy input'],
  ['too many bytes', { bytes: new Uint8Array(FILE_MAX_BYTES + 1) }, {}, 'Invalid clean copy input'],
  [
    'too many points',
    {},
    { prepareImage: () => Promise.reject(new Error('CLEAN_COPY_TOO_LARGE')) },
    'CLEAN_COPY_TOO_LARGE',
  ],
  [
    'a working picture of another size than agreed',
    {},
    { prepareImage: (_, target) => files.write(target, jpeg).then(() => ({ width: 2049, height: 10 })) },
    'Invalid clean copy image',
  ],
  ['no working picture', {}, { prepareImage: async () => size }, 'Invalid clean copy image'],
])('a photo with %s is refused, and nothing of it stays', async (_, input, module, text) => {
  installCleanCopy(module);
  await expect(createCleanCopySession({ ...photo, ...input }, signal)).rejects.toThrow(text);
  await nothingLeft();
});

test('half a copy is never handed out', async () => {
  // Four bytes have the beginning of a JPEG but not its end, although the module reports success.
  installCleanCopy({ renderImage: (_, target) => files.write(target, jpeg.subarray(0, 4)).then(() => size) });
  const session = await createCleanCopySession(photo, signal);
  await expect(session.render([all], signal)).rejects.toThrow('Invalid clean copy JPEG');
  await expect(session.render(Array(201).fill(all), signal)).rejects.toThrow('Too many clean copy masks');
  // The broken copy was deleted, and the 201 masks, one over the limit, were refused before
  // anything was drawn.
  expect(cached()).toEqual([session.previewUri]);
  session.dispose();
  await nothingLeft();
});

test('whoever leaves during a recognition stops it; its photo stays until the module has let go of it', async () => {
  let letGo = () => {};
  const cancel = vi.fn(async () => {});
  const recognizeText = () =>
    new Promise<never>((_, reject) => {
      // Keeps the rejection in the test's hands, so the module can go on holding the photo after
      // it was told to cancel.
      letGo = () => reject(new Error('Stopped'));
    });
  installCleanCopy({ cancel, recognizeText });
  const session = await createCleanCopySession(photo, signal);
  const leaving = new AbortController();
  const reading = session.recognize(leaving.signal).catch((error: Error) => error.message);
  leaving.abort();
  session.dispose();
  expect(cancel).toHaveBeenCalledWith(session.previewUri);
  expect(cached()).toEqual([session.previewUri]);
  letGo();
  // The module's own error comes through, since the check for cancelling follows only a successful
  // operation.
  expect(await reading).toBe('Stopped');
  await nothingLeft();
  await expect(session.render([], signal)).rejects.toThrow('Clean copy cancelled');
});

test('what the module read is checked and bounded', async () => {
  const text = 'a'.repeat(3000);
  const blocks = [{ text, rect: all, confidence: Number.NaN }, { rect: all }, { text, rect: { ...all, width: 0 } }];
  const languages = [1, ...Array(12).fill('ru')];
  const answer = { blocks: [...blocks, ...Array(600).fill(blocks[0])], languages, limitedLanguages: 'yes' };
  installCleanCopy({ recognizeText: async () => answer as never });
  const session = await createCleanCopySession(photo, signal);
  const found = await session.recognize(signal);
  // Of 603 blocks the first 512 are looked at, and two of these fail: one has no text, one no
  // width. That leaves 510. The number among the 13 languages is dropped before the cut to 10, and
  // 'yes' isn't `true`.
  expect([found.blocks.length, found.languages.length, found.limitedLanguages]).toEqual([510, 10, false]);
  expect(found.blocks[0]).toEqual({ text: text.slice(0, 2048), rect: all });
  session.dispose();
});
