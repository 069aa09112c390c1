import { abortError, throwIfAborted } from '@/basics/abort';
import { isIntegerWithin } from '@/basics/record-checks';
import { type PreparedAttachment, prepareNativeAttachment } from '@/chat/media/prepare/attachment';
import { discardPicked, type PickedFile } from '@/chat/media/prepare/picked-file';
import { createTemporaryFile } from '@/chat/media/prepare/temporary-file';
import { fetchMediaQualitySettings } from '@/chat/media/quality/quality-settings';
import { ORDINARY_FILE_MAX_BYTES } from '@/core/formats/attachment-limits';
import { files } from '@/platform/files';
import { mediaPicker } from '@/platform/media-picker';
import { newCacheFile } from '@/platform/new-cache-file';
import { pictures } from '@/platform/pictures';
import { asPicked } from '@/screens/media/picking/pick-files';

/** A photo as it will be sent, with a copy to look at. */
export type PreparedPhoto = PreparedAttachment & {
  /** Of the copy. */
  url: string;
  /** Width by height. */
  ratio: number;
  /** Deletes the copy: whoever holds the photo does that in the end. */
  dispose(): void;
};

export const PHOTO_UNREADABLE = 'Не удалось открыть фото. Попробуйте JPG или PNG.';

const CANCELLED = 'Photo cancelled';
const ENDINGS: { readonly [mime: string]: string } = { 'image/png': '.png', 'image/webp': '.webp' };

/** Lets people choose a photo. Nothing: they chose none. */
export async function pickPhoto(signal: AbortSignal): Promise<PreparedPhoto | undefined> {
  const [file] = await asPicked(await mediaPicker.pickFromLibrary('image', 1));
  return file && preparePhoto(file, signal);
}

/** Makes a photo ready to be sent. Its own file is gone afterwards, and after a failure or an abort nothing is left at all. */
export async function preparePhoto(file: PickedFile, signal: AbortSignal): Promise<PreparedPhoto> {
  try {
    throwIfAborted(signal, CANCELLED);
    if (file.kind !== 'image') throw new Error(PHOTO_UNREADABLE);
    if (!isIntegerWithin(file.size, 1, ORDINARY_FILE_MAX_BYTES)) throw new Error('Выберите фото размером до 20 МБ.');
    const prepared = await prepareNativeAttachment(file, await fetchMediaQualitySettings(signal), signal);
    const photo = { ...prepared, ...(await copyOf(prepared)) };
    if (!signal.aborted) return photo;
    photo.dispose();
    throw abortError(CANCELLED);
  } finally {
    await discardPicked(file.uri);
  }
}

async function copyOf({ meta, bytes }: PreparedAttachment): Promise<Omit<PreparedPhoto, keyof PreparedAttachment>> {
  const url = newCacheFile(ENDINGS[meta.mime] ?? '.jpg');
  const ratio = await createTemporaryFile(bytes.length, async own => {
    own(url);
    await files.write(url, bytes);
    const header = await pictures.inspect(url);
    if (!header) throw new Error(PHOTO_UNREADABLE);
    return header.width / header.height;
  });
  return { url, ratio, dispose: () => void discardPicked(url) };
}
