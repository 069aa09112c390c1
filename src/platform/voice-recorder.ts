import { AudioModule, type RecordingOptions } from 'expo-audio';
import { appState } from './app-state';
import { fromDevice } from './capture-failure';
import { VOICE_FORMAT } from './voice-format';

/** Records one voice message at a time. */
export type VoiceRecorder = {
  /** The file in the cache folder; it's the caller's, also after a failure. Null before the device has named one. */
  readonly uri: string | null;
  /** Begins, or goes on after `pause`. */
  record(): void;
  pause(): void;
  /** Loudness in dB, 0 being the loudest; undefined while it isn't known. */
  metering(): number | undefined;
  /** Resolves when the file is complete. A phone can't finish one of a moment. */
  stop(): Promise<void>;
  /** Frees the microphone. Nothing may follow. */
  release(): void;
};

/**
 * Opens the microphone, which must be allowed already, and makes all ready to record MPEG-4 sound. In a browser each second
 * is on the disk before the next has passed: a page that is killed leaves a file that plays. A phone finishes its file only
 * with `stop`.
 */
export async function createVoiceRecorder({ metering }: { metering: boolean }): Promise<VoiceRecorder> {
  const format: Partial<RecordingOptions> = {
    extension: '.m4a',
    numberOfChannels: VOICE_FORMAT.channels,
    bitRate: VOICE_FORMAT.bitsPerSecond,
    sampleRate: VOICE_FORMAT.samplesPerSecond,
    isMeteringEnabled: metering,
    android: { outputFormat: 'mpeg4', audioEncoder: 'aac' },
  };
  // It takes the metering from here alone, and how to write the file from `prepareToRecordAsync`.
  const recorder = new AudioModule.AudioRecorder(format);
  try {
    await fromDevice('microphone', () => recorder.prepareToRecordAsync(format));
  } catch (error) {
    recorder.release();
    throw error;
  }
  let isPaused = false;
  // The package records on by itself when the app comes back, whoever has paused it.
  const unwatch = appState.watch(state => {
    if (state === 'active' && isPaused) recorder.pause();
  });
  let stopped: Promise<void> | undefined;
  const finish = async () => {
    // Its types keep that back: a file without an address couldn't be finished.
    const { url } = (await recorder.stop()) as unknown as { url?: string };
    if (!url) throw new Error('Не получилось. Попробуйте ещё раз.');
  };
  return {
    get uri() {
      return recorder.uri;
    },
    record() {
      isPaused = false;
      recorder.record();
    },
    pause() {
      isPaused = true;
      recorder.pause();
    },
    metering: () => recorder.getStatus().metering,
    stop() {
      unwatch();
      stopped ??= fromDevice('microphone', finish);
      return stopped;
    },
    release() {
      unwatch();
      recorder.release();
    },
  };
}
