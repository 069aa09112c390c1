import { createAudioPlayer as createPlayer, setAudioModeAsync } from 'expo-audio';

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

/**
 * Short sounds are heard in the phone's silent mode, beside other apps' audio, and never in the background. The phone has
 * one mode for them and for a call: `atEar` keeps its voice off the loudspeaker, until that is changed.
 */
export function prepareShortSounds(atEar = isVoiceAtEar): Promise<void> {
  isVoiceAtEar = atEar;
  return setAudioModeAsync({
    // Left out, it turns the loudspeaker on.
    shouldRouteThroughEarpiece: atEar,
    playsInSilentMode: true,
    shouldPlayInBackground: false,
    interruptionMode: 'mixWithOthers',
  });
}

/** A browser starts no sound of a page out of sight that has never played one. Call it when the page begins to listen. */
export function prepareHiddenSounds(): void {}
