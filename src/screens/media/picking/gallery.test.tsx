/*
 * Picks files through the in-memory platform and compares the copies on the disk with the bytes
 * that the temporary cache counts. Both must agree: present after a successful pick, gone after
 * `discardPicked` or a failure.
 */
import { beforeEach, expect, test } from 'vitest';
import { cached } from '@/chat/media/prepare/photo.fixture';
import { discardPicked } from '@/chat/media/prepare/picked-file';
import { temporaryCacheSnapshot } from '@/core/storage/cache/temporary-cache';
import { files } from '@/platform/files.memory';
import { pickedNext } from '@/platform/media-picker.memory';
import { type GalleryChoice, pickNativeGallery } from './gallery';

const MB = 2 ** 20;

/**
 * Writes real bytes for each name and queues the files, in this order, for the next pick.
 */
async function choose(...chosen: [name: string, bytes: number][]): Promise<void> {
  for (const [name, bytes] of chosen) {
    const uri = `${files.documents}${name}`;
    await files.write(uri, new Uint8Array(bytes));
    pickedNext.media.push({ uri, name, size: bytes });
  }
}

beforeEach(() => files.held.clear());

test('what was picked is copied, and counted until it is given up', async () => {
  await choose(['a.jpg', 10], ['b.mp4', 20], ['c.pdf', 30]);
  // With a limit of 2 the third file is cut off before it is looked at, so 10 + 20 = 30 bytes are
  // counted.
  const picked = await pickNativeGallery({ limit: 2, sources: true, requireLocalVideo: true });
  expect(picked).toMatchObject([
    { name: 'a.jpg', kind: 'image', size: 10 },
    { name: 'b.mp4', kind: 'video', size: 20 },
  ]);
  expect((await temporaryCacheSnapshot()).bytes).toBe(30);
  for (const { uri } of picked) await discardPicked(uri);
  expect([cached(), (await temporaryCacheSnapshot()).bytes]).toEqual([[], 0]);
});

// Each case fails at another check: a photo by its stated size before any copying, an empty video
// once it is retained, a video without `sources` by the ordinary limit. In the last one the first
// photo leaves 5 MB less 10 bytes of the budget, too little for 6 MB.
test.each<[what: string, choice: GalleryChoice, names: [string, number][], text: string]>([
  ['too large', { sources: true }, [['b.jpg', 20 * MB + 1]], 'Максимальный размер одного файла — 20 МБ.'],
  ['an empty video', { sources: true }, [['b.mp4', 0]], 'Не удалось прочитать выбранное видео.'],
  ['a large video for now', {}, [['b.mp4', 21 * MB]], 'Максимальный размер одного файла — 20 МБ.'],
  [
    'too much together',
    { sources: true, sourceBudget: 5 * MB, requireLocalVideo: true },
    [['b.mp4', 6 * MB]],
    'Общий размер выбранных исходников — не больше 2 ГБ.',
  ],
])('one file that is %s leaves no copy of the others', async (_, choice, names, text) => {
  // The small photo comes first, so its copy already exists when the second file fails, and has to
  // be deleted again.
  await choose(['a.jpg', 10], ...names);
  await expect(pickNativeGallery(choice)).rejects.toThrow(text);
  expect([cached(), (await temporaryCacheSnapshot()).bytes]).toEqual([[], 0]);
});
