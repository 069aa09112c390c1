import { createVideoPlayer as createPlayer } from 'expo-video';
import { createListeners } from '@/basics/listeners';
import { canonicalAddress } from './file-address';
import { files } from './files';
import { indexedFilm } from './indexed-film';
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

/**
 * `uri`: any video of the app, also one that still arrives. While it plays, it tells its position every `interval` seconds.
 * `_isSound`: there is nothing to be seen.
 */
export function createVideoPlayer(uri: string, interval: number, _isSound?: boolean): VideoPlayer {
  const phone = createPlayer(uri.startsWith('file:') ? canonicalAddress(uri) : uri);
  const changes = createListeners();
  // The size that the phone tells is that of the stored pictures, which may lie on their side: `ratio` stays unknown.
  let status = NEW_VIDEO;
  const change = (news: Partial<VideoStatus>) => {
    status = { ...status, ...news };
    changes.notify();
  };
  // In a film without an index the phone finds nothing but its beginning. Only who looks for a place waits for a copy.
  let hasPlaces = false;
  let isReleased = false;
  let goal: number | undefined;
  let copy: Promise<string | undefined> | undefined;
  async function findPlaces(): Promise<void> {
    copy = indexedFilm(uri).catch(() => undefined);
    const indexed = await copy;
    if (isReleased) return;
    if (indexed) await phone.replaceAsync(indexed).catch(() => {});
    hasPlaces = true;
    if (goal !== undefined && !isReleased) phone.currentTime = goal;
    goal = undefined;
  }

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
      if (status.isPlaying && goal === undefined && currentTime !== status.position) change({ position: currentTime });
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
      if (hasPlaces || (seconds === 0 && !copy)) phone.currentTime = seconds;
      else {
        goal = seconds;
        if (!copy) void findPlaces().catch(() => {});
      }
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
      isReleased = true;
      for (const subscription of subscriptions) subscription.remove();
      phone.release();
      void copy?.then(async indexed => {
        if (indexed) await files.remove(indexed);
      });
    },
  };
  phonePlayers.set(player, phone);
  return player;
}

const known = (seconds: number) => (Number.isFinite(seconds) && seconds > 0 ? seconds : 0);
