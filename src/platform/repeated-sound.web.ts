import { createAudioPlayer, type ShortSound } from './audio-player';
import type { RepeatedSound } from './repeated-sound';

/** A browser refuses sound until its page is touched: then the next try is heard. */
export function repeatSound(
  address: string,
  _kind: ShortSound,
  silence: number,
  failed: () => void = () => {},
): RepeatedSound {
  const player = createAudioPlayer(address);
  let next: ReturnType<typeof setTimeout> | undefined;
  let isStopped = false;
  const playLater = () => {
    clearTimeout(next);
    if (!isStopped) next = setTimeout(play, silence);
  };
  const play = () => void player.play().catch(playLater);
  const unwatch = player.watch(({ hasEnded, hasFailed }) => {
    if (hasFailed) {
      stop();
      failed();
    } else if (hasEnded) {
      playLater();
    }
  });
  function stop() {
    isStopped = true;
    clearTimeout(next);
    unwatch();
    player.pause();
    player.release();
  }
  play();
  return { setVolume: player.setVolume, stop };
}
