import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { VOICE_MAX_MS } from '@/core/formats/voice-message';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import {
  createRecordingControl,
  type OutgoingReservation,
  type RecordingControl,
  type RecordingHost,
  type RecordingState,
  type VoiceRecordingOptions,
} from './recording-control';

const REFRESH_MS = 200;

export type VoiceRecordingControls = Pick<
  RecordingControl,
  'start' | 'pause' | 'stop' | 'finish' | 'cancel' | 'clearError'
> &
  Pick<RecordingState, 'atLimit' | 'visual' | 'error'> & {
    /** Permission and microphone are being waited for. */
    starting: boolean;
    listening: boolean;
    paused: boolean;
    hasRecording: boolean;
    processing: boolean;
    /** Only without `pauseOnRelease`. */
    elapsedMs: number;
  };

type Options = VoiceRecordingOptions & {
  /** What the recording belongs to; another one discards it. */
  scope?: object | undefined;
  context?: string;
  /** A call has the microphone: whoever was recording is told. */
  calling?: boolean;
};

/** Records voice messages for a screen. While it isn't `enabled`, nothing is recorded, and what was waits. */
export function useVoiceRecording<Place extends OutgoingReservation>(
  onRecorded: RecordingHost<Place>['onRecorded'],
  enabled: boolean,
  reserve?: RecordingHost<Place>['reserve'],
  { scope, context, calling = false, ...options }: Options = {},
): VoiceRecordingControls {
  const host: RecordingHost<Place> = { onRecorded, enabled: enabled && !calling, reserve, options };
  const latest = useRef(host);
  useLayoutEffect(() => {
    latest.current = host;
  });
  const [control] = useState(() => createRecordingControl(() => latest.current));
  // biome-ignore lint/correctness/useExhaustiveDependencies: a recording is never taken along to another chat
  useEffect(() => control.leave, [control, scope, context]);
  useEffect(() => {
    if (calling) control.interrupt();
    else if (!enabled) control.hold();
  }, [control, enabled, calling]);

  const { phase, visual, atLimit, error } = useSyncExternalStore(control.watch, control.state);
  // Until it is stored it is nowhere but here. What was sent is stored, whatever is on screen.
  useBegunWork(phase !== 'idle', phase === 'processing' ? 'app' : 'nobody');
  const listening = phase === 'listening';
  const elapsedMs = useElapsed(listening && !options.pauseOnRelease);
  const { start, pause, stop, finish, cancel, clearError } = control;
  return {
    start,
    pause,
    stop,
    finish,
    cancel,
    clearError,
    atLimit,
    visual,
    error,
    starting: phase === 'starting',
    listening,
    paused: phase === 'paused',
    hasRecording: listening || phase === 'paused',
    processing: phase === 'processing',
    elapsedMs,
  };
}

function useElapsed(isRunning: boolean): number {
  const [elapsed, setElapsed] = useState(0);
  useEffect(() => {
    if (!isRunning) return;
    const startedAt = Date.now();
    const timer = setInterval(() => setElapsed(Math.min(VOICE_MAX_MS, Date.now() - startedAt)), REFRESH_MS);
    return () => {
      clearInterval(timer);
      setElapsed(0);
    };
  }, [isRunning]);
  return elapsed;
}
