/*
 * Covers rendering a preview through a provided native module and keeping it beside its source,
 * all on files in memory. Rendering must answer with a preview or nothing and call `settle` once
 * the native side has ended. A kept preview is an image with a JSON index that records size and
 * modification time of both files, and it counts only while all of that matches. Several tests
 * therefore end by checking which files are left.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { provideNativeModule } from '@/native/find-module.memory';
import type { PreviewModule } from '@/native/media-module';
import { files } from '@/platform/files.memory';
import {
  loadLocalMediaPreview,
  nativeMediaPreview,
  removeLocalMediaPreview,
  saveLocalMediaPreview,
} from './media-previews';

const source = `${files.documents}video.mp4`;
const target = `${files.cache}poster.jpg`;
const kept = `${source}.rivu-preview-v1`;

function provide(module: Partial<PreviewModule> | null) {
  provideNativeModule('ZidaZiver', module);
}

// The module, the write hook and the files are shared by all tests here.
afterEach(() => {
  provide(null);
  files.beforeWrite = undefined;
  files.held.clear();
});

test('a rendered preview has its shape and its price', async () => {
  const settle = vi.fn();
  const preparePreview = async (_: string, __: boolean, uri: string) => {
    await files.write(uri, new Uint8Array(40_000));
    return { width: 1000, height: 500 };
  };
  provide({ preparePreview });
  const preview = await nativeMediaPreview(source, true, target, 8000, undefined, settle);
  // 40,000 bytes of file and 1000 × 500 pixels at 4 bytes each.
  expect(preview).toEqual({ url: target, ratio: 2, bytes: 2_040_000 });
  expect(settle).toHaveBeenCalledTimes(1);
});

test.each<[string, { width: number; height: number }, boolean]>([
  ['no height', { width: 1, height: 0 }, true],
  ['no file', { width: 1, height: 1 }, false],
])('an answer with %s is no preview and leaves none', async (_, size, isWritten) => {
  provide({
    preparePreview: async () => {
      if (isWritten) await files.write(target, 'x');
      return size;
    },
  });
  expect(await nativeMediaPreview(source, false, target)).toBeUndefined();
  expect(files.held.size).toBe(0);
});

test('without the module, or when it is too late already, there is no preview', async () => {
  // A module without `preparePreview` counts as one that rendered nothing.
  provide({});
  expect(await nativeMediaPreview(source, false, target)).toBeUndefined();
  const settle = vi.fn();
  expect(await nativeMediaPreview(source, false, target, 8000, AbortSignal.abort(), settle)).toBeUndefined();
  expect(settle).toHaveBeenCalledTimes(1);
});

test('a time-out answers at once, and settles when the native side has ended', async () => {
  let end = () => {};
  const cancelPreview = vi.fn(async () => {});
  provide({
    cancelPreview,
    preparePreview: () =>
      new Promise(resolve => {
        end = () => resolve({ width: 1, height: 1 });
      }),
  });
  const settle = vi.fn();
  expect(await nativeMediaPreview(source, false, target, 5, undefined, settle)).toBeUndefined();
  // The caller has its answer, but `settle` must wait: the native side may still write to
  // `target`.
  expect([cancelPreview.mock.calls, settle.mock.calls.length]).toEqual([[[target]], 0]);
  // Written after the time-out had already cleaned up, so it has to be deleted again once
  // rendering ends.
  await files.write(target, 'written late');
  end();
  await vi.waitFor(() => expect(settle).toHaveBeenCalledTimes(1));
  expect(files.held.size).toBe(0);
});

const preview = { url: target, ratio: 1.5, bytes: 5000 };

async function keep() {
  await files.write(source, 'film');
  await files.write(target, 'poster');
  return saveLocalMediaPreview(source, preview);
}

test('a preview is kept beside its file until either changes', async () => {
  const saved = { url: `${kept}.jpg`, ratio: 1.5, bytes: 5000 };
  expect(await keep()).toEqual(saved);
  expect(await loadLocalMediaPreview(source)).toEqual(saved);
  const index = await files.readText(`${kept}.json`);
  // Each change breaks one rule: a positive ratio, at most 2 ** 24 bytes of memory, version 1, and
  // an index of at most 2048 bytes.
  for (const change of [{ ratio: 0 }, { memoryBytes: 2 ** 24 + 1 }, { v: 2 }, { filler: 'x'.repeat(2048) }]) {
    await files.write(`${kept}.json`, JSON.stringify({ ...JSON.parse(index), ...change }));
    expect(await loadLocalMediaPreview(source)).toBeUndefined();
  }
  await files.write(`${kept}.json`, index);
  // The size stays the same, so the time alone has to give the change away.
  files.held.get(source)!.modified += 0.5;
  expect(await loadLocalMediaPreview(source)).toBeUndefined();
  await removeLocalMediaPreview(source);
  expect([...files.held.keys()]).toEqual([source, target]);
  expect(await saveLocalMediaPreview('blob:film', preview)).toBeUndefined();
});

test('a source that changes meanwhile, or a full disk, leaves nothing behind', async () => {
  // The source changes while the image is copied, between the two looks at its state.
  files.beforeWrite = uri => {
    if (uri === `${kept}.jpg` && files.held.has(source)) files.held.get(source)!.modified = 1;
  };
  expect(await keep()).toBeUndefined();
  files.beforeWrite = uri => {
    if (uri === `${kept}.json` && files.held.has(`${kept}.jpg`)) {
      // Cleared before throwing, so the hook fails a single write and doesn't disturb the cleaning
      // up.
      files.beforeWrite = undefined;
      throw new Error('disk full');
    }
  };
  expect(await keep()).toBeUndefined();
  expect([...files.held.keys()]).toEqual([source, target]);
  // One byte more than a kept preview may have.
  await files.write(target, new Uint8Array(2 ** 21 + 1));
  expect(await saveLocalMediaPreview(source, preview)).toBeUndefined();
});
