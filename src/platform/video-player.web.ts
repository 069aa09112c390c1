import { createListeners } from '@/basics/listeners';
import { openVideo } from '@/native/open-video';
import type { VideoPlayer } from './video-player';
import type { VideoStatus } from './video-status';

const EVENTS = [
  'loadedmetadata',
  'loadeddata',
  'durationchange',
  'resize',
  'play',
  'playing',
  'pause',
  'seeking',
  'seeked',
  'ended',
  'emptied',
  'error',
] as const;

const elements = new WeakMap<VideoPlayer, HTMLVideoElement>();

/** The element that the view of a player puts on the page. */
export const elementOf = (player: VideoPlayer): HTMLVideoElement => elements.get(player)!;

export function createVideoPlayer(uri: string, interval: number, isSound = false): VideoPlayer {
  const element = document.createElement('video');
  element.playsInline = true;
  element.preload = 'auto';
  // An iPhone plays no video that still arrives while it could go on with it on a television.
  element.disableRemotePlayback = 'ManagedMediaSource' in globalThis;
  const changes = createListeners();
  let hasFailed = false;
  /** Of a film that a browser can't draw it would play the sound, and say nothing. */
  const isUnseen = () => !isSound && element.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && !element.videoHeight;
  const read = (): VideoStatus => ({
    isReady: element.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA,
    hasFailed: hasFailed || isUnseen(),
    isPlaying: !hasFailed && !element.paused && !element.ended,
    hasEnded: element.ended,
    position: element.currentTime,
    duration: Number.isFinite(element.duration) ? element.duration : 0,
    ratio: element.videoHeight ? element.videoWidth / element.videoHeight : undefined,
  });
  let status = read();
  let ticks: ReturnType<typeof setInterval> | undefined;
  const report = () => {
    hasFailed ||= element.error !== null;
    const next = read();
    if ((Object.keys(next) as (keyof VideoStatus)[]).every(key => next[key] === status[key])) return;
    status = next;
    if (!status.isPlaying) {
      clearInterval(ticks);
      ticks = undefined;
    }
    // The browser itself tells the time four times a second.
    else ticks ??= setInterval(report, interval * 1000);
    changes.notify();
  };
  for (const event of EVENTS) element.addEventListener(event, report);

  const fail = () => {
    hasFailed = true;
    report();
  };
  let isHeld = true;
  let isWanted = false;
  let close = () => {};
  // A browser plays nothing that nobody asked for: then it stands still, and a tap plays it.
  const play = () => void element.play().catch(report);
  openVideo(uri).then(
    opened => {
      if (!isHeld) return opened.release();
      close = opened.release;
      element.src = opened.url;
      if (isWanted) play();
    },
    () => isHeld && fail(),
  );

  const player: VideoPlayer = {
    status: () => status,
    watch: changes.add,
    play() {
      isWanted = true;
      if (element.src) play();
    },
    pause() {
      isWanted = false;
      element.pause();
    },
    seek(seconds) {
      element.currentTime = seconds;
      report();
    },
    setMuted(muted) {
      element.muted = muted;
    },
    setRate(rate) {
      element.playbackRate = rate;
    },
    mixWithOthers() {},
    release() {
      isHeld = false;
      clearInterval(ticks);
      for (const event of EVENTS) element.removeEventListener(event, report);
      // Else its decoder is held for as long as the browser likes, and a phone has few.
      element.removeAttribute('src');
      element.load();
      close();
    },
  };
  elements.set(player, element);
  return player;
}
