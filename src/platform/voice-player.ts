import { createAudioPlayer } from 'expo-audio';
import { setAudioMode } from './audio-mode';

/** `hasEnded` comes once, after `isPlaying` has turned false. Times in seconds. */
export type VoiceStatus = {
  isPlaying: boolean;
  position: number;
  duration: number;
  hasEnded: boolean;
  hasFailed: boolean;
};

/** Plays one recording, from where it stands. */
export type VoicePlayer = {
  readonly isPlaying: boolean;
  readonly position: number;
  /** 0 until it's known. */
  readonly duration: number;
  /** Fails where the device won't play. */
  play(): Promise<void>;
  pause(): void;
  /** Resolves when it stands there. */
  seek(seconds: number): Promise<void>;
  /** 1 is the speed of the recording; voices keep their pitch. */
  setRate(rate: number): void;
  release(): void;
  watch(listener: (status: VoiceStatus) => void): () => void;
  /** Gives the sound that is heard, in pieces of values from -1 to 1. False where the device can't. */
  watchSound(listener: (samples: ArrayLike<number>) => void): (() => void) | false;
};

export function createVoicePlayer(address: string, updateInterval = 500): VoicePlayer {
  const player = createAudioPlayer(address, { updateInterval });
  return {
    get isPlaying() {
      return player.playing;
    },
    get position() {
      return player.currentTime;
    },
    get duration() {
      return player.duration;
    },
    play: async () => player.play(),
    pause: () => player.pause(),
    seek: seconds => player.seekTo(seconds),
    setRate: rate => player.setPlaybackRate(rate, 'high'),
    release() {
      // Other apps' audio goes on after a pause alone.
      player.pause();
      // Else the module keeps it, and silences other apps whenever this one comes back to the screen.
      player.remove();
      player.release();
    },
    watch(listener) {
      const subscription = player.addListener('playbackStatusUpdate', status => {
        // At its end it still wants to play, and would as soon as somebody sends it back. Who did so already wants that.
        if (status.didJustFinish && player.currentTime >= status.currentTime) player.pause();
        listener({
          isPlaying: status.playing,
          position: status.currentTime,
          duration: status.duration,
          hasEnded: status.didJustFinish,
          hasFailed: Boolean(status.mediaServicesDidReset || status.error),
        });
      });
      return () => subscription.remove();
    },
    watchSound(listener) {
      if (!player.isAudioSamplingSupported) return false;
      try {
        player.setAudioSamplingEnabled(true);
      } catch {
        // Some phones have no such effect, or too few at once: the recording is heard all the same.
        return false;
      }
      const subscription = player.addListener('audioSampleUpdate', ({ channels }) =>
        listener(channels[0]?.frames ?? []),
      );
      return () => {
        subscription.remove();
        player.setAudioSamplingEnabled(false);
      };
    },
  };
}

/**
 * To be called before each playback. Voices are heard in the phone's silent mode and interrupt other apps' audio. Whoever
 * plays one ends it when the app is left: a phone that did so would go on by itself when people come back.
 */
export function prepareVoicePlayback(): Promise<void> {
  return setAudioMode({ playsInSilentMode: true, shouldPlayInBackground: true, interruptionMode: 'doNotMix' });
}
