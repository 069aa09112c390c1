import { throwIfAborted } from '@/basics/abort';
import { type PreparedAttachment, prepareNativeAttachment } from '@/chat/media/prepare/attachment';
import { discardPicked } from '@/chat/media/prepare/picked-file';
import { createTemporaryFile } from '@/chat/media/prepare/temporary-file';
import { fetchMediaQualitySettings } from '@/chat/media/quality/quality-settings';
import { files } from '@/platform/files';
import type { PickedMedia } from '@/platform/media-picker';
import { newCacheFile } from '@/platform/new-cache-file';
import { takeFor } from '@/screens/media/picking/camera-app';
import { asPicked, pickNativeFiles } from '@/screens/media/picking/pick-files';

/** A photo or video as it will be sent, with a copy to look at. Whoever holds it disposes of it. */
export type Medium = PreparedAttachment & { uri: string; dispose: () => void };

export type MediumSource = 'photo' | 'video' | 'gallery';

/**
 * Lets people take or choose a photo or video, unless it is there already. `place` is what `takeFor` wants to know. Nothing: they
 * chose none. Nothing is left of what fails or comes too late.
 */
export async function pickMedium(
  source: MediumSource | PickedMedia[],
  place: string,
  signal: AbortSignal,
): Promise<Medium | undefined> {
  const [file] =
    source === 'gallery'
      ? await pickNativeFiles({ most: 1, sources: true, owned: true })
      : await asPicked(typeof source === 'string' ? await takeFor(place, source) : source);
  if (!file) return undefined;
  try {
    throwIfAborted(signal, 'Cancelled');
    if (file.kind === 'file') throw new Error('Выберите фото или видео.');
    const settings = await fetchMediaQualitySettings(signal);
    const medium = await keepMedium(await prepareNativeAttachment(file, settings, signal));
    if (signal.aborted) medium.dispose();
    throwIfAborted(signal, 'Cancelled');
    return medium;
  } finally {
    await discardPicked(file.uri);
  }
}

export async function keepMedium({ meta, bytes }: PreparedAttachment): Promise<Medium> {
  const uri = newCacheFile(meta.name);
  await createTemporaryFile(bytes.length, async own => {
    own(uri);
    await files.write(uri, bytes);
  });
  return { meta, bytes, uri, dispose: () => void discardPicked(uri) };
}
