import { raceAbort, throwIfAborted } from '@/basics/abort';
import { createListeners } from '@/basics/listeners';
import { decodeBase64, decodeUtf8, encodeUtf8, hex } from '@/core/crypto/codecs';
import type { VoiceMessage } from '@/core/formats/voice-message';
import {
  loadPreparedMedia,
  type PreparedMediaContext,
  savePreparedMedia,
  watchPreparedMediaRemoval,
} from '@/core/storage/media/prepared-media';
import { voiceFileName } from '@/core/storage/media/prepared-media-identity';
import { files } from '@/platform/files';
import { randomBytes } from '@/platform/random';
import type { TemporaryCacheReservation } from './cache-budget';
import {
  type LocalMediaPreview,
  loadLocalMediaPreview,
  nativeMediaPreview,
  removeLocalMediaPreview,
  saveLocalMediaPreview,
} from './media-previews';
import type { ResourceMessage } from './media-resource-keys';
import { type LongWork, unavailable } from './resource-cache';
import { reserveTemporaryCache, temporaryDirectoryBytes } from './temporary-cache';

/** A chat that supplies the media of its messages. */
export type MediaSource = {
  attachmentData(
    message: ResourceMessage,
    signal?: AbortSignal,
  ): Promise<{ meta: { name: string }; bytes: Uint8Array }>;
  voiceData(message: ResourceMessage, signal?: AbortSignal): Promise<VoiceMessage>;
  preparedMediaContext?(
    message: ResourceMessage,
  ): Promise<PreparedMediaContext | undefined> | PreparedMediaContext | undefined;
  /** The file of a streamed video, which may still be growing. */
  mediaV2Resource?(message: ResourceMessage, signal?: AbortSignal): Promise<{ uri: string; bytes: number }>;
};

/** The media of a message as a file that can be played and shown. Addresses are those of `@/platform/files`. */
export type MediaResource = {
  readonly url: string;
  /** What it costs: the file, and the memory of its preview. */
  readonly bytes: number;
  /** Width by height, once there is a preview. */
  readonly ratio?: number;
  /** The still of a video. */
  readonly posterUrl?: string;
  /** The small picture of a photo. */
  readonly previewUrl?: string;
  /** There while a preview is made. It never fails. */
  readonly previewReady?: Promise<void>;
  /** The file is gone. */
  readonly unavailable?: true;
  /** Calls `listener` at once and after every change; gives back the function that ends it. */
  watch(listener: () => void): () => void;
  /** To be told by a cache how many hold the resource: unheld, its files may go when room is needed. */
  cacheRefs?(count: number): void;
  dispose(): void;
};

/** What a cache wants to know of the resources that it holds. */
export type ResourceEvents = {
  resized(): void;
  removed(resource: MediaResource): void;
  /** Runs what reads the media from where it lies, maybe from the server. */
  atLength?: LongWork | undefined;
};

type ReadyFile = { uri: string; bytes: number };
type Content = { ready: ReadyFile } | { ready?: undefined; bytes: Uint8Array; name: string };

const STOPPED = 'Загрузка отменена.';
const PREVIEW_ROOM = 2 * 2 ** 20;
const PREVIEW_TIMEOUT_MS = 8000;
const LONGEST_FILE_NAME = 255;
const PICTURES = ['image/jpeg', 'image/png', 'image/heic', 'image/heif'];

