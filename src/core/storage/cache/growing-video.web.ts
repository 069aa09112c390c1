import { createListeners, nextNotice } from '@/basics/listeners';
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
  const news = createListeners();
  let content: Uint8Array = new Uint8Array();
  // From now on: the rest may have come before a player asks for it.
  const stop = watch(more => {
    if (more.length <= content.length) return;
    content = more;
    news.notify();
  });
  const { uri, close } = offerLiveVideo({ bytes: size, content: piecesOf });
  return {
    uri,
    close() {
      stop();
      close();
    },
  };

  async function* piecesOf(signal: AbortSignal) {
    for (let at = 0; at < size && !signal.aborted; ) {
      const piece = new Uint8Array(content.subarray(at, at + PIECE_BYTES));
      at += piece.length;
      if (piece.length) yield piece;
      else await nextNotice(news, signal);
    }
  }
}
