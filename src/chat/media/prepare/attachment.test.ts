import { afterEach, expect, test, vi } from 'vitest';
import { missingPart } from '@/basics/outage';
import { FILE_MAX_BYTES } from '@/core/formats/attachment';
import { provideNativeModule } from '@/native/find-module.memory';
import type { PreparationModule } from '@/native/media-module';
import type { MediaQualitySettings } from '@/net/api/records/media-quality';
import { DEFAULT_STORY_QUALITY, storyCompressionPolicy } from '@/net/api/records/story-quality';
import { files } from '@/platform/files.memory';
import { newCacheFile } from '@/platform/new-cache-file';
import { prepareNativeAttachment } from './attachment';
import { cached, jpeg, pickedFile } from './photo.fixture';
import type { PickedFile } from './picked-file';

const smaller: MediaQualitySettings = { version: 1, revision: 1, photo: 'standard', video: '720p' };
/**
 * With 'original' for both, the files below are held to the limits for sending, not to the larger
 * ones for compressing.
 */
const unchanged: MediaQualitySettings = { ...smaller, photo: 'original', video: 'original' };
/**
 * Its controller isn't kept, so this signal can never abort.
 */
const { signal } = new AbortController();

/** What the device makes of every photo of 4000 × 3000. */
function drawing(result: Uint8Array, before = () => {}): void {
  // Only the methods that these tests reach are given, hence the partial type.
  const module: Partial<PreparationModule> = {
    async prepareImageWithLimit() {
      const uri = newCacheFile('.jpg');
      await files.write(uri, result);
      // Runs when the drawn file exists but hasn't been handed over yet, the moment at which an
      // abort could leave it behind.
      before();
      // The size is that of the source, not of the drawn file. The code under test works out from
      // it what the drawn file must measure.
      return { uri, width: 4000, height: 3000, mime: 'image/jpeg', retainedOriginal: false };
    },
    cancel: async () => {},
  };
  provideNativeModule('ZidaZiver', module);
}

afterEach(() => {
  provideNativeModule('ZidaZiver', null);
  files.held.clear();
});

// The picked photo has 5000 bytes. A drawing of 1000 is chosen because it is smaller; one of 9000
// is chosen all the same, because 4000 × 3000 is more than the policy allows.
test.each<[what: string, drawn: Uint8Array, name: string, bytes: number]>([
  ['smaller', jpeg(1600, 1200, 1000), 'lake.of.gold.jpg', 1000],
  ['larger than before, and the photo has too many points', jpeg(1600, 1200, 9000), 'lake.of.gold.jpg', 9000],
])('a photo leaves as it was drawn anew: %s', async (_, drawn, name, bytes) => {
  drawing(drawn);
  const photo = { ...(await pickedFile('lake.of.gold.jpeg', jpeg(4000, 3000, 5000))), caption: ' Gold ' };
  const prepared = await prepareNativeAttachment(photo, smaller, signal);
  // Only the last ending is replaced, so the other dots in the name stay, and the caption loses
  // its outer spaces.
  expect(prepared.meta).toMatchObject({ name, bytes, mime: 'image/jpeg', caption: 'Gold', parts: 1 });
  expect(prepared.bytes).toEqual(drawn);
  expect(cached()).toEqual([photo.uri]);
});

test('an animation, which would stand still if it was made smaller, leaves as it is', async () => {
  // The first four bytes, 'GIF8', are enough to recognise the animation; the rest needn't be a
  // real picture.
  const cat = new TextEncoder().encode('GIF89a and much more');
  const { meta, bytes } = await prepareNativeAttachment(await pickedFile('cat.gif', cat), smaller, signal);
  expect([meta.name, meta.mime, bytes]).toEqual(['cat.gif', 'image/gif', cat]);
});

