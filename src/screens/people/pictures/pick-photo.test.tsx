/*
 * Runs the whole path of `pickPhoto` on files held in memory: a test writes a source, queues it as
 * the next choice of the picker, and then looks at the result. Success, refusal and giving up all
 * end with the same check, that the cache is empty again. The file store is shared between the
 * tests, so it is emptied before each of them.
 */
import { beforeEach, expect, test } from 'vitest';
import { cached, jpeg } from '@/chat/media/prepare/photo.fixture';
import { temporaryCacheSnapshot } from '@/core/storage/cache/temporary-cache';
import { files } from '@/platform/files.memory';
import { pickedNext } from '@/platform/media-picker.memory';
import { type PhotoCropAsset, type PhotoOrder, pickPhoto } from './pick-photo';

beforeEach(() => files.held.clear());

/**
 * Has to be awaited before `pickPhoto` starts, because the file must exist and the choice be
 * queued by then.
 */
async function chooseNext(name: string, content: Uint8Array): Promise<void> {
  const uri = `${files.documents}${name}`;
  await files.write(uri, content);
  pickedNext.media.push({ uri, name, size: content.length });
}

const whole = { originX: 0, originY: 0, width: 100, height: 100 };
const order: PhotoOrder = { variant: 'avatar', isWanted: () => true, crop: async () => whole };

test('a photo is cut by its own size, and no copy of it stays', async () => {
  await chooseNext('a.jpg', jpeg(4000, 3000, 5000));
  let shown: PhotoCropAsset | undefined;
  const photo = await pickPhoto({
    ...order,
    async crop(asset) {
      shown = asset;
      return whole;
    },
  });
  expect(photo).toMatch(/^data:image\/jpeg;base64,/);
  expect(shown).toMatchObject({ width: 4000, height: 3000 });
  expect([cached(), (await temporaryCacheSnapshot()).bytes]).toEqual([[], 0]);
});

// A text means that the promise rejects, undefined that it gives nothing. 12,000,001 bytes are one
// over the limit; 30,000 × 30,000 makes 900 million pixels where 64 million are allowed; 70,000
// bytes become 93,336 characters in base64, and an avatar must stay below 90,000.
test.each<[string, string, Uint8Array, string | undefined, Partial<PhotoOrder>?]>([
  ['a huge file', 'a.jpg', jpeg(9, 9, 12_000_001), 'размером до 12 МБ'],
  ['no picture', 'a.pdf', jpeg(9, 9, 99), 'Выберите фото'],
  ['a picture that unfolds to too much', 'a.jpg', jpeg(30_000, 30_000, 99), 'слишком большим'],
  ['a page that is called a photo', 'a.jpg', new Uint8Array(99).fill(60), 'Не удалось прочитать фото.'],
  ['a result that is too long', 'a.jpg', jpeg(9, 9, 70_000), 'слишком большим'],
  ['nothing that was used', 'a.jpg', jpeg(9, 9, 99), undefined, { crop: async () => null }],
  ['nothing that anybody waits for', 'a.jpg', jpeg(9, 9, 99), undefined, { isWanted: () => false }],
])('%s costs a sentence at most', async (_, name, content, text, changes) => {
  await chooseNext(name, content);
  const picking = pickPhoto({ ...order, ...changes });
  if (text) await expect(picking).rejects.toThrow(text);
  else expect(await picking).toBeUndefined();
  expect([cached(), (await temporaryCacheSnapshot()).bytes]).toEqual([[], 0]);
});
