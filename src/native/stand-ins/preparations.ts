import { abortError } from '@/basics/abort';
import { files } from '@/platform/files';
import { newCacheFile } from '@/platform/new-cache-file';

export const CANCELLED = 'Подготовка файла отменена. Файл не отправлен.';
export const FAILED = 'Не удалось сжать файл. Файл не отправлен.';
export const BEYOND_LIMITS = 'Файл превышает ограничения сжатия. Файл не отправлен.';

const running = new Map<string, AbortController>();

export function cancelPreparation(key: string): void {
  running.get(key)?.abort();
}

/** Runs `prepare` with the address of a new file. After a failure or a cancellation that file is gone. */
export async function runPreparation<Result>(
  key: string,
  ending: '.jpg' | '.mp4',
  prepare: (target: string, signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const control = new AbortController();
  const target = newCacheFile(ending);
  running.set(key, control);
  try {
    const result = await prepare(target, control.signal);
    if (control.signal.aborted) throw abortError(CANCELLED);
    return result;
  } catch (error) {
    await files.remove(target).catch(() => {});
    throw control.signal.aborted ? abortError(CANCELLED) : error;
  } finally {
    if (running.get(key) === control) running.delete(key);
  }
}

export async function sizeOf(uri: string): Promise<number> {
  const file = await files.info(uri);
  if (!file) throw new Error('Файл отсутствует на этом устройстве.');
  return file.size;
}
