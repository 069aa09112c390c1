/*
 * Checks that a file's size is given even when it is 0, and that absence and failed measuring
 * reject with different messages.
 */
import { expect, test, vi } from 'vitest';
import { files } from '@/platform/files.memory';
import { temporaryFileBytes } from './file-size';

test('a missing file is told from one that cannot be measured', async () => {
  const uri = `${files.cache}a`;
  await expect(temporaryFileBytes(uri)).rejects.toThrow('Временный файл больше недоступен.');
  await files.write(uri, '');
  expect(await temporaryFileBytes(uri)).toBe(0);
  const unmeasured = 'Не удалось определить размер временного файла. Повторите попытку.';
  await files.makeFolder(`${files.cache}folder`);
  await expect(temporaryFileBytes(`${files.cache}folder`)).rejects.toThrow(unmeasured);
  // The file is still there, so the failed query alone must decide the message.
  vi.spyOn(files, 'info').mockRejectedValueOnce(new Error('I/O'));
  await expect(temporaryFileBytes(uri)).rejects.toThrow(unmeasured);
});
