/*
 * Runs pickMailboxMedia against a picker and a file store that are held in memory. The helper
 * choose stores files and queues them for the next pick; each test then looks at what comes back,
 * what is reported as left out, and whether cached() is empty afterwards. The store and the queue
 * are shared by all tests, so the hooks empty them in between.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cached } from '@/chat/media/prepare/photo.fixture';
import { t } from '@/core/i18n/language';
import { files } from '@/platform/files.memory';
import { pickedNext } from '@/platform/media-picker.memory';
import { pickMailboxMedia } from './pickers';

// Settings are asked for before any file is prepared, so a fixed answer keeps the tests off the
// network. Vitest moves this call above the imports, which is why the factory imports its constant
// by itself.
vi.mock('@/chat/media/quality/quality-settings', async () => {
  const { ORIGINAL_MEDIA_QUALITY_SETTINGS } = await import('@/net/api/records/media-quality');
  return { fetchMediaQualitySettings: async () => ORIGINAL_MEDIA_QUALITY_SETTINGS };
});

const TOO_MUCH = t('До 10 вложений, не более 100 МБ вместе.');

beforeEach(() => files.held.clear());
// Left in place, the hook of the full disk would also make the writes of choose fail in a later
// test.
afterEach(() => delete files.beforeWrite);
afterEach(() => pickedNext.media.splice(0));

/**
 * The content of each file is its own name, so the bytes tell which file they came from: "one.txt"
 * gives 7 bytes.
 */
async function choose(...names: string[]): Promise<void> {
  for (const name of names) {
    const uri = `${files.documents}${name}`;
    await files.write(uri, new TextEncoder().encode(name));
    pickedNext.media.push({ uri, name });
  }
}

test('files come ready for a letter, and nothing that was picked stays', async () => {
  await choose('one.txt', 'two.txt');
  const items = await pickMailboxMedia(2, 'file');
  expect(items.map(({ name, data }) => [name, data.length, new TextDecoder().decode(data)])).toEqual([
    ['one.txt', 7, 'one.txt'],
    ['two.txt', 7, 'two.txt'],
  ]);
  expect(cached()).toEqual([]);

  // Two files for a room of 1: the first is taken, and the second is reported once instead of
  // failing the pick.
  await choose('one.txt', 'two.txt');
  const onLeftOut = vi.fn();
  expect(await pickMailboxMedia(1, 'file', 'gallery', undefined, onLeftOut)).toMatchObject([{ name: 'one.txt' }]);
  expect(onLeftOut).toHaveBeenCalledExactlyOnceWith(TOO_MUCH);
  await choose('one.txt');
  // Here nothing that was picked fits the kind, so the pick fails instead of reporting what it
  // left out.
  await expect(pickMailboxMedia(1, 'image')).rejects.toThrow('Выберите фото или видео.');
  const controller = new AbortController();
  await choose('one.txt');
  // The call runs up to its first await before abort comes, so it gets past the check at its start
  // and has to give up on the way.
  const given = pickMailboxMedia(1, 'file', 'gallery', controller.signal);
  controller.abort();
  expect([await given, cached()]).toEqual([[], []]);
});

test('pictures that can not be sent as photos are named, also beside those that are too many, and the others go', async () => {
  await choose('old.bmp', 'older.bmp');
  // With room for 1, both BMP pictures are named under one reason, sea.png goes, and sun.png is
  // the one too many.
  for (const picture of pickedNext.media) picture.mimeType = 'image/bmp';
  await choose('sea.png', 'sun.png');
  const onLeftOut = vi.fn();
  expect(await pickMailboxMedia(1, 'image', 'gallery', undefined, onLeftOut)).toMatchObject([{ name: 'sea.png' }]);
  expect(onLeftOut).toHaveBeenLastCalledWith(
    `old.bmp, older.bmp: ${t('Неподдерживаемый формат фотографии.')}\n${TOO_MUCH}`,
  );
});

test('a disk that fills up keeps none of the files', async () => {
  await choose('one.txt', 'two.txt');
  let first: string | undefined;
  // Set only after choose, whose own writes must succeed. The first address can be written again
  // and again; a write to any other address fails.
  files.beforeWrite = uri => {
    first ??= uri;
    if (uri !== first) throw new Error('No space left on device');
  };
  await expect(pickMailboxMedia(2, 'file')).rejects.toThrow('No space left on device');
  expect(cached()).toEqual([]);
});
