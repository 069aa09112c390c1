import { throwIfAborted } from '@/basics/abort';
import { type PreparedAttachment, prepareNativeAttachment } from '@/chat/media/prepare/attachment';
import { discardPicked, type PickedFile } from '@/chat/media/prepare/picked-file';
import { createTemporaryFile } from '@/chat/media/prepare/temporary-file';
import { fetchMediaQualitySettings } from '@/chat/media/quality/quality-settings';
import { files } from '@/platform/files';
import { mediaPicker } from '@/platform/media-picker';
import { newCacheFile } from '@/platform/new-cache-file';
import { asPicked, pickNativeFiles } from '@/screens/media/picking/pick-files';

/** A photo or video as it will be sent, with a copy to look at. Whoever holds it disposes of it. */
export type Medium = PreparedAttachment & { uri: string; dispose: () => void };

const pickers = {
  photo: async () => asPicked(await mediaPicker.takePhoto()),
  video: async () => asPicked(await mediaPicker.takeVideo()),
  gallery: () => pickNativeFiles({ most: 1, sources: true, owned: true }),
} satisfies { [source: string]: () => Promise<PickedFile[]> };

export type MediumSource = keyof typeof pickers;

/** Nothing: people chose none. Nothing is left of what fails or comes too late. */
export async function pickMedium(source: MediumSource, signal: AbortSignal): Promise<Medium | undefined> {
  const [file] = await pickers[source]();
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
