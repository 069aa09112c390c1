import type { AudioPlayer } from './audio-player';

const EVENTS = ['loadeddata', 'timeupdate', 'ended', 'error'] as const;

/**
 * Safari lets an element sound by itself only once it was loaded in a tap. These were, and wait for the next player: a ringing,
 * a message and a notice may sound at the same time.
 */
const ready: HTMLAudioElement[] = [];
const MOST_READY = 3;

export function createAudioPlayer(address: string): AudioPlayer {
  const media = ready.pop() ?? new Audio();
  media.volume = 1;
  media.src = address;
  const watching = new AbortController();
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
      if (watching.signal.aborted) return;
      watching.abort();
      media.pause();
      media.removeAttribute('src');
      media.load();
      if (ready.length < MOST_READY) ready.push(media);
    },
    watch(listener) {
      const report = () => listener({ isLoaded: isLoaded(), hasEnded: media.ended, hasFailed: media.error !== null });
      for (const event of EVENTS) media.addEventListener(event, report, { signal: watching.signal });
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

function makeReady(): void {
  while (ready.length < MOST_READY) ready.push(new Audio());
  for (const media of ready) media.load();
  playSilence();
}

export function prepareHiddenSounds(): void {
  if (navigator.userActivation?.hasBeenActive) playSilence();
  // Buttons keep their clicks from whoever listens further out.
  document.addEventListener('click', makeReady, { once: true, capture: true });
}
