import { createListeners } from '@/basics/listeners';
import { VOICE_MAX_MS, type VoiceMessage } from '@/core/formats/voice-message';
import { failureText } from '@/core/i18n/failure-text';
import { type LevelSampler, sampleLevels } from './level-waveform';
import { INTERRUPTED } from './recording-guards';
import { beginVoiceRecording, SHORTEST_MS, type VoiceRecorderHandle } from './voice-recorder';

/** The place in the chat that a message has before it is stored. */
export type OutgoingReservation = { cancel(): void };

export type VoiceRecordingOptions = {
  /** A finger that lifts pauses the recording, and so does its longest time; else both finish it. */
  pauseOnRelease?: boolean;
  captureWaveform?: boolean;
};

export type RecordingHost<Place extends OutgoingReservation> = {
  /** Stores the recording. After a failure it can be handed over again. */
  onRecorded: (voice: VoiceMessage, place: Place | undefined, waveform: number[] | undefined) => Promise<unknown>;
  enabled: boolean;
  reserve?: (() => Place | undefined) | undefined;
  options: VoiceRecordingOptions;
};

export type RecordingState = {
  readonly phase: 'idle' | 'starting' | 'listening' | 'paused' | 'processing';
  /** Nothing can be added to the recording: it is as long as it may be, or already finished but not sent. */
  readonly atLimit: boolean;
  /** What the indicator shows. */
  readonly visual: VoiceRecorderHandle | undefined;
  /** In Russian. */
  readonly error: string;
};

export type RecordingControl = {
  state(): RecordingState;
  watch(listener: () => void): () => void;
  /** Begins a recording, or goes on with a paused one. */
  start(): void;
  pause(): void;
  /** Finishes the recording and hands it over. */
  stop(): void;
  /** The same, if there is one. False when that failed. */
  finish(): Promise<boolean>;
  cancel(): void;
  /** What is recorded is out of sight: it waits. A recording without pauses has lost the finger that held it, and is over. */
  hold(): void;
  /** The microphone is needed for a call. What was said can be sent after it. */
  interrupt(): void;
  clearError(): void;
  /** What was recorded belongs to a chat that is left: it is lost, unless it is already being handed over. */
  leave(): void;
};

const IDLE: Omit<RecordingState, 'error'> = { phase: 'idle', atLimit: false, visual: undefined };

/** One recording at a time, for one screen; `host` gives what the screen says at that moment. */
export function createRecordingControl<Place extends OutgoingReservation>(
  host: () => RecordingHost<Place>,
): RecordingControl {
  const listeners = createListeners();
  let state: RecordingState = { ...IDLE, error: '' };
  let recording: VoiceRecorderHandle | undefined;
  let sampler: LevelSampler | undefined;
  let isFinished = false;
  /** Rises when a recording ends: whatever is still under way for it then has no effect. */
  let run = 0;

  function change(news: Partial<RecordingState>): void {
    state = { ...state, ...news };
    listeners.notify();
  }

  function forget(error = state.error): void {
    run++;
    recording = undefined;
    isFinished = false;
    sampler?.end();
    sampler = undefined;
    change({ ...IDLE, error });
  }

  function discard(error: string): void {
    recording?.cancel();
    forget(error);
  }

  async function begin(): Promise<void> {
    const own = ++run;
    const { pauseOnRelease, captureWaveform } = host().options;
    const events = {
      onLimit: () => own === run && (pauseOnRelease ? control.pause() : control.stop()),
      onLeave: () => own === run && control.hold(),
      onLost: () => own === run && lose(),
    };
    change({ ...IDLE, phase: 'starting', error: '' });
    try {
      const begun = await beginVoiceRecording(events, pauseOnRelease || captureWaveform);
      if (own !== run) {
        begun.cancel();
        return;
      }
      recording = begun;
      sampler = captureWaveform ? sampleLevels(begun) : undefined;
      change({ phase: 'listening', visual: sampler ? { ...begun, level: sampler.level } : begun });
    } catch (error) {
      if (own === run) forget(failureText(error));
      // A phone that asks for the microphone covers the app, which has ended this before anybody answered.
      else if (state.phase === 'idle') change({ error: failureText(error) });
    }
  }

  /** Something else takes the microphone: what was said is finished, and can be sent. */
  function lose(): void {
    if (isFinished || state.phase === 'idle') return;
    if (host().options.pauseOnRelease) control.pause();
    if (state.phase === 'paused') {
      change({ atLimit: true, error: INTERRUPTED });
      // Whoever sends it is told of a failure.
      recording?.stop().catch(() => {});
    } else discard(INTERRUPTED);
  }

  function resume(paused: VoiceRecorderHandle): void {
    if (state.atLimit) return;
    try {
      paused.resume();
      change({ phase: 'listening' });
    } catch (error) {
      discard(failureText(error));
    }
  }

  async function handOver(finished: VoiceRecorderHandle): Promise<boolean> {
    const { onRecorded, reserve, options } = host();
    const own = run;
    let place: Place | undefined;
    isFinished = true;
    change({ phase: 'processing', error: '' });
    try {
      place = reserve?.();
      const voice = await finished.stop();
      if (voice) await onRecorded(voice, place, sampler?.waveform(voice.duration));
      if (own === run) forget();
      return true;
    } catch (error) {
      if (own !== run) finished.cancel();
      else if (options.pauseOnRelease) change({ phase: 'paused', atLimit: true, error: failureText(error) });
      else discard(failureText(error));
      return false;
    } finally {
      // Nothing happens to the place of a message that was stored.
      place?.cancel();
    }
  }

  const control: RecordingControl = {
    state: () => state,
    watch: listeners.add,
    start() {
      if (!host().enabled) return;
      if (state.phase === 'idle') void begin();
      else if (state.phase === 'paused' && recording) resume(recording);
    },
    pause() {
      // A tap says nothing.
      if (state.phase === 'starting' || (recording && recording.elapsed() < SHORTEST_MS)) control.cancel();
      if (state.phase !== 'listening' || !recording) return;
      try {
        recording.pause();
        change({ phase: 'paused', atLimit: recording.elapsed() >= VOICE_MAX_MS });
      } catch (error) {
        discard(failureText(error));
      }
    },
    stop: () => void control.finish(),
    async finish() {
      if (state.phase === 'starting') control.cancel();
      return state.phase === 'processing' || !recording || handOver(recording);
    },
    cancel() {
      if (state.phase !== 'processing' && state.phase !== 'idle') discard('');
    },
    hold() {
      if (host().options.pauseOnRelease) control.pause();
      else control.cancel();
    },
    interrupt: lose,
    clearError() {
      if (state.error) change({ error: '' });
    },
    leave() {
      if (state.phase === 'processing') forget('');
      else discard('');
    },
  };
  return control;
}