/** Makes the media of a message a playable file. Without `events` the caller owns the resource and disposes of it. */
export async function loadMediaResource(
  source: MediaSource | undefined,
  message: ResourceMessage,
  signal?: AbortSignal,
  events?: ResourceEvents,
): Promise<MediaResource> {
  const check = () => throwIfAborted(signal, STOPPED);
  check();
  if (!source) throw new Error('Диалог не готов.');
  const context = await source.preparedMediaContext?.(message);
  check();
  const content = await contentOf(source, message, context, signal, check, events?.atLength);
  await context?.assertAvailable();
  check();

  const { attachment, mediaV2 } = message;
  const isVideo = attachment?.kind === 'video';
  const wantsPreview = isVideo || (attachment?.kind === 'image' && PICTURES.includes(attachment.mime));
  const folder = `${files.cache}rivu-message-${Date.now()}-${randomName()}/`;
  const resource = new CachedMedia(folder, isVideo, events);
  const reservation = await reserveTemporaryCache({
    key: folder,
    kind: 'media',
    bytes: (content.ready ? 0 : content.bytes.length) + (wantsPreview ? PREVIEW_ROOM : 0),
    // A chat may be on screen for days. The next run deletes what this one leaves.
    expires: Number.POSITIVE_INFINITY,
    remove: () => resource.remove(),
  });
  if (!reservation) throw new Error('Недостаточно места во временном хранилище.');
  resource.reservation = reservation;
  try {
    check();
    await files.makeFolder(folder);
    await resource.fill(content);
    if (context) {
      resource.unwatch = watchPreparedMediaRemoval(context, message, () => {
        void removeLocalMediaPreview(resource.url);
        resource.dispose();
      });
      // It may have been removed before it was watched.
      await context.assertAvailable();
    }
    const keepsPreview = content.ready !== undefined && mediaV2?.state !== 'open';
    const known = wantsPreview && keepsPreview ? await loadLocalMediaPreview(resource.url) : undefined;
    resource.check();
    if (known) resource.show(known);
    if (wantsPreview && !known) resource.renderPreview(keepsPreview, signal);
    check();
    resource.check();
    if (!resource.previewReady) reservation.commit(await temporaryDirectoryBytes(folder));
    resource.check();
    return resource;
  } catch (error) {
    resource.dispose();
    throw error;
  }
}

async function contentOf(
  source: MediaSource,
  message: ResourceMessage,
  context: PreparedMediaContext | undefined,
  signal: AbortSignal | undefined,
  check: () => void,
  atLength: LongWork = work => work(),
): Promise<Content> {
  const prepared = context && (await loadPreparedMedia(context, message, signal));
  check();
  const ready = prepared ?? (message.mediaV2 && (await source.mediaV2Resource?.(message, signal)));
  check();
  if (ready) return { ready };
  const read = async (): Promise<Content> => {
    check();
    const { bytes, name } = await readWhole(source, message, signal);
    check();
    if (!context) return { bytes, name };
    // To read the media may have prepared it.
    const found = await loadPreparedMedia(context, message, signal);
    return { ready: found ?? (await savePreparedMedia(context, message, bytes, name, signal)) };
  };
  // It may have to come over the network: what is at hand doesn't wait for that, but the chat's other files do.
  return atLength(() => raceAbort(read(), signal, STOPPED));
}

async function readWhole(
  source: MediaSource,
  message: ResourceMessage,
  signal: AbortSignal | undefined,
): Promise<{ bytes: Uint8Array; name: string }> {
  if (message.voice && !message.attachment) {
    const { mime, base64 } = await source.voiceData(message, signal);
    return { bytes: decodeBase64(base64), name: voiceFileName(mime) };
  }
  const { meta, bytes } = await source.attachmentData(message, signal);
  return { bytes, name: meta.name };
}

/** A resource with the folder in the cache that holds its files, or at least its preview. */
class CachedMedia implements MediaResource {
  url = '';
  bytes = 0;
  ratio?: number;
  posterUrl?: string;
  previewUrl?: string;
  previewReady?: Promise<void>;
  unavailable?: true;
  reservation: TemporaryCacheReservation | undefined;
  unwatch = () => {};
  readonly cacheRefs?: (count: number) => void;
  private readonly listeners = createListeners();
  private unpin: (() => void) | undefined;
  /** The device may still write into the folder. */
  private isRendering = false;
  private isCached = false;

  constructor(
    private readonly folder: string,
    private readonly isVideo: boolean,
    private readonly events: ResourceEvents | undefined,
  ) {
    if (events) this.cacheRefs = count => this.hold(count > 0);
  }

