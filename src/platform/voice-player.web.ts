import { isAbortError } from '@/basics/abort';
import type { VoicePlayer, VoiceStatus } from './voice-player';

const EVENTS = ['loadedmetadata', 'durationchange', 'play', 'playing', 'pause', 'error'] as const;
const SOUND_CHANGES = ['play', 'pause', 'ended'] as const;

export function createVoicePlayer(address: string, updateInterval = 500): VoicePlayer {
  const media = new Audio(address);
  media.preload = 'auto';
  media.preservesPitch = true;
  const duration = () => (Number.isFinite(media.duration) ? media.duration : 0);
  const isPlaying = () => !media.paused && !media.ended;
  let sound: { context: AudioContext; analyser: AnalyserNode } | undefined;

  return {
    get isPlaying() {
      return isPlaying();
    },
    get position() {
      return media.currentTime;
    },
    get duration() {
      return duration();
    },
    play: () =>
      media.play().catch((error: unknown) => {
        // Paused before it was heard: that is no failure.
        if (!isAbortError(error)) throw error;
      }),
    pause: () => media.pause(),
    async seek(seconds) {
      if (media.readyState < HTMLMediaElement.HAVE_METADATA) {
        // The browser goes there as soon as it knows the file.
        media.currentTime = seconds;
        return;
      }
      const arrived = new Promise<void>(resolve => {
        // A released player arrives nowhere.
        for (const event of ['seeked', 'emptied']) media.addEventListener(event, () => resolve(), { once: true });
      });
      media.currentTime = seconds;
      await arrived;
    },
    setRate(rate) {
      media.defaultPlaybackRate = rate;
      media.playbackRate = rate;
    },
    release() {
      media.pause();
      media.removeAttribute('src');
      media.load();
      void sound?.context.close();
    },
    watch(listener) {
      const report = (change: Partial<VoiceStatus> = {}) =>
        listener({
          isPlaying: isPlaying(),
          position: media.currentTime,
          duration: duration(),
          hasEnded: false,
          hasFailed: media.error !== null,
          ...change,
        });
      const note = () => report();
      const end = () => {
        report();
        report({ hasEnded: true });
      };
      for (const event of EVENTS) media.addEventListener(event, note);
      media.addEventListener('ended', end);
      const timer = setInterval(() => isPlaying() && report(), updateInterval);
      return () => {
        clearInterval(timer);
        media.removeEventListener('ended', end);
        for (const event of EVENTS) media.removeEventListener(event, note);
      };
    },
    watchSound(listener) {
      if (!sound) {
        const context = new AudioContext();
        const analyser = context.createAnalyser();
        // From here on the element is heard through the context alone.
        context.createMediaElementSource(media).connect(analyser).connect(context.destination);
        sound = { context, analyser };
      }
      const { context, analyser } = sound;
      const samples = new Float32Array(analyser.fftSize);
      let timer: ReturnType<typeof setInterval> | undefined;
      // The device's sound is on for as long as the context runs.
      const follow = () => {
        clearInterval(timer);
        if (!isPlaying()) return void context.suspend();
        void context.resume();
        timer = setInterval(() => {
          analyser.getFloatTimeDomainData(samples);
          listener(samples);
        }, 50);
      };
      follow();
      for (const event of SOUND_CHANGES) media.addEventListener(event, follow);
      return () => {
        clearInterval(timer);
        for (const event of SOUND_CHANGES) media.removeEventListener(event, follow);
      };
    },
  };
}

/** A browser mixes all sounds, and the phone's own switches decide over them. */
export async function prepareVoicePlayback(): Promise<void> {}
