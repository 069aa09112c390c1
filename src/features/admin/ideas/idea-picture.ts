/*
 * Turns a chosen picture into a data URL of limited length. The file is copied to the cache and
 * encoded again at falling quality until the text fits; whatever happens, `finally` discards both
 * files.
 */
import { smallJpeg } from '@/chat/media/prepare/delivery-preview';
import { discardPicked } from '@/chat/media/prepare/picked-file';
import { mediaPicker } from '@/platform/media-picker';
import { copyToCache } from '@/platform/new-cache-file';
import { asPicked } from '@/screens/media/picking/pick-files';

const SOURCE_LIMIT = 12 * 2 ** 20;
const MOST_PIXELS = 64_000_000;
const EDGE = 1200;
/** All pictures travel inside the catalogue. */
const LONGEST = 260_000;
/**
 * Best first, because the first result that fits is taken.
 */
const QUALITIES = [0.82, 0.7, 0.58, 0.46, 0.34, 0.22];

/** Lets people choose a picture, and gives it as a JPEG data URL; nothing when they chose none. No file of it stays. */
export async function pickIdeaPicture(): Promise<string | undefined> {
  const types = ['image/jpeg', 'image/png', 'image/webp'];
  const [chosen] = await asPicked(await mediaPicker.pickFiles({ types, several: false }));
  if (!chosen) return undefined;
  let copy: string | undefined;
  try {
    // Thrown inside the `try`, so a refused file is discarded too.
    if (chosen.size > SOURCE_LIMIT) throw new Error('Выберите JPG, PNG или WebP до 12 МБ.');
    copy = await copyToCache(chosen.uri, chosen.name);
    for (const quality of QUALITIES) {
      // `explain` never returns, so a failed encoding ends the loop instead of trying the next
      // quality.
      const picture = await smallJpeg(copy, { mostPixels: MOST_PIXELS, fit: EDGE, quality }).catch(explain);
      // Counts characters of the data URL, not bytes of the JPEG; base64 needs four characters for
      // three bytes.
      if (picture.length <= LONGEST) return picture;
    }
    throw new Error('Изображение слишком подробное. Выберите меньший размер.');
  } finally {
    await discardPicked(chosen.uri);
    // Unset when the size was refused or the copying failed.
    if (copy) await discardPicked(copy);
  }
}

function explain(failure: Error): never {
  const { message } = failure;
  if (message === 'PICTURE_TOO_LARGE') throw new Error('Изображение слишком подробное. Выберите меньший размер.');
  throw message === 'PICTURE_UNREADABLE' ? new Error('Выберите JPG, PNG или WebP до 12 МБ.') : failure;
}
