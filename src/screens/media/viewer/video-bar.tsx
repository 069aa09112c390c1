/*
 * Draws the controls of a video from the snapshot that a playback store gives: play or pause, a
 * slider with the time, and mute. A press or a seek first tells the parent through `onUse`, then
 * calls the function that came with the snapshot, so no state of the playback is kept here. The
 * slider alone has state, the moment under the finger, and asks for a seek once the finger lifts,
 * not while it moves.
 */
import { useRef, useState, useSyncExternalStore } from 'react';
import { type GestureResponderEvent, Pressable, StyleSheet, View } from 'react-native';
import { within } from '@/basics/within';
import { t } from '@/core/i18n/language';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useExcludeSwipeReply } from '@/ui/kit/windows/swipe-back';
import { stepKeys } from '../playback/step-keys';
import { voiceTime } from '../recording/voice-time';
import type { PlaybackStore } from './playback-store';

/**
 * For the keys only: at 12 seconds a direction of 1 seeks to 17.
 */
const STEP_SECONDS = 5;

type VideoBarProps = {
  playback: PlaybackStore;
  /** Something was done: the controls stay for a while. */
  onUse: () => void;
  /** A finger is on the bar. */
  onScrub: (isScrubbing: boolean) => void;
};

/** Plays, moves and mutes a full-screen video. */
export function VideoBar({ playback, onUse, onScrub }: VideoBarProps) {
  const video = useSyncExternalStore(playback.watch, playback.read);
  // Without a snapshot, or after a failure, all the controls are off. The slider also needs a
  // duration other than zero, as it divides by it.
  const isOff = !video || video.failed;
  // Makes a handler and runs nothing yet, which is why `onSeek` below calls the result at once.
  // `work` may be undefined while there is no video.
  const use = (work: (() => void) | undefined) => () => {
    onUse();
    work?.();
  };
  return (
    <View style={styles.row}>
      <BarButton
        label={t(video?.playing ? 'Приостановить видео' : 'Воспроизвести видео')}
        icon={video?.playing ? undefined : 'play'}
        disabled={isOff}
        onPress={use(video?.toggle)}
      />
      <SeekBar
        position={video?.position ?? 0}
        duration={video?.duration ?? 0}
        disabled={isOff || !video.duration}
        onSeek={seconds => use(() => video?.seek(seconds))()}
        onScrub={onScrub}
      />
      <BarButton
        label={t(video?.muted ? 'Включить звук' : 'Выключить звук')}
        icon={video?.muted ? 'speakerOff' : 'speaker'}
        disabled={isOff}
        onPress={use(video?.toggleMute)}
      />
    </View>
  );
}

type SeekBarProps = {
  position: number;
  duration: number;
  disabled: boolean;
  onSeek: (seconds: number) => void;
  onScrub?: (isScrubbing: boolean) => void;
  /**
   * Has to be a six-digit hex colour, because the track appends two digits of opacity to it:
   * `#ffffff` becomes `#ffffff4d`, about 30 percent.
   */
  color?: string;
};

