import { temporaryFileBytes } from '@/core/storage/cache/file-size';
import { reserveTemporaryCache } from '@/core/storage/cache/temporary-cache';
import { files } from '@/platform/files';

export const NO_ROOM = 'Недостаточно места во временном хранилище.';
const DAY = 86_400_000;
let lastWork = 0;

/**
 * Keeps room for a file that `create` writes: it tells the address through `own` as soon as it knows it. The file then stays
 * for a day at most. After a failure it is gone, and so is its room.
 */
export async function createTemporaryFile<Result>(
  bytes: number,
  create: (own: (uri: string) => void) => Promise<Result>,
): Promise<Result> {
  let file: string | undefined;
  const reservation = await reserveTemporaryCache({
    key: `media-pending-${++lastWork}`,
    kind: 'media',
    bytes,
    expires: Date.now() + DAY,
    async remove() {
      if (file === undefined) return;
      await files.remove(file).catch(() => {
        throw new Error('Не удалось очистить временные файлы. Повторите попытку.');
      });
    },
  });
  if (!reservation) throw new Error(NO_ROOM);
  try {
    const result = await create(uri => {
      file = uri;
    });
    if (file === undefined) await reservation.remove();
    else reservation.commit(await temporaryFileBytes(file), file);
    return result;
  } catch (error) {
    await reservation.remove();
    throw error;
  }
}
