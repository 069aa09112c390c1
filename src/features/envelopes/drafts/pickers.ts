import { isIntegerWithin } from '@/basics/record-checks';
import { fetchMediaQualitySettings } from '@/chat/media/quality/quality-settings';
import { encodeMediaBase64 } from '@/core/crypto/codecs';
import {
  type AttachmentKind,
  attachmentSourceMaxBytes,
  attachmentSourceSizeError,
  ORDINARY_VIDEO_MAX_BYTES,
  ORDINARY_VIDEO_SOURCE_BATCH_MAX_BYTES,
  ORDINARY_VIDEO_SOURCE_MAX_BYTES,
} from '@/core/formats/attachment-limits';
import { files } from '@/platform/files';
import { mediaPicker, type PickedMedia } from '@/platform/media-picker';
import { prepareNativeAttachment } from '@/screens/media/prepare/attachment';
import { BATCH_TOO_LARGE, type GalleryChoice, pickNativeGallery } from '@/screens/media/prepare/gallery';
import { inspectNativeChatVideo } from '@/screens/media/prepare/native-video';
import { classifyPicked, discardPicked, type PickedFile } from '@/screens/media/prepare/picked-file';
import { coverChatWithMedia } from '@/ui/kit/windows/chat-cover';

/** A file that is ready to go with a letter. */
export type MailboxMediaItem = {
  name: string;
  mime: string;
  bytes: number;
  base64: string;
  /** In milliseconds. */
  duration?: number;
  /** A tiny picture of it. */
  preview?: string;
  waveform?: number[];
};

const TOO_MUCH = 'До 10 вложений, не более 100 МБ вместе.';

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

/** Lets people choose files of any kind. */
export async function pickDocuments(most: number): Promise<PickedFile[]> {
  return asPicked(await mediaPicker.pickFiles({ types: ['*/*'], several: most > 1, copied: true }));
}

/**
 * Lets people add up to `room` photos, videos or files to a letter, and makes them ready to be sent. Gives nothing when they
 * chose nothing or `signal` gave up; fails with a text for the user. What was picked is gone in any case.
 */
export async function pickMailboxMedia(
  room: number,
  kind: AttachmentKind,
  source: 'camera' | 'gallery' = 'gallery',
  signal: AbortSignal = new AbortController().signal,
): Promise<MailboxMediaItem[]> {
  if (room <= 0 || signal.aborted) return [];
  const uncover = coverChatWithMedia();
  let picked: PickedFile[] = [];
  try {
    picked = await (kind === 'file' ? pickDocuments(room) : pickVisual(room, kind, source));
    if (signal.aborted) return [];
    if (kind !== 'file' && picked.some(file => file.kind !== kind)) throw new Error('Выберите фото или видео.');
    if (picked.length > room) throw new Error(TOO_MUCH);
    return await prepareAll(picked, signal);
  } catch (error) {
    if (signal.aborted) return [];
    throw error;
  } finally {
    await discardAll(picked);
    uncover();
  }
}

async function pickVisual(room: number, kind: 'image' | 'video', source: 'camera' | 'gallery'): Promise<PickedFile[]> {
  if (source === 'gallery') return asPicked(await mediaPicker.pickFromLibrary(kind, room));
  if (kind === 'video') throw new Error('Выберите фото или видео.');
  return asPicked(await mediaPicker.takePhoto());
}

async function prepareAll(picked: readonly PickedFile[], signal: AbortSignal): Promise<MailboxMediaItem[]> {
  if (!picked.length) return [];
  const settings = await fetchMediaQualitySettings(signal);
  const items: MailboxMediaItem[] = [];
  let sources = 0;
  let total = 0;
  for (const file of picked) {
    const failure = attachmentSourceSelectionError(file, sources);
    if (failure) throw new Error(failure);
    sources += file.size;
    const { meta, bytes } = await prepareNativeAttachment(file, settings, signal);
    total += bytes.length;
    if (total > ORDINARY_VIDEO_MAX_BYTES) throw new Error(TOO_MUCH);
    const duration = file.kind === 'video' ? (file.duration ?? (await durationOf(file, signal))) : 0;
    if (signal.aborted) return [];
    const { name, mime, delivery } = meta;
    items.push({
      name,
      mime,
      bytes: bytes.length,
      base64: encodeMediaBase64(bytes),
      ...(duration > 0 && { duration }),
      ...(delivery?.preview && { preview: delivery.preview }),
    });
  }
  return items;
}

async function durationOf({ uri }: PickedFile, signal: AbortSignal): Promise<number> {
  const { duration } = await inspectNativeChatVideo(uri, signal, ORDINARY_VIDEO_SOURCE_MAX_BYTES);
  return Math.round(duration * 1000);
}

function asPicked(media: readonly PickedMedia[]): Promise<PickedFile[]> {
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

async function discardAll(picked: readonly PickedFile[]): Promise<void> {
  for (const { uri } of picked) await discardPicked(uri);
}
