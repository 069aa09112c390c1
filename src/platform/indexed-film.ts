import { giveWay } from '@/basics/pause';
import { files } from './files';
import { missingFilmIndex } from './film-index';
import { newCacheFile } from './new-cache-file';

const PIECE = 4 * 2 ** 20;
const TURN_MS = 50;

/** A copy with the index that a film lacks, for whoever must find a place in it. It's the caller's. Nothing for most films. */
export async function indexedFilm(uri: string): Promise<string | undefined> {
  const size = (await files.info(uri))?.size ?? 0;
  let turn = performance.now();
  const missing = await missingFilmIndex(size, async (start, length) => {
    if (performance.now() - turn > TURN_MS) {
      await giveWay();
      turn = performance.now();
    }
    return files.read(uri, start, length);
  });
  if (!missing) return undefined;
  const { at, index } = missing;
  const copy = newCacheFile('.mp4');
  try {
    await files.write(copy, await files.read(uri, 0, at));
    await files.append(copy, index);
    for (let from = at; from < size; from += PIECE) {
      await files.append(copy, await files.read(uri, from, PIECE));
      await giveWay();
    }
    return copy;
  } catch (error) {
    await files.remove(copy);
    throw error;
  }
}