test.each([
  ['round video', { roundVideo: true }, undefined],
  ['status', {}, storyCompressionPolicy(DEFAULT_STORY_QUALITY, 'video')],
])(
  'a recorded %s leaves as the camera gave it where there is no encoder, and waits for one that can’t be fetched',
  async (_, more, story) => {
    const inspect = async () => ({ duration: 3 });
    // `refuse` reads this variable at each call, so the test can exchange the error later without
    // a new module.
    let failure = new Error('There is no encoder.');
    const refuse = () => Promise.reject(failure);
    provideNativeModule('ZidaZiver', {
      inspectVideo: inspect,
      inspectVideoWithLimit: inspect,
      prepareVideo: refuse,
      prepareVideoWithLimit: refuse,
      cancel: async () => {},
    });
    // The thirteen digits matter for the status: only a name of this form marks it as the app's
    // own recording, which may leave without being encoded.
    const name = 'video-message-1790000000000.webm';
    const video = { ...(await pickedFile(name, new Uint8Array(9))), ...more };
    const { meta } = await prepareNativeAttachment(video, smaller, signal, story);
    expect(meta).toMatchObject({ name, mime: 'video/webm', bytes: 9, ...more });
    // An outage may pass, so the original isn't sent in its place; the very same error must reach
    // the caller.
    failure = missingPart();
    await expect(prepareNativeAttachment(video, smaller, signal, story)).rejects.toBe(failure);
  },
);

test('a recording that holds no film doesn’t leave', async () => {
  // Zero bytes pass the size check, so the refusal has to come from opening the video.
  const video = { ...(await pickedFile('video-message-1790000000000.webm', new Uint8Array())), roundVideo: true };
  await expect(prepareNativeAttachment(video, smaller, signal)).rejects.toThrow('Не удалось открыть видео');
});

// Both results have 180 characters. In the first, 176 letters and '.pdf' remain. In the second,
// what follows the dot is longer than the 16 characters an ending may have, so the name is simply
// cut: 100 + 1 + 79.
test.each([
  [`${'a'.repeat(200)}.pdf`, `${'a'.repeat(176)}.pdf`],
  [`${'a'.repeat(100)}.${'b'.repeat(100)}`, `${'a'.repeat(100)}.${'b'.repeat(79)}`],
])('a name that is too long keeps its ending', async (long, name) => {
  const { meta } = await prepareNativeAttachment(await pickedFile(long, new Uint8Array(10)), unchanged, signal);
  expect(meta.name).toBe(name);
});

const sized = (kind: PickedFile['kind'], mime: string, size: number) => ({
  id: '',
  uri: 'content://gallery/1',
  name: 'boat',
  kind,
  mime,
  size,
});

test.each<[what: string, file: () => Promise<PickedFile> | PickedFile, settings: MediaQualitySettings, text: string]>([
  [
    'a file above the limit',
    () => pickedFile('plan.pdf', new Uint8Array(FILE_MAX_BYTES + 1)),
    unchanged,
    'Максимальный размер одного файла — 20 МБ.',
  ],
  [
    'a large video that is not compressed',
    () => sized('video', 'video/mp4', 150 * 2 ** 20),
    unchanged,
    'Максимальный размер одного видео — 100 МБ.',
  ],
  [
    'a video too large to be compressed',
    () => sized('video', 'video/mp4', 2 ** 31 + 1),
    smaller,
    'Для сжатия выберите видео не больше 2 ГБ.',
  ],
  [
    'an animation that is none',
    () => pickedFile('cat.gif', new Uint8Array(10)),
    smaller,
    'Сжатие этого файла недоступно на этом устройстве. Файл не отправлен.',
  ],
  [
    'a photo that the device drew in another size',
    () => pickedFile('lake.jpg', jpeg(4000, 3000, 5000)),
    smaller,
    'Не удалось сжать файл. Файл не отправлен.',
  ],
])('%s costs a sentence, and nothing stays', async (_, pick, settings, text) => {
  // Matters only for the photo in the last row: 4000 × 3000 can't become 1600 × 1100 in the same
  // proportions, so the result is refused.
  drawing(jpeg(1600, 1100, 1000));
  const file = await pick();
  // Taken after picking, so the picked file itself is expected to remain.
  const before = cached();
  await expect(prepareNativeAttachment(file, settings, signal)).rejects.toThrow(text);
  expect(cached()).toEqual(before);
});

test('whoever stops the preparation while the device draws leaves nothing behind', async () => {
  const stop = new AbortController();
  drawing(jpeg(1600, 1200, 1000), () => stop.abort());
  const photo = await pickedFile('lake.jpg', jpeg(4000, 3000, 5000));
  const preparing = prepareNativeAttachment(photo, smaller, stop.signal);
  await expect(preparing).rejects.toThrow('Подготовка файла отменена. Файл не отправлен.');
  // The rejection may come before the drawn file is removed, so the cache is polled until only the
  // photo is left.
  await vi.waitFor(() => expect(cached()).toEqual([photo.uri]));
});
