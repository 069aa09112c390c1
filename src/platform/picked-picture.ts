import { readPictureHeader } from '@/basics/picture-header';
import { canonicalAddress } from './file-address';
import { files } from './files';
import type { PickedMedia } from './media-picker';

/** The largest phone cameras take 200 million points. Decoded, more would fill the memory of whoever opens the picture. */
const MOST_PIXELS = 200_000_000;
const PICTURE_NAME = /\.(jpe?g|png|gif|webp|hei[cf]|avif)$/i;

/** Tells pictures by their first bytes: many carry a wrong ending, and some only pass for pictures. */
export async function checkPicked(chosen: readonly PickedMedia[]): Promise<PickedMedia[]> {
  try {
    return await Promise.all(chosen.map(checked));
  } catch (error) {
    await discardCopies(chosen);
    throw error;
  }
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
