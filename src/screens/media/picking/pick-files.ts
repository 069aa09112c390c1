import { isIntegerWithin } from '@/basics/record-checks';
import { classifyPicked, discardPicked, type PickedFile } from '@/chat/media/prepare/picked-file';
import {
  attachmentSourceMaxBytes,
  attachmentSourceSizeError,
  ORDINARY_VIDEO_SOURCE_BATCH_MAX_BYTES,
} from '@/core/formats/attachment-limits';
import { files } from '@/platform/files';
import { mediaPicker, type PickedMedia } from '@/platform/media-picker';
import { copyToCache } from '@/platform/new-cache-file';
import { coverChatWithMedia } from '@/ui/kit/windows/chat-cover';
import { BATCH_TOO_LARGE, type GalleryChoice, pickNativeGallery } from './gallery';

type Source = Pick<PickedFile, 'size' | 'kind' | 'roundVideo'>;

/** Why a file can't go along, in Russian. `before`: the bytes of those that were picked with it. */
export function attachmentSourceSelectionError({ size, kind, roundVideo }: Source, before = 0): string | undefined {
  if (!isIntegerWithin(size, 0, attachmentSourceMaxBytes(kind, roundVideo))) {
    return attachmentSourceSizeError(kind, roundVideo);
  }
  const fits = isIntegerWithin(before, 0) && size <= ORDINARY_VIDEO_SOURCE_BATCH_MAX_BYTES - before;
  return fits ? undefined : BATCH_TOO_LARGE;
}

type NativeFilesChoice = Pick<GalleryChoice, 'onLeftOut'> & {
  most?: number;
  /** They are sources that are compressed before they leave, and their sizes are looked at. */
  sources?: boolean;
  /** What is left for the sources of one message. */
  budget?: number;
  /** Videos must be files of the app's own. */
  owned?: boolean;
};

/** Lets people choose photos and videos for a message: all of them fit, or it fails with a text and none is kept. */
export async function pickNativeFiles({
  most = 10,
  sources = false,
  budget = ORDINARY_VIDEO_SOURCE_BATCH_MAX_BYTES,
  owned = false,
  onLeftOut,
}: NativeFilesChoice): Promise<PickedFile[]> {
  const uncover = coverChatWithMedia();
  try {
    if (sources && !isIntegerWithin(budget, 1, ORDINARY_VIDEO_SOURCE_BATCH_MAX_BYTES)) throw new Error(BATCH_TOO_LARGE);
    const choice = { limit: most, sources, sourceBudget: budget, requireLocalVideo: owned };
    const picked = await pickNativeGallery({ ...choice, onLeftOut });
    if (!sources) return picked;
    try {
      await assertSourcesFit(picked, ORDINARY_VIDEO_SOURCE_BATCH_MAX_BYTES - budget);
    } catch (error) {
      await discardAll(picked);
      throw error;
    }
    return picked;
  } finally {
    uncover();
  }
}

async function assertSourcesFit(picked: readonly PickedFile[], before: number): Promise<void> {
  let used = before;
  for (const file of picked) {
    const size = file.uri.startsWith('file:') ? await sizeOnDisk(file.uri) : file.size;
    const failure = attachmentSourceSelectionError({ ...file, size }, used);
    if (failure) throw new Error(failure);
    used += size;
  }
}

/** Lets people choose files of any kind. They stay readable: each is copied, if all of them may go along. */
export async function pickDocuments(most: number): Promise<PickedFile[]> {
  const chosen = await asPicked(await mediaPicker.pickFiles({ types: ['*/*'], several: most > 1 }));
  await assertSourcesFit(chosen, 0);
  const copies: PickedFile[] = [];
  try {
    for (const file of chosen) {
      const uri = await copyToCache(file.uri, file.name);
      copies.push({ ...file, id: uri, uri });
    }
    return copies;
  } catch (error) {
    await discardAll(copies);
    throw error;
  }
}

/** What the device's own windows gave, as a message takes it. */
export function asPicked(media: readonly PickedMedia[]): Promise<PickedFile[]> {
  return Promise.all(
    media.map(async ({ mimeType, ...file }) => ({
      ...file,
      ...classifyPicked(file.name, mimeType),
      id: file.uri,
      size: file.size ?? (await sizeOnDisk(file.uri)),
    })),
  );
}

const sizeOnDisk = async (uri: string) => (await files.info(uri))?.size ?? 0;

export async function discardAll(picked: readonly PickedFile[]): Promise<void> {
  for (const { uri } of picked) await discardPicked(uri);
}
