import { createAudioPlayer as createPlayer } from 'expo-audio';
import { setAudioMode } from './audio-mode';

/** `hasFailed`: this player can't go on, as the file can't be read or the phone's media service started anew. */
export type AudioStatus = { isLoaded: boolean; hasEnded: boolean; hasFailed: boolean };

/** Plays one short file. */
export type AudioPlayer = {
  readonly isLoaded: boolean;
  /** From the start. Resolves when it plays; fails where the device won't, as a browser whose page nobody has touched yet. */
  play(): Promise<void>;
  pause(): void;
  /** From 0 to 1, which is where it starts. */
  setVolume(volume: number): void;
  /** Ends the player for good and frees what it holds. */
  release(): void;
  /** Calls `listener` after each change and several times a second while it plays. Gives back the function that ends it. */
  watch(listener: (status: AudioStatus) => void): () => void;
};

export function createAudioPlayer(address: string): AudioPlayer {
  const player = createPlayer(address, { updateInterval: 100 });
  return {
    get isLoaded() {
      return player.isLoaded;
    },
    async play() {
      if (player.currentTime > 0) await player.seekTo(0);
      player.play();
    },
    pause: () => player.pause(),
    setVolume(volume) {
      player.volume = volume;
    },
    release() {
      // Else the module keeps it, and silences other apps whenever this one comes back to the screen.
      player.remove();
      player.release();
    },
    watch(listener) {
      const subscription = player.addListener('playbackStatusUpdate', status => {
        listener({
          isLoaded: status.isLoaded,
          hasEnded: status.didJustFinish,
          hasFailed: Boolean(status.mediaServicesDidReset || status.error),
        });
      });
      return () => subscription.remove();
    },
  };
}

let isVoiceAtEar = false;

/** "wanted": people asked for it, or are in a call. */
export type ShortSound = 'wanted' | 'alert' | 'ringing';

/**
 * To be called before a short sound is played. In the phone's silent mode only a wanted one is heard. Other apps play on
 * beside it, and grow quieter for ringing, which alone goes on when this one is left.
 */
export function prepareShortSounds(kind: ShortSound = 'wanted'): Promise<void> {
  return setAudioMode({
    // Left out, it turns the loudspeaker on.
    shouldRouteThroughEarpiece: isVoiceAtEar,
    playsInSilentMode: kind === 'wanted',
    shouldPlayInBackground: kind === 'ringing',
    interruptionMode: kind === 'ringing' ? 'duckOthers' : 'mixWithOthers',
  });
}

/** Keeps the voice of a call off the loudspeaker, and all other sounds with it, until that is changed. */
export function setVoiceAtEar(isAtEar: boolean): Promise<void> {
  isVoiceAtEar = isAtEar;
  return prepareShortSounds();
}

/** A browser starts no sound of a page out of sight that has never played one. Call it when the page begins to listen. */
export function prepareHiddenSounds(): void {}
