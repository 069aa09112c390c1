import { prepareNativeAttachment } from '@/chat/media/prepare/attachment';
import { inspectNativeChatVideo } from '@/chat/media/prepare/native-video';
import type { PickedFile } from '@/chat/media/prepare/picked-file';
import { fetchMediaQualitySettings } from '@/chat/media/quality/quality-settings';
import {
  type AttachmentKind,
  ORDINARY_VIDEO_MAX_BYTES,
  ORDINARY_VIDEO_SOURCE_MAX_BYTES,
} from '@/core/formats/attachment-limits';
import { mediaPicker, type OnUnusable, type PickedMedia } from '@/platform/media-picker';
import { gatherReasons } from '@/screens/media/picking/gallery';
import {
  asPicked,
  attachmentSourceSelectionError,
  discardAll,
  pickDocuments,
} from '@/screens/media/picking/pick-files';
import { coverChatWithMedia } from '@/ui/kit/windows/chat-cover';

/** A file that is ready to go with a letter. */
export type MailboxMediaItem = {
  name: string;
  mime: string;
  data: Uint8Array;
  /** In milliseconds. */
  duration?: number;
  /** A tiny picture of it. */
  preview?: string;
  waveform?: number[];
};

/** The phone's gallery, or what gives a photo of its camera. */
export type MediaSource = 'gallery' | (() => Promise<PickedMedia[]>);

const UNKNOWN_PHOTO = 'Неподдерживаемый формат фотографии.';
const TOO_MUCH = 'До 10 вложений, не более 100 МБ вместе.';

/**
 * Lets people add up to `room` photos, videos or files to a letter, and makes them ready to be sent. Gives nothing when they
 * chose nothing or `signal` gave up; fails with a text for the user. `onLeftOut` is told why not all of what they chose is
 * taken. What was picked is gone in any case.
 */
export async function pickMailboxMedia(
  room: number,
  kind: AttachmentKind,
  source: MediaSource = 'gallery',
  signal: AbortSignal = new AbortController().signal,
  onLeftOut: (reason: string) => void = () => {},
): Promise<MailboxMediaItem[]> {
  if (room <= 0 || signal.aborted) return [];
  const uncover = coverChatWithMedia();
  const leaveOut = gatherReasons(onLeftOut);
  let picked: PickedFile[] = [];
  try {
    picked = await (kind === 'file' ? pickDocuments(room) : pickVisual(room, kind, source, leaveOut));
    if (signal.aborted) return [];
    const fitting = kind === 'file' ? picked : picked.filter(file => file.kind === kind);
    for (const file of picked) {
      if (fitting.includes(file)) continue;
      // Browsers count more as photos than can be sent as such.
      const reason = new Error(file.mime.startsWith('image/') ? UNKNOWN_PHOTO : 'Выберите фото или видео.');
      if (!fitting.length) throw reason;
      leaveOut(file.name, reason);
    }
    if (fitting.length > room) leaveOut('', new Error(TOO_MUCH));
    return await prepareAll(fitting.slice(0, room), signal);
  } catch (error) {
    if (signal.aborted) return [];
    throw error;
  } finally {
    await discardAll(picked);
    uncover();
  }
}

async function pickVisual(
  room: number,
  kind: 'image' | 'video',
  source: MediaSource,
  onUnusable: OnUnusable,
): Promise<PickedFile[]> {
  if (source === 'gallery') {
    return asPicked(await mediaPicker.pickFromLibrary(kind, room, onUnusable));
  }
  if (kind === 'video') throw new Error('Выберите фото или видео.');
  return asPicked(await source());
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
      data: bytes,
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
