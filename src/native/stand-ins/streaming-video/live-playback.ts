import { bytesToHex } from '@noble/ciphers/utils.js';
import { files } from '@/platform/files';
import { finishedVideo, growingContent, incomingVideo } from './receivers';
import { randomReference } from './transfer-keys';

/** An iPhone has it by another name, and says itself when it wants more. */
type AnySource = MediaSource & { streaming?: boolean };
const Source: typeof MediaSource | undefined =
  globalThis.MediaSource ?? (globalThis as { ManagedMediaSource?: typeof MediaSource }).ManagedMediaSource;

/** Where the browser can't, a video is seen once it is whole. */
export const canPlayLive = Source !== undefined;

const SCHEME = 'streaming-video:';

/** What is played while it comes in. */
type LiveVideo = {
  /** Where nobody has told it, it is guessed from the first pictures and the `bytes` of the whole. */
  durationMs?: number;
  bytes?: number;
  /** From the first byte on, as it arrives, until it is whole. */
  content(signal: AbortSignal): AsyncGenerator<Uint8Array<ArrayBuffer>>;
};

const offered = new Map<string, LiveVideo>();

/** A video that still arrives has an address of its own: those of the browser work only once, and never grow. */
export const liveAddress = (transferId: string) => SCHEME + transferId;

/** Gives a video that comes without a transfer an address, which can be opened until `close`. */
export function offerLiveVideo(video: LiveVideo): { uri: string; close(): void } {
  const name = randomReference();
  offered.set(name, video);
  return { uri: liveAddress(name), close: () => void offered.delete(name) };
}

function liveVideo(name: string): LiveVideo | undefined {
  const video = incomingVideo(name);
  if (!video) return offered.get(name);
  return { durationMs: video.durationMs, content: signal => growingContent(video, signal) };
}

/**
 * Plays what is there and waits for the rest; the length is the whole video's from the start. Each player needs an
 * address of its own, and the video goes on arriving at it until `release`.
 */
export async function openLiveVideo(uri: string): Promise<{ url: string; release: () => void }> {
  const name = uri.slice(SCHEME.length);
  const video = liveVideo(name);
  // It may have come whole since its address was told.
  const finished = video ? undefined : finishedVideo(name);
  if (finished) return files.open(finished);
  if (!video || !Source) throw new Error('File not found');
  const media: AnySource = new Source();
  const url = URL.createObjectURL(media);
  const stop = new AbortController();
  media.addEventListener(
    'sourceopen',
    () => {
      feed(media, video, stop.signal).catch(() => {
        // The player tells its own people that the video can't be played.
        if (!stop.signal.aborted && media.readyState === 'open') media.endOfStream('decode');
      });
    },
    { once: true },
  );
  return {
    url,
    release() {
      stop.abort();
      URL.revokeObjectURL(url);
    },
  };
}

async function feed(
  media: AnySource,
  { durationMs, bytes = 0, content }: LiveVideo,
  signal: AbortSignal,
): Promise<void> {
  if (durationMs) media.duration = durationMs / 1000;
  let buffer: SourceBuffer | undefined;
  let fed = 0;
  for await (const piece of content(signal)) {
    buffer ??= media.addSourceBuffer(typeOf(piece));
    while (media.streaming === false && buffer.buffered.length && !signal.aborted) await pause();
    await append(buffer, piece, signal);
    if (media.readyState !== 'open') return;
    fed += piece.length;
    if (media.duration === Number.POSITIVE_INFINITY && buffer.buffered.length) {
      // The browser sets it right as more arrives.
      media.duration = Math.ceil((buffer.buffered.end(0) * bytes) / fed) + 1;
    }
  }
  if (!signal.aborted) media.endOfStream();
}

const pause = () => new Promise(resolve => setTimeout(resolve, 1000));

async function append(buffer: SourceBuffer, piece: Uint8Array<ArrayBuffer>, signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    try {
      buffer.appendBuffer(piece);
      await new Promise(resolve => buffer.addEventListener('updateend', resolve, { once: true }));
      return;
    } catch (error) {
      // Full: the browser makes room by itself, out of what was played already.
      if (!(error instanceof DOMException) || error.name !== 'QuotaExceededError') throw error;
      await pause();
    }
  }
}

/** The type that a player asks for: it names the codecs, and a track that isn't there would be an error. */
function typeOf(head: Uint8Array): string {
  const text = new TextDecoder('latin1').decode(head);
  const avc = text.indexOf('avcC') + 5;
  const profile = bytesToHex(head.subarray(avc, avc + 3));
  return `video/mp4; codecs="avc1.${profile}${text.includes('mp4a') ? ',mp4a.40.2' : ''}"`;
}
