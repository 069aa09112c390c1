import { claimVoicePlayback, type PlaybackClaim } from '@/basics/playback-claim';
import type { ResourceMessage } from '@/core/storage/cache/media-resource-keys';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import {
  addVoiceWaveformSample,
  emptyVoiceWaveform,
  type VoiceWaveform,
  voiceSampleAmplitude,
} from '@/model/letters/voice-waveform';
import { appState } from '@/platform/app-state';
import { files } from '@/platform/files';
import { createVoicePlayer, prepareVoicePlayback, type VoicePlayer, type VoiceStatus } from '@/platform/voice-player';
import { suppressNativeAlerts } from '@/ui/sounds/alert-gate';
import { recordingIsActive, watchRecordingActivity } from '../recording/recording-activity';
import { acquireMedia } from '../resource/media-resource';

/** How often bars and time move on. */
const UPDATE_MS = 200;
/** From one step to the next, while a finger looks for a place. */
const SEEK_MS = 80;
export const PLAYBACK_FAILED = 'Не удалось включить звук. Нажмите воспроизведение ещё раз.';

export type VoicePlaybackTarget = {
  /** The chat that has the recording; else it is read from what is stored of the chat with `peerKey`. */
  source: MediaSource | undefined;
  peerKey: string | undefined;
  message: ResourceMessage;
};

/** What a voice message shows of its playback. Times in seconds. */
export type VoicePlaybackSnapshot = {
  readonly playing: boolean;
  /** It will be heard as soon as it is loaded. */
  readonly pending: boolean;
  readonly position: number;
  readonly duration: number;
  readonly rate: number;
  readonly ended: boolean;
  /** In Russian. */
  readonly error: string;
  /** As far as it was heard. */
  readonly waveform: VoiceWaveform;
};

export type VoiceActor = {
  play(position: number): Promise<void>;
  pause(): void;
  seek(seconds: number): Promise<void>;
  setRate(rate: number): void;
  /** For good: what it held is released. */
  stop(): void;
};

/**
 * Plays one voice message. It stops by itself when something else is heard, a recording begins, the app is left or the
 * file goes; `onStop` tells of every end.
 */
export function createConversationVoiceActor(
  target: VoicePlaybackTarget,
  { duration: knownDuration, rate: firstRate, waveform }: VoicePlaybackSnapshot,
  publish: (news: Partial<VoicePlaybackSnapshot>) => void,
  onStop: () => void,
): VoiceActor {
  const bars = [...(waveform ?? emptyVoiceWaveform())];
  const ends: (() => void)[] = [];
  let isStopped = false;
  let isPending = false;
  let player: VoicePlayer | undefined;
  let claim: PlaybackClaim | undefined;
  let allowAlerts = () => {};
  let rate = firstRate;
  /** Where it is to stand, until the player stands there. */
  let wanted: number | undefined;
  let isSeeking = false;
  /** Ends when the next step may be taken. */
  let nextStep = Promise.resolve();

  /** Runs `end` when the actor stops, or now if it has. */
  const atStop = (end: () => void) => void (isStopped ? end() : ends.push(end));

  function stop(): void {
    if (isStopped) return;
    isStopped = true;
    claim?.release();
    allowAlerts();
    for (const end of ends.reverse()) end();
    publish({ playing: false, pending: false });
    onStop();
  }

  function fail(): void {
    if (isStopped) return;
    publish({ error: PLAYBACK_FAILED });
    stop();
  }

  async function open(): Promise<VoicePlayer | undefined> {
    const media = acquireMedia(target.source, target.message, target.peerKey);
    atStop(media.release);
    const resource = await media.promise;
    atStop(resource.watch(() => resource.unavailable && stop()));
    const file = await files.open(resource.url);
    atStop(file.release);
    if (isStopped) return undefined;
    const opened = createVoicePlayer(file.url, UPDATE_MS);
    atStop(opened.release);
    atStop(opened.watch(follow));
    const unwatchSound = opened.watchSound(hear);
    if (unwatchSound) atStop(unwatchSound);
    return opened;
  }

  /** Firefox finds out how long some recordings are as it plays them: until then it says less. */
  const lengthOf = ({ duration }: { duration: number }) => Math.max(duration, knownDuration);

  function hear(frames: ArrayLike<number>): void {
    const amplitude = voiceSampleAmplitude([{ frames }]);
    if (player && amplitude) addVoiceWaveformSample(bars, player.position, lengthOf(player), amplitude);
  }

  function follow({ isPlaying, duration, hasEnded, hasFailed, ...status }: VoiceStatus): void {
    if (hasFailed) fail();
    if (isStopped || isPending || isSeeking) return;
    // An end is told late: it may have been sent back since.
    const position = Math.min(status.position, player!.position);
    publish({ playing: isPlaying, position, waveform: [...bars], duration: lengthOf({ duration }) });
    if (!isPlaying) allowAlerts();
    if (!hasEnded || isPlaying || position < status.position) return;
    publish({ ended: true, position: lengthOf({ duration }) });
    claim?.release();
  }

  /** One step at a time: of all places that are wanted meanwhile, the last counts. */
  async function goToWanted(): Promise<void> {
    if (isSeeking || !player) return;
    isSeeking = true;
    try {
      while (wanted !== undefined && !isStopped) {
        if (wanted !== player.position) await nextStep;
        const next = wanted;
        wanted = undefined;
        if (isStopped || next === player.position) continue;
        nextStep = new Promise(resolve => setTimeout(resolve, SEEK_MS));
        await player.seek(next);
      }
    } finally {
      isSeeking = false;
    }
  }

  atStop(appState.watch(state => state !== 'active' && stop()));
  atStop(watchRecordingActivity(() => recordingIsActive() && stop()));

  return {
    async play(position) {
      if (appState.current !== 'active' || recordingIsActive()) {
        stop();
        return;
      }
      if (!claim?.current()) claim = claimVoicePlayback(stop);
      allowAlerts();
      allowAlerts = suppressNativeAlerts();
      isPending = true;
      wanted = position;
      publish({ pending: true, ended: false, error: '' });
      try {
        player ??= await open();
        await prepareVoicePlayback();
        player?.setRate(rate);
        await goToWanted();
        if (isStopped) return;
        await player?.play();
        isPending = false;
        if (!isStopped) publish({ pending: false, playing: !!player?.isPlaying });
      } catch {
        fail();
      }
    },
    pause() {
      if (!player) return;
      player.pause();
      allowAlerts();
      publish({ playing: false, position: player.position });
    },
    async seek(seconds) {
      wanted = seconds;
      if (!isPending) await goToWanted().catch(() => {});
    },
    setRate(next) {
      rate = next;
      player?.setRate(next);
    },
    stop,
  };
}
