import { isIntegerWithin } from '@/basics/record-checks';
import { type FileEntry, files } from '@/platform/files';

/** The size of a file, which may be 0. A file that has gone is told from one that can't be measured. */
export async function temporaryFileBytes(uri: string): Promise<number> {
  let info: FileEntry | null;
  try {
    info = await files.info(uri);
  } catch {
    throw unmeasured();
  }
  if (!info) throw new Error('Временный файл больше недоступен.');
  if (info.kind !== 'file' || !isIntegerWithin(info.size, 0)) throw unmeasured();
  return info.size;
}

function unmeasured(): Error {
  return new Error('Не удалось определить размер временного файла. Повторите попытку.');
}
