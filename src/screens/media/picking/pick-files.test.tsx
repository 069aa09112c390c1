/*
 * Covers the size limits on picked attachments twice: directly on the function that picks the
 * error text, then through a whole pick with an in-memory file.
 */
import { expect, test } from 'vitest';
import { files } from '@/platform/files.memory';
import { pickedNext } from '@/platform/media-picker.memory';
import { attachmentSourceSelectionError, pickNativeFiles } from './pick-files';

const GB = 2 ** 30;

// Rows without a third value expect no error. In the second row 1.5 GB are already taken, so
// another 1.5 GB breaks the total, though it passes alone.
test.each<[string, Parameters<typeof attachmentSourceSelectionError>, string?]>([
  ['a large video', [{ size: 1.5 * GB, kind: 'video' }]],
  [
    'a second one',
    [{ size: 1.5 * GB, kind: 'video' }, 1.5 * GB],
    'Общий размер выбранных исходников — не больше 2 ГБ.',
  ],
  ['a round one', [{ size: GB, kind: 'video', roundVideo: true }], 'Максимальный размер одного файла — 20 МБ.'],
  ['a size that nobody knows', [{ size: Number.NaN, kind: 'file' }], 'Максимальный размер одного файла — 20 МБ.'],
])('%s', (_, values, text) => {
  expect(attachmentSourceSelectionError(...values)).toBe(text);
});

test('files above what is left for a message are refused', async () => {
  const uri = `${files.cache}one.txt`;
  await files.write(uri, new Uint8Array(7));
  pickedNext.media.push({ uri, name: 'one.txt' });
  await expect(pickNativeFiles({ sources: true, budget: 6 })).rejects.toThrow('Общий размер выбранных исходников');
  // A budget must be at least 1, so zero fails before the gallery is asked.
  await expect(pickNativeFiles({ sources: true, budget: 0 })).rejects.toThrow('Общий размер выбранных исходников');
});
