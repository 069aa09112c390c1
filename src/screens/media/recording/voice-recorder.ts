import { encodeBase64 } from '@/basics/base64';
import { within } from '@/basics/within';
import { discardPicked } from '@/chat/media/prepare/picked-file';
import { parseVoice, VOICE_MAX_BYTES, VOICE_MAX_MS, type VoiceMessage } from '@/core/formats/voice-message';
import { appState } from '@/platform/app-state';
import { files } from '@/platform/files';
import { requestPermission } from '@/platform/request-permission';
import { createVoiceRecorder, type VoiceRecorder } from '@/platform/voice-recorder';
import { suppressNativeAlerts } from '@/ui/sounds/alert-gate';
import { recordingClock } from './recording-clock';
import { acquireRecordingAudio, beginRecordingScreenAwake, INTERRUPTED } from './recording-guards';

/** What lasted less is no message. */
export const SHORTEST_MS = 300;
/** In dB; what is quieter has no level. */
const QUIETEST = -60;

export type VoiceRecorderHandle = {
  /** Milliseconds that were recorded. */
  elapsed(): number;
  pause(): void;
  resume(): void;
  /** How loud it is now, from 0 to 1; nothing while it isn't recording or known. */
  level(): number | undefined;
  /**
   * The finished recording, or nothing when it was too short or cancelled. After a failure it can be called again: what a
   * full disk didn't take is still there.
   */
  stop(): Promise<VoiceMessage | undefined>;
  cancel(): void;
};

type RecordingEvents = {
  /** It has become as long as it may; it goes on until it is paused or stopped. */
  onLimit: () => void;
  /** The app is out of sight. */
  onLeave: () => void;
  /** Another sound or a call has taken the microphone away: nothing can be added. */
  onLost: () => void;
};

/** Opens the microphone and records at once. With `metering` the recording knows how loud it is. */
export async function beginVoiceRecording(events: RecordingEvents, metering = false): Promise<VoiceRecorderHandle> {
  if (!(await requestPermission('microphone'))) {
    throw new Error('Разрешите доступ к микрофону в настройках устройства.');
  }
  const allowAlerts = suppressNativeAlerts();
  let recorder: VoiceRecorder | undefined;
  let releaseAudio = async () => {};
  let isLost = false;
  let onLost = () => {
    isLost = true;
  };
  try {
    releaseAudio = await acquireRecordingAudio(() => onLost());
    recorder = await createVoiceRecorder({ metering });
    if (isLost) throw new Error(INTERRUPTED);
    recorder.record();
    onLost = events.onLost;
    return follow(recorder, releaseAudio, events);
  } catch (error) {
    if (recorder) await discard(recorder);
    await releaseAudio().catch(() => {});
    throw error;
  } finally {
    // While it runs, the recording itself keeps them silent.
    allowAlerts();
  }
}

function follow(
  recorder: VoiceRecorder,
  releaseAudio: () => Promise<void>,
  { onLimit, onLeave }: RecordingEvents,
): VoiceRecorderHandle {
  const clock = recordingClock();
  const awake = beginRecordingScreenAwake();
  let limit = setTimeout(onLimit, VOICE_MAX_MS);
  const unwatch = appState.watch(state => {
    if (state !== 'active') onLeave();
  });
  let isCancelled = false;
  let isOver = false;
  let result: Promise<VoiceMessage | undefined> | undefined;

  async function finish(): Promise<VoiceMessage | undefined> {
    const isWanted = () => !isCancelled && clock.elapsed() >= SHORTEST_MS;
    let voice: VoiceMessage | undefined;
    try {
      await recorder.stop();
      voice = isWanted() ? await readVoice(recorder.uri, clock.elapsed()) : undefined;
    } catch (error) {
      if (isWanted()) throw error;
    } finally {
      await releaseAudio().catch(() => {});
    }
    await discard(recorder);
    return isCancelled ? undefined : voice;
  }

  const recording = {
    elapsed: clock.elapsed,
    pause() {
      if (isOver || !clock.running()) return;
      recorder.pause();
      clock.pause();
      awake.pause();
      clearTimeout(limit);
    },
    resume() {
      if (isOver || clock.running() || clock.elapsed() >= VOICE_MAX_MS) return;
      recorder.record();
      clock.resume();
      awake.resume();
      limit = setTimeout(onLimit, VOICE_MAX_MS - clock.elapsed());
    },
    level() {
      const loudness = isOver || !clock.running() ? undefined : recorder.metering();
      if (loudness === undefined || Number.isNaN(loudness)) return undefined;
      return within(1 - loudness / QUIETEST, 0, 1);
    },
    stop() {
      isOver = true;
      clock.pause();
      awake.release();
      clearTimeout(limit);
      unwatch();
      result ??= finish().catch(error => {
        result = undefined;
        throw error;
      });
      return result;
    },
    cancel() {
      isCancelled = true;
      recording.stop().catch(() => {});
    },
  };
  return recording;
}

async function readVoice(uri: string | null, duration: number): Promise<VoiceMessage | undefined> {
  const file = uri && (await files.info(uri));
  if (!file) return undefined;
  if (file.size > VOICE_MAX_BYTES) throw new Error('Запись слишком большая. Запишите более короткое сообщение.');
  const bytes = await files.read(file.uri);
  return parseVoice({ mime: 'audio/mp4', duration, bytes: bytes.length, base64: encodeBase64(bytes) });
}

async function discard(recorder: VoiceRecorder): Promise<void> {
  const { uri } = recorder;
  recorder.release();
  if (uri) await discardPicked(uri);
}
