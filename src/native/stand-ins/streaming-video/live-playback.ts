import { growingContent, type IncomingVideo, incomingVideo } from './receivers';

/** Where the browser can't, a video is seen once it is whole. */
export const canPlayLive = 'MediaSource' in globalThis;

const SCHEME = 'streaming-video:';

/** A video that still arrives has an address of its own: those of the browser work only once, and never grow. */
export const liveAddress = (transferId: string) => SCHEME + transferId;

/**
 * Plays what is there and waits for the rest; the length is the whole video's from the start. Each player needs an
 * address of its own, and the video goes on arriving at it until `release`.
 */
export async function openLiveVideo(uri: string): Promise<{ url: string; release: () => void }> {
  const video = incomingVideo(uri.slice(SCHEME.length));
  if (!video) throw new Error('File not found');
  const media = new MediaSource();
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

async function feed(media: MediaSource, video: IncomingVideo, signal: AbortSignal): Promise<void> {
  media.duration = video.durationMs / 1000;
  let buffer: SourceBuffer | undefined;
  for await (const piece of growingContent(video, signal)) {
    buffer ??= media.addSourceBuffer(typeOf(piece));
    await append(buffer, piece, signal);
    if (media.readyState !== 'open') return;
  }
  if (!signal.aborted) media.endOfStream();
}

async function append(buffer: SourceBuffer, piece: Uint8Array<ArrayBuffer>, signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    try {
      buffer.appendBuffer(piece);
      await new Promise(resolve => buffer.addEventListener('updateend', resolve, { once: true }));
      return;
    } catch (error) {
      // Full: the browser makes room by itself, out of what was played already.
      if (!(error instanceof DOMException) || error.name !== 'QuotaExceededError') throw error;
      await new Promise(resolve => setTimeout(resolve, 1000));
    }
  }
}

/** The type that a player asks for: it names the codecs, and a track that isn't there would be an error. */
function typeOf(head: Uint8Array): string {
  const text = new TextDecoder('latin1').decode(head);
  const avc = text.indexOf('avcC') + 5;
  const profile = [...head.subarray(avc, avc + 3)].map(byte => byte.toString(16).padStart(2, '0')).join('');
  return `video/mp4; codecs="avc1.${profile}${text.includes('mp4a') ? ',mp4a.40.2' : ''}"`;
}
