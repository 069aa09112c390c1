import { type RefObject, useEffect, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { PlaybackClaim } from '@/basics/playback-claim';
import { inspectNativeVideo } from '@/chat/media/prepare/native-video';
import { ORDINARY_VIDEO_MAX_BYTES } from '@/core/formats/attachment-limits';
import { t } from '@/core/i18n/language';
import type { VideoStatus } from '@/platform/video-status';
import { VideoView } from '@/platform/video-view';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { ControlledVideo } from './controlled-video';
import { RoundControls } from './round-controls';
import { type OpenVideo, useVideo } from './use-video';

/** What full-screen controls need of a video. Times in seconds. */
export type VideoViewerPlayback = {
  playing: boolean;
  muted: boolean;
  position: number;
  /** 0 until it's known. */
  duration: number;
  failed: boolean;
  toggle: () => void;
  toggleMute: () => void;
  seek: (seconds: number) => void;
};

type NativeVideoProps = {
  /** Any video of the app, also one that still arrives. */
  uri: string;
  /** Silent and still, only to be looked at. */
  preview?: boolean;
  /** A video message: a circle that a tap plays. */
  round?: boolean;
  /** In a message; that has the controls. */
  inline?: boolean;
  autoPlay?: boolean;
  /** Something covers it: it pauses and won't play. */
  suspended?: boolean;
  contentFit?: 'contain' | 'cover';
  onDuration?: (seconds: number) => void;
  /** Width by height. */
  onAspectRatio?: (ratio: number) => void;
  onPlayingChange?: (isPlaying: boolean) => void;
  /** It can't be played, and says so itself. */
  onFailure?: () => void;
  onLongPress?: (() => void) | undefined;
  /** Takes the taps of a round one. */
  onPressOverride?: (() => void) | undefined;
  /** It has stopped for good: at its end, for another sound, or as the app was left. */
  onDeactivate?: () => void;
  /** It has played to its end: told in place of `onDeactivate`. */
  onEnded?: () => void;
  /** Filled with what plays and pauses it. */
  toggleRef?: RefObject<(() => void) | null>;
  /** What was claimed for it when it was asked for. */
  pendingOwner?: PlaybackClaim;
  /** Somebody else draws the controls: told after every change. */
  viewerPlayback?: (playback: VideoViewerPlayback) => void;
};

/** The video message of a chat. */
export function NativeChatVideo(props: Omit<NativeVideoProps, 'round'>) {
  return <NativeVideo {...props} round />;
}

/** Fills its container with a video. Only one thing in the app is heard at a time. */
export function NativeVideo(props: NativeVideoProps) {
  return <Video key={props.uri} {...props} />;
}

function Video(props: NativeVideoProps) {
  const { uri, preview = false, round = false, inline = false, autoPlay = false, suspended = false } = props;
  const isRoundPlay = round && !preview;
  const isHeld = useCallBusy() || suspended;
  const [video, status] = useVideo(uri, {
    isPreview: preview,
    isHeld,
    autoPlay,
    interval: isRoundPlay ? 0.15 : 0.25,
    pendingOwner: props.pendingOwner,
    onPlayingChange: props.onPlayingChange,
    onDeactivate: props.onDeactivate,
    onEnded: props.onEnded,
  });
  const facts = useMissingFacts(uri, status, !!props.viewerPlayback);
  const duration = status.duration || facts?.duration || 0;
  useReport(props.onDuration, duration);
  useReport(props.onAspectRatio, status.ratio ?? (facts && facts.width / facts.height));
  const tellFailure = useSteadyHandler(() => props.onFailure?.());
  useEffect(() => {
    if (status.hasFailed) tellFailure();
  }, [status.hasFailed, tellFailure]);
  useToggle(props.toggleRef, video);
  useViewerPlayback(props.viewerPlayback, video, status, duration);

  const hasControls = !(preview || round || inline || props.viewerPlayback || status.hasFailed);
  const Picture = hasControls ? ControlledVideo : VideoView;
  return (
    <View style={[StyleSheet.absoluteFill, round && styles.round, styles.through]}>
      {video && <Picture player={video.player} fit={props.contentFit ?? (round ? 'cover' : 'contain')} />}
      {isRoundPlay && video && (
        <RoundControls
          status={status}
          onPress={props.onPressOverride ?? video.control.toggle}
          onLongPress={props.onLongPress}
        />
      )}
      {status.hasFailed && !preview && <Failure onClose={props.onDeactivate} />}
    </View>
  );
}

function Failure({ onClose }: { onClose: (() => void) | undefined }) {
  return (
    <View style={styles.failure}>
      <SectionText accessibilityRole="alert" style={styles.words}>
        {t('Не удалось воспроизвести файл. Сохраните его и откройте на устройстве.')}
      </SectionText>
      {onClose && (
        <Pressable accessibilityRole="button" onPress={onClose} style={styles.close}>
          <SectionText style={styles.words}>{t('Закрыть')}</SectionText>
        </Pressable>
      )}
    </View>
  );
}

function useReport(report: ((value: number) => void) | undefined, value: number | undefined): void {
  const tell = useSteadyHandler((known: number) => report?.(known));
  useEffect(() => {
    if (value) tell(value);
  }, [tell, value]);
}

function useToggle(slot: NativeVideoProps['toggleRef'], video: OpenVideo | undefined): void {
  useEffect(() => {
    if (!slot || !video) return;
    const { toggle } = video.control;
    slot.current = toggle;
    return () => {
      if (slot.current === toggle) slot.current = null;
    };
  }, [slot, video]);
}

function useViewerPlayback(
  report: NativeVideoProps['viewerPlayback'],
  video: OpenVideo | undefined,
  { isPlaying: playing, hasEnded, position: reached, hasFailed: failed }: VideoStatus,
  duration: number,
): void {
  const [muted, setMuted] = useState(false);
  const position = hasEnded ? duration : reached;
  useEffect(() => {
    if (!report || !video) return;
    const { toggle } = video.control;
    const seek = (seconds: number) => video.control.seek(seconds, duration);
    const toggleMute = () => {
      video.player.setMuted(!muted);
      setMuted(!muted);
    };
    report({ playing, muted, position, duration, failed, toggle, toggleMute, seek });
  }, [report, video, playing, muted, position, duration, failed]);
}

/** What the player can't tell of a video is read from its file. */
export function useMissingFacts(uri: string, { isReady, duration, ratio }: VideoStatus, isWanted: boolean) {
  const [facts, setFacts] = useState<{ duration: number; width: number; height: number }>();
  const isMissing = isWanted && isReady && !(duration && ratio);
  useEffect(() => {
    if (!isMissing) return;
    const asking = new AbortController();
    inspectNativeVideo(uri, asking.signal, ORDINARY_VIDEO_MAX_BYTES).then(
      found => asking.signal.aborted || setFacts(found),
      () => {},
    );
    return () => asking.abort();
  }, [uri, isMissing]);
  return facts;
}

const styles = StyleSheet.create({
  round: { borderRadius: 9999, overflow: 'hidden' },
  // The failure has a button wherever the video itself takes no touches.
  through: { pointerEvents: 'box-none' },
  failure: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    padding: uiSize(16),
    backgroundColor: '#000000b3',
    pointerEvents: 'auto',
  },
  words: { fontSize: uiSize(14), lineHeight: uiSize(19), textAlign: 'center', color: '#ffffff' },
  close: { minHeight: uiSize(44), justifyContent: 'center', paddingHorizontal: uiSize(16) },
});
