import { readPictureHeader } from '@/basics/picture-header';
import { canonicalAddress } from './file-address';
import { files } from './files';
import type { OnUnusable, PickedMedia } from './media-picker';

/** The largest phone cameras take 200 million points. Decoded, more would fill the memory of whoever opens the picture. */
const MOST_PIXELS = 200_000_000;
const PICTURE_NAME = /\.(jpe?g|png|gif|webp|hei[cf]|avif)$/i;

/**
 * Tells pictures by their first bytes: many carry a wrong ending, and some only pass for pictures. Those are left out where
 * `onUnusable` takes them; when nothing else was chosen, or nobody does, it fails.
 */
export async function checkPicked(chosen: readonly PickedMedia[], onUnusable?: OnUnusable): Promise<PickedMedia[]> {
  const results = await Promise.allSettled(chosen.map(checked));
  const unusable = results.flatMap((result, place) =>
    result.status === 'rejected' ? [{ item: chosen[place]!, reason: result.reason as unknown }] : [],
  );
  if (unusable.length && (!onUnusable || unusable.length === chosen.length)) {
    await discardCopies(chosen);
    throw unusable[0]!.reason;
  }
  await discardCopies(unusable.map(({ item }) => item));
  for (const { item, reason } of unusable) onUnusable?.(item.name, reason);
  return results.flatMap(result => (result.status === 'fulfilled' ? [result.value] : []));
}

/** Deletes what pickers copied into the cache folder, when nobody will get it. */
async function discardCopies(picked: readonly PickedMedia[]): Promise<void> {
  for (const { uri } of picked) {
    if (canonicalAddress(uri).startsWith(files.cache)) await files.remove(uri).catch(() => {});
  }
}

async function checked(item: PickedMedia): Promise<PickedMedia> {
  const { uri, name, mimeType = '' } = item;
  const isPicture = /^image\/(jpe?g|pjpeg|png|gif|webp|hei[cf]|avif)/i.test(mimeType) || PICTURE_NAME.test(name);
  if (!isPicture) return item;
  const header = await readPictureHeader((start, length) => files.read(uri, start, length));
  if (!header) throw new Error('Неподдерживаемый формат фотографии.');
  if (header.width * header.height > MOST_PIXELS) {
    throw new Error('Файл превышает ограничения сжатия. Файл не отправлен.');
  }
  return { ...item, mimeType: header.mime };
}
