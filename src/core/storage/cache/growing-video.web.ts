import { canPlayLive, offerLiveVideo } from '@/native/stand-ins/streaming-video/live-playback';
import type { GrowingVideo, WatchGrowth } from './growing-video';

/** A browser takes no larger pieces once its buffer is nearly full. */
const PIECE_BYTES = 2 ** 20;
const HEAD_BYTES = 2 ** 16;

/** Only one made of fragments, as all that leave a group's chat are while they are encoded. */
export function canPlayGrowing(beginning: Uint8Array): boolean {
  return canPlayLive && new TextDecoder('latin1').decode(beginning.subarray(0, HEAD_BYTES)).includes('mvex');
}

export async function openGrowingVideo(size: number, watch: WatchGrowth): Promise<GrowingVideo> {
  return offerLiveVideo({ bytes: size, content: signal => piecesOf(size, watch, signal) });
}

async function* piecesOf(size: number, watch: WatchGrowth, signal: AbortSignal) {
  let content = new Uint8Array();
  let wake = () => {};
  const stop = watch(more => {
    content = more as Uint8Array<ArrayBuffer>;
    wake();
  });
  signal.addEventListener('abort', () => wake(), { once: true });
  try {
    for (let at = 0; at < size && !signal.aborted; ) {
      const piece = content.slice(at, at + PIECE_BYTES);
      at += piece.length;
      if (piece.length) yield piece;
      else {
        await new Promise<void>(resolve => {
          wake = resolve;
        });
      }
    }
  } finally {
    stop();
  }
}
