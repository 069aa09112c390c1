/*
 * Checks that preparing a photo leaves exactly one copy while it is held, and nothing after
 * disposal, failure or an abort. Files live in memory, and the cache is compared with the list of
 * temporary entries, as both have to be empty in the end.
 */
import { expect, test, vi } from 'vitest';
import { cached, jpeg, pickedFile } from '@/chat/media/prepare/photo.fixture';
import { fetchMediaQualitySettings } from '@/chat/media/quality/quality-settings';
import { temporaryCacheSnapshot } from '@/core/storage/cache/temporary-cache';
import { files } from '@/platform/files.memory';
import { preparePhoto } from './prepared-photo';

vi.mock('@/chat/media/quality/quality-settings', () => ({ fetchMediaQualitySettings: vi.fn(async () => ({})) }));
// Hands the bytes on unchanged, so the tests depend on the handling of files and not on real
// conversion.
vi.mock('@/chat/media/prepare/attachment', () => ({
  prepareNativeAttachment: async ({ uri, mime }: { uri: string; mime: string }) => {
    const bytes = await files.read(uri);
    return { meta: { mime, bytes: bytes.length }, bytes };
  },
}));

const take = (content = jpeg(40, 20, 99), name = 'router.jpg') => pickedFile(name, content);

test('a photo has one copy as long as somebody holds it, which a later run would find', async () => {
  const photo = await preparePhoto(await take(), new AbortController().signal);
  // 40 by 20, from the default picture of `take`.
  expect(photo.ratio).toBe(2);
  expect(cached()).toEqual([photo.url]);
  expect(photo.url).toMatch(/\/rivu-message-\d{13}-[0-9a-z]+\.jpg$/);
  photo.dispose();
  // A second call must do no harm.
  photo.dispose();
  // `dispose` doesn't wait for the deletion, so the test has to.
  await vi.waitFor(async () => expect([cached(), (await temporaryCacheSnapshot()).entries]).toEqual([[], []]));
});

// The cases end at different points: an empty file fails the size check, while nine bytes named as
// a JPG are large enough and fail as a picture.
test.each([
  ['is no photo', () => take(new Uint8Array(9), 'router.txt'), 'Не удалось открыть фото'],
  ['can’t be read', () => take(new Uint8Array(9)), 'Не удалось открыть фото'],
  ['is empty', () => take(new Uint8Array()), 'до 20 МБ'],
])('nothing is left of what %s', async (_, file, message) => {
  await expect(preparePhoto(await file(), new AbortController().signal)).rejects.toThrow(message);
  // Checked at once, without waiting: the cleanup has to be over before the promise rejects.
  expect([cached(), (await temporaryCacheSnapshot()).entries]).toEqual([[], []]);
});

test('nothing is left of a photo that comes too late', async () => {
  const leaving = new AbortController();
  vi.spyOn(files, 'write').mockImplementationOnce(async (uri, content) => {
    files.held.set(uri, { content: content as Uint8Array<ArrayBuffer>, modified: 1 } as never);
    // Aborts only after the file is stored, so there is a copy that has to be removed.
    leaving.abort();
  });
  const file = await take();
  vi.mocked(fetchMediaQualitySettings).mockClear();
  await expect(preparePhoto(file, leaving.signal)).rejects.toThrow('cancelled');
  await vi.waitFor(async () => expect([cached(), (await temporaryCacheSnapshot()).entries]).toEqual([[], []]));
});