  async fill(content: Content): Promise<void> {
    if (content.ready) {
      this.url = content.ready.uri;
      this.bytes = content.ready.bytes;
      return;
    }
    this.url = this.folder + encodeURIComponent(fileNameFor(content.name));
    this.bytes = content.bytes.length;
    await files.write(this.url, content.bytes);
  }

  check(): void {
    if (this.unavailable) throw unavailable();
  }

  watch(listener: () => void): () => void {
    if (this.unavailable) return () => {};
    const notify = () => {
      try {
        listener();
      } catch {
        // One view that fails to draw must not keep the others from it.
      }
    };
    const stop = this.listeners.add(notify);
    notify();
    return stop;
  }

  show({ url, ratio, bytes }: LocalMediaPreview): void {
    this.ratio = ratio;
    this.bytes += bytes;
    if (this.isVideo) this.posterUrl = url;
    else this.previewUrl = url;
  }

  renderPreview(keepsPreview: boolean, signal: AbortSignal | undefined): void {
    const target = `${this.folder}rivu-preview-${randomName()}.${this.isVideo ? 'jpg' : 'png'}`;
    this.isRendering = true;
    const settle = () => void this.settle();
    const attach = async () => {
      const preview = await nativeMediaPreview(this.url, this.isVideo, target, PREVIEW_TIMEOUT_MS, signal, settle);
      if (!preview || this.unavailable || signal?.aborted) return;
      const kept = keepsPreview ? await saveLocalMediaPreview(this.url, preview) : undefined;
      if (this.unavailable) {
        await removeLocalMediaPreview(this.url);
        return;
      }
      this.show(kept ?? preview);
      this.events?.resized();
      this.listeners.notify();
    };
    this.previewReady = attach().catch(() => {});
  }

  /** Gives the resource up. */
  dispose(): void {
    if (this.unavailable) return;
    // The entry in the budget stays while the device may write: it goes when that has ended.
    if (this.isRendering) void this.remove();
    else void this.reservation?.remove().catch(() => {});
  }

  /** Deletes the files, and tells everybody the first time. */
  async remove(): Promise<void> {
    if (!this.unavailable) {
      this.unavailable = true;
      this.unwatch();
      this.listeners.notify();
      this.unpin?.();
      this.events?.removed(this);
    }
    await files.remove(this.folder).catch(() => {});
  }

  private hold(isHeld: boolean): void {
    this.isCached = true;
    if (this.unavailable) {
      this.events?.removed(this);
      return;
    }
    if (!isHeld) {
      this.unpin?.();
      this.unpin = undefined;
    } else {
      this.unpin ??= this.reservation?.pin();
    }
    if (!this.isRendering) this.reservation?.release();
  }

  private async settle(): Promise<void> {
    let fits = true;
    try {
      const bytes = await temporaryDirectoryBytes(this.folder);
      if (!this.unavailable) this.reservation?.commit(bytes);
    } catch {
      // A preview larger than the room that was reserved for it, or no time left.
      fits = false;
    }
    this.isRendering = false;
    if (this.unavailable) await this.reservation?.remove().catch(() => {});
    else if (!fits) this.dispose();
    else if (this.isCached) this.reservation?.release();
  }
}

/** A name for the file in its folder, from what a sender called it: it can't lead anywhere else, and every disk takes it. */
export function fileNameFor(name: string): string {
  // Half a character has no bytes of its own; this puts a sound one in its place.
  const clean = decodeUtf8(encodeUtf8(name)).replace(/[\\/]/g, '_');
  if (/^\.*$/.test(clean)) return 'attachment';
  const size = (text: string) => encodeUtf8(text).length;
  if (size(clean) <= LONGEST_FILE_NAME) return clean;
  const dot = clean.lastIndexOf('.');
  const ending = dot > 0 && size(clean.slice(dot)) <= LONGEST_FILE_NAME / 2 ? clean.slice(dot) : '';
  let left = LONGEST_FILE_NAME - size(ending);
  let stem = '';
  for (const character of clean) {
    left -= size(character);
    if (left < 0) break;
    stem += character;
  }
  return stem + ending;
}

function randomName(): string {
  return hex(randomBytes(8));
}