/** How far a video is, and the way to another moment of it. */
export function SeekBar({ position, duration, disabled, onSeek, onScrub, color = '#ffffff' }: SeekBarProps) {
  const excludeSwipe = useExcludeSwipeReply();
  // Undefined while no finger drags. Zero is a real moment, the start, so it is told apart with
  // `??`.
  const [scrubbed, setScrubbed] = useState<number>();
  // In page coordinates. A ref will do, as only the touch handlers read it and nothing drawn
  // depends on it.
  const bar = useRef({ left: 0, width: 0 });
  // The finger wins over the playback, so a video that plays on does not pull the knob away during
  // a drag.
  const shown = within(scrubbed ?? position, 0, duration);
  const time = `${voiceTime(shown)} / ${voiceTime(duration)}`;

  // With the bar's left at 50, a width of 200 and a duration of 80, a finger at 100 gives a
  // quarter, 20 seconds. Past either end it stays at 0 or 80.
  const secondsAt = ({ nativeEvent: { pageX } }: GestureResponderEvent) =>
    within((pageX - bar.current.left) / bar.current.width, 0, 1) * duration;
  // Ends a drag for both a release and a termination; the latter comes here without a seek, so the
  // video stays where it was.
  const end = () => {
    setScrubbed(undefined);
    onScrub?.(false);
  };
  return (
    <>
      <View
        role="slider"
        aria-label={t('Перемотать видео')}
        aria-disabled={disabled}
        aria-valuemin={0}
        aria-valuemax={Math.ceil(duration)}
        aria-valuenow={Math.floor(shown)}
        aria-valuetext={time}
        {...stepKeys(direction => !disabled && onSeek(shown + direction * STEP_SECONDS))}
        onLayout={({ nativeEvent }) => {
          // Until this has run the width is 0 and no touch is accepted, which keeps `secondsAt`
          // from dividing by zero.
          bar.current.width = nativeEvent.layout.width;
        }}
        onStartShouldSetResponder={() => !disabled && bar.current.width > 0}
        onResponderGrant={event => {
          excludeSwipe?.();
          // A touch at 130 on the page and 80 within the bar puts its left edge at 50. Taken anew
          // at each touch, so a bar that has moved is still measured rightly. It must precede
          // `secondsAt`.
          bar.current.left = event.nativeEvent.pageX - event.nativeEvent.locationX;
          setScrubbed(secondsAt(event));
          onScrub?.(true);
        }}
        onResponderMove={event => setScrubbed(secondsAt(event))}
        onResponderRelease={event => {
          onSeek(secondsAt(event));
          end();
        }}
        onResponderTerminationRequest={() => false}
        onResponderTerminate={end}
        style={styles.slider}
      >
        <View style={[styles.track, { backgroundColor: `${color}4d` }]}>
          <View
            style={{ height: '100%', width: `${duration ? (100 * shown) / duration : 0}%`, backgroundColor: color }}
          />
        </View>
        {!disabled && <View style={[styles.knob, { left: `${(100 * shown) / duration}%`, backgroundColor: color }]} />}
      </View>
      <SectionText style={[styles.time, { color }]}>{time}</SectionText>
    </>
  );
}

type BarButtonProps = { label: string; icon: IconName | undefined; disabled: boolean; onPress: () => void };

/**
 * Without an icon it draws the pause sign as text, which is how the first button looks while the
 * video plays.
 */
function BarButton({ label, icon, disabled, onPress }: BarButtonProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={[styles.button, disabled && styles.faded]}
    >
      {icon ? <Icon name={icon} size={24} color="#ffffff" /> : <SectionText style={styles.pause}>Ⅱ</SectionText>}
    </Pressable>
  );
}

/**
 * Track and knob ignore touches, so `locationX` is counted from the slider itself. The knob's
 * negative margin is half its width and centres it on the moment. `touchAction` keeps a browser
 * from scrolling during a drag.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', paddingHorizontal: uiSize(6) },
  button: { width: uiSize(44), height: uiSize(44), alignItems: 'center', justifyContent: 'center' },
  faded: { opacity: 0.35 },
  pause: { fontSize: uiSize(20), fontWeight: '700', color: '#ffffff' },
  slider: {
    flex: 1,
    height: uiSize(44),
    marginHorizontal: uiSize(6),
    justifyContent: 'center',
    cursor: 'pointer',
    touchAction: 'none',
  } as object,
  track: {
    height: uiSize(4),
    borderRadius: uiSize(2),
    overflow: 'hidden',
    pointerEvents: 'none',
  },
  knob: {
    position: 'absolute',
    width: uiSize(12),
    height: uiSize(12),
    marginLeft: uiSize(-6),
    borderRadius: uiSize(6),
    pointerEvents: 'none',
  },
  time: { marginLeft: uiSize(4), fontSize: uiSize(12), fontVariant: ['tabular-nums'] },
});
