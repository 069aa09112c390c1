import type { AudioPlayer } from './audio-player';

const EVENTS = ['loadeddata', 'timeupdate', 'ended', 'error'] as const;

export function createAudioPlayer(address: string): AudioPlayer {
  const media = new Audio(address);
  const isLoaded = () => media.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA;
  return {
    get isLoaded() {
      return isLoaded();
    },
    async play() {
      media.currentTime = 0;
      await media.play();
    },
    pause: () => media.pause(),
    setVolume(volume) {
      media.volume = volume;
    },
    release() {
      media.pause();
      media.removeAttribute('src');
      media.load();
    },
    watch(listener) {
      const report = () => listener({ isLoaded: isLoaded(), hasEnded: media.ended, hasFailed: media.error !== null });
      for (const event of EVENTS) media.addEventListener(event, report);
      return () => {
        for (const event of EVENTS) media.removeEventListener(event, report);
      };
    },
  };
}

/** A browser mixes all sounds, and the phone's own switches decide over them. */
export async function prepareShortSounds(): Promise<void> {}

const SILENCE = 'data:audio/wav;base64,UklGRiYAAABXQVZFZm10IBAAAAABAAEAQB8AAEAfAAABAAgAZGF0YQIAAACAgA==';

function playSilence(): void {
  const player = createAudioPlayer(SILENCE);
  // One that is only forgotten keeps the loudspeaker running for another ten seconds.
  player.watch(({ hasEnded, hasFailed }) => (hasEnded || hasFailed) && player.release());
  player.play().catch(() => player.release());
}

export function prepareHiddenSounds(): void {
  if (navigator.userActivation?.hasBeenActive) playSilence();
  // Buttons keep their clicks from whoever listens further out.
  else document.addEventListener('click', playSilence, { once: true, capture: true });
}
