/*
 * Opens an audio file and connects its player to the controls of a voice message. A hook owns the
 * file, the player and its playback claim, and renews them when the address or the attempt
 * changes. Presses go through the claim, so starting here silences other sound, and status reports
 * from the player flow back into what is drawn. A call, a recording, suspension or leaving the app
 * stops playback.
 */
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import { emptyVoiceWaveform, type VoiceWaveform } from '@/model/letters/voice-waveform';
import { appState } from '@/platform/app-state';
import { files } from '@/platform/files';
import { createVoicePlayer, prepareVoicePlayback, type VoicePlayer, type VoiceStatus } from '@/platform/voice-player';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useExcludeSwipeReply } from '@/ui/kit/windows/swipe-back';
import { recordingIsActive, watchRecordingActivity } from '../recording/recording-activity';
import { createNativeVoicePlayback, type NativeVoicePlayback } from './native-voice';
import { PLAYBACK_FAILED } from './voice-actor';
import { AndroidVoiceMessageBody, type VoiceInk } from './voice-body';
import { nextRate } from './voice-playback';

const UPDATE_MS = 150;
const UNPLAYABLE = 'Не удалось воспроизвести файл. Попробуйте ещё раз.';
const SILENT: VoiceStatus = { isPlaying: false, position: 0, duration: 0, hasEnded: false, hasFailed: false };

type EnvelopeAudioProps = {
  /** The file. */
  uri: string;
  /** In milliseconds. */
  duration?: number;
  waveform?: VoiceWaveform;
  /** Nothing may be heard now. */
  suspended?: boolean;
  /** Of the paper that it stands on. */
  tones?: VoiceInk;
};

/** A recording in a letter. */
export function EnvelopeAudio({ uri, duration = 0, waveform, suspended = false, tones }: EnvelopeAudioProps) {
  const isCalling = useCallBusy();
  const isRecording = useSyncExternalStore(watchRecordingActivity, recordingIsActive);
  const isBlocked = suspended || isCalling || isRecording;
  const excludeSwipe = useExcludeSwipeReply();
  const [attempt, setAttempt] = useState(0);
  const { opened, status, error, setError } = useOpenedFile(uri, attempt);
  const [rate, setRate] = useState(1);
  // Read after the preparation has been awaited, when the `isBlocked` that `play` closed over may
  // be out of date.
  const latest = useRef(isBlocked);
  useEffect(() => {
    latest.current = isBlocked;
    if (isBlocked) opened?.playback.stop();
  }, [isBlocked, opened]);

  // The player counts in seconds, the property in milliseconds: 4000 gives 4, which is shown while
  // the player still reports 0.
  const total = Math.max(status.duration, duration / 1000);
  // Survives the reopening, so that a retry plays by itself once the new player is there, while a
  // first opening stays silent.
  const isAskedAgain = useRef(false);
  const openAgain = () => {
    isAskedAgain.current = true;
    setAttempt(attempt + 1);
  };
  const play = () => {
    if (!opened) return;
    if (status.hasFailed) {
      openAgain();
      return;
    }
    const { player, playback } = opened;
    // A second press during preparation cancels it: `stop` drops the claim, and the waiting start
    // then finds that it no longer owns one.
    if (player.isPlaying || playback.pending()) {
      playback.stop();
      return;
    }
    setError('');
    const fail = () => setError(PLAYBACK_FAILED);
    const prepare = async () => {
      await prepareVoicePlayback();
      // A player made by a retry doesn't know the speed that was chosen before, so it is set at
      // each start.
      player.setRate(rate);
      // Standing at the end, it starts over. With a duration of 4, a position of 3.99 counts as
      // the end and 3.9 doesn't.
      if (player.duration && player.position >= player.duration - 0.02) await player.seek(0);
    };
    playback
      .start(
        prepare,
        () => void player.play().catch(fail),
        () => !latest.current && appState.current === 'active',
      )
      .catch(fail);
  };
  const playAgain = useSteadyHandler(() => {
    if (isAskedAgain.current) play();
    // Cleared even if `play` was refused, or a later opening would start by itself.
    isAskedAgain.current = false;
  });
  useEffect(() => {
    if (opened) playAgain();
  }, [opened, playAgain]);
  return (
    <View onTouchStart={excludeSwipe} style={styles.player}>
      <AndroidVoiceMessageBody
        fullWidth
        tones={tones}
        playback={{
          playing: status.isPlaying,
          pending: false,
          position: status.position,
          duration: total,
          rate,
          ended: status.hasEnded,
          error,
          waveform: waveform ?? emptyVoiceWaveform(),
        }}
        disabled={!opened || isBlocked}
        error={error}
        onPlay={play}
        onSeek={seconds => void opened?.player.seek(seconds).catch(() => setError(PLAYBACK_FAILED))}
        onSpeed={() => {
          setRate(nextRate(rate));
          opened?.player.setRate(nextRate(rate));
        }}
        onRetry={openAgain}
      />
    </View>
  );
}

type OpenedFile = { player: VoicePlayer; playback: NativeVoicePlayback };

/** A player for the file, until there is another one. Another `attempt` opens it again. */
function useOpenedFile(uri: string, attempt: number) {
  const [opened, setOpened] = useState<OpenedFile>();
  const [status, setStatus] = useState(SILENT);
  const [error, setError] = useState('');
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt opens the file again
  useEffect(() => {
    // Guards against a file that opens after the cleanup: `close` does nothing yet at that point,
    // so the late file is released on arrival.
    let isWanted = true;
    let close = () => {};
    setError('');
    files.open(uri).then(
      file => {
        if (!isWanted) {
          file.release();
          return;
        }
        const player = createVoicePlayer(file.url, UPDATE_MS);
        const playback = createNativeVoicePlayback(player.pause);
        const unwatch = player.watch(next => {
          setStatus(next);
          // The end gives back the claim, which also lets alerts sound again.
          if (next.hasEnded) playback.stop();
          if (next.hasFailed) setError(UNPLAYABLE);
        });
        const unwatchApp = appState.watch(state => state !== 'active' && playback.stop());
        // Listeners go first, so closing reports nothing to them. `stop` may still pause the
        // player, so it has to come before the player's release, and the file goes last.
        close = () => {
          unwatchApp();
          unwatch();
          playback.stop();
          player.release();
          file.release();
        };
        setOpened({ player, playback });
      },
      () => isWanted && setError(UNPLAYABLE),
    );
    return () => {
      isWanted = false;
      close();
      setOpened(undefined);
      // Forgets the old failure too; otherwise the automatic `play` after a retry would see
      // `hasFailed` and open the file again and again.
      setStatus(SILENT);
    };
  }, [uri, attempt]);
  return { opened, status, error, setError };
}

const styles = StyleSheet.create({ player: { width: '100%' } });
