import { files } from '@/platform/files';
import { newCacheFile } from '@/platform/new-cache-file';
import { reserveTemporaryCache } from './temporary-cache';

/** Calls `take` with all that is there, now and whenever it is more, or begins anew. Gives the function that ends it. */
export type WatchGrowth = (take: (content: Uint8Array) => void) => () => void;

/** The address is for `openVideo`. It holds until `close`. */
export type GrowingVideo = { uri: string; close(): void };

const HOUR = 3_600_000;

/** Whether a video that begins so can be played before all of it is there. */
export const canPlayGrowing = (_beginning: Uint8Array): boolean => true;

/** Lets a video be played while it still comes in; `size` is that of the whole. */
export async function openGrowingVideo(size: number, watch: WatchGrowth): Promise<GrowingVideo> {
  const uri = newCacheFile('.mp4');
  const reserving = reserveTemporaryCache({
    key: uri,
    kind: 'media',
    bytes: size,
    expires: Date.now() + HOUR,
    remove: () => files.remove(uri),
  });
  let written = 0;
  let writing = reserving.then(room => {
    if (!room) throw new Error('Недостаточно места во временном хранилище.');
  });
  let isClosed = false;
  // From now on: all of it may have come before there is room.
  const stop = watch(content => {
    const more = content.subarray(written);
    written += more.length;
    writing = writing.then(() => (isClosed ? undefined : files.append(uri, more)));
    // Whoever plays it already comes to the end of what is there.
    writing.catch(() => {});
  });
  const close = () => {
    isClosed = true;
    stop();
    // Else what is being written would come back.
    void writing
      .catch(() => {})
      .then(async () => (await reserving)?.remove())
      .catch(() => {});
  };
  try {
    await writing;
    return { uri, close };
  } catch (error) {
    close();
    throw error;
  }
}
