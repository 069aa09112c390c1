import { createVideoPlayer as createPlayer } from 'expo-video';
import { createListeners } from '@/basics/listeners';
import { canonicalAddress } from './file-address';
import { NEW_VIDEO, type VideoStatus } from './video-status';

/** Plays one video, from where it stands. A `VideoView` shows its pictures. */
export type VideoPlayer = {
  /** The same object until something changes. */
  status(): VideoStatus;
  /** Calls `listener` after each change. Gives back the function that ends it. */
  watch(listener: () => void): () => void;
  /** The status tells whether it does. */
  play(): void;
  pause(): void;
  seek(seconds: number): void;
  setMuted(muted: boolean): void;
  setRate(rate: number): void;
  /** What else is heard goes on: for what plays during a call. */
  mixWithOthers(): void;
  release(): void;
};

type PhonePlayer = ReturnType<typeof createPlayer>;
const phonePlayers = new WeakMap<VideoPlayer, PhonePlayer>();

/** For the view. */
export const phonePlayerOf = (player: VideoPlayer): PhonePlayer => phonePlayers.get(player)!;

/** `uri`: any video of the app, also one that still arrives. While it plays, it tells its position every `interval` seconds. */
export function createVideoPlayer(uri: string, interval: number): VideoPlayer {
  const phone = createPlayer(uri.startsWith('file:') ? canonicalAddress(uri) : uri);
  const changes = createListeners();
  // The size that the phone tells is that of the stored pictures, which may lie on their side: `ratio` stays unknown.
  let status = NEW_VIDEO;
  const change = (news: Partial<VideoStatus>) => {
    status = { ...status, ...news };
    changes.notify();
  };
  const subscriptions = [
    phone.addListener('statusChange', ({ status: state }) => {
      // At its end it is "idle" again, and can be played all the same.
      if (state === 'readyToPlay') change({ isReady: true, duration: known(phone.duration) || status.duration });
      if (state === 'error') change({ hasFailed: true, isPlaying: false });
    }),
    phone.addListener('sourceLoad', ({ duration }) => change({ duration: known(duration) || status.duration })),
    phone.addListener('playingChange', ({ isPlaying }) =>
      change(isPlaying ? { isPlaying, hasEnded: false } : { isPlaying }),
    ),
    phone.addListener('timeUpdate', ({ currentTime }) => {
      // It also ticks while it stands still.
      if (status.isPlaying && currentTime !== status.position) change({ position: currentTime });
    }),
    phone.addListener('playToEnd', () => {
      // It still wants to play, and would as soon as somebody sends it back.
      phone.pause();
      change({ isPlaying: false, hasEnded: true, position: status.duration });
    }),
  ];
  phone.timeUpdateEventInterval = interval;

  const player: VideoPlayer = {
    status: () => status,
    watch: changes.add,
    play: () => phone.play(),
    pause: () => phone.pause(),
    seek(seconds) {
      phone.currentTime = seconds;
      change({ position: seconds, hasEnded: false });
    },
    setMuted(muted) {
      phone.muted = muted;
    },
    setRate(rate) {
      phone.playbackRate = rate;
    },
    mixWithOthers() {
      phone.audioMixingMode = 'mixWithOthers';
    },
    release() {
      for (const subscription of subscriptions) subscription.remove();
      phone.release();
    },
  };
  phonePlayers.set(player, phone);
  return player;
}

const known = (seconds: number) => (Number.isFinite(seconds) && seconds > 0 ? seconds : 0);
