import { createSerialQueue } from '@/basics/serial-queue';
import { reserveTemporaryCache } from '@/core/storage/cache/temporary-cache';
import { files } from '@/platform/files';

/** Holds what doesn't fit into memory, one file for each part. */
export type GroupPrefetchDisk = {
  write(index: number, bytes: Uint8Array): Promise<void>;
  /** Once: the part is gone then. */
  read(index: number): Promise<Uint8Array>;
  close(): Promise<void>;
};

/** Left to the device and everybody else. */
const SPARE_BYTES = 33_554_432;
const LIFETIME_MS = 3_600_000;

/** Nothing when the device has no room to spare. */
export async function createGroupPrefetchDisk(bytes: number): Promise<GroupPrefetchDisk | undefined> {
  if (bytes <= 0 || (await files.freeSpace()) < bytes + SPARE_BYTES) return undefined;
  const now = Date.now();
  const folder = `${files.cache}rivu-preview-${now}-${Math.random().toString(36).slice(2)}/`;
  const remove = () => files.remove(folder);
  const reservation = await reserveTemporaryCache({
    key: folder,
    kind: 'media',
    bytes,
    expires: now + LIFETIME_MS,
    remove,
  });
  if (!reservation) return undefined;
  try {
    await files.makeFolder(folder);
  } catch (failure) {
    await reservation.remove();
    throw failure;
  }
  // A write that is under way when the folder goes would bring it back.
  const steps = createSerialQueue();
  let isClosed = false;
  return {
    write: (index, part) =>
      steps.run('', async () => {
        if (!isClosed) await files.write(`${folder}${index}`, part);
      }),
    read: index =>
      steps.run('', async () => {
        const part = await files.read(`${folder}${index}`);
        await files.remove(`${folder}${index}`);
        return part;
      }),
    close() {
      isClosed = true;
      return steps.run('', () => reservation.remove());
    },
  };
}
