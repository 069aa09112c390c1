/*
 * Draws the building blocks of a capture screen: the picture, the shutter, the clock, the error
 * notice and the small round buttons. Those that concern the camera read their state from the
 * `Capture` they are given and send taps back through its functions, so they keep no camera state
 * of their own. The live view reports readiness or failure with its session number, and that
 * readiness is what lets the shutter work. State held here is limited to display: whether a taken
 * video plays, the opacity of a pulse and which hint has run out.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Animated, Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { canEncodeVideos } from '@/native/media-module';
import { CameraView } from '@/platform/camera-view';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { useReducedMotion } from '@/ui/theme/reduced-motion';
import { voiceTime } from '../recording/voice-time';
import { LocalPicture } from '../resource/local-picture';
import { NativeVideo } from '../video/native-video';
import { NativeMediaZoom } from '../viewer/media-zoom';
import type { Capture } from './use-capture';

/** Where nothing makes it smaller afterwards, a minute has to fit into 20 MB as it is. */
const storyRate = () => (canEncodeVideos() ? 3_500_000 : 2_500_000);

/** What the camera sees, or what it has taken. It fills its container. */
export function CapturePicture({ capture, story }: { capture: Capture; story: boolean }) {
  const { file, active, session, mode, facing, ref, markReady, markMountError } = capture.camera;
  // A taken file is looked at before `active`, because `accept` in the camera control sets the
  // file and turns `active` off in one change. The other way round, a preview would show the
  // crossed-out camera.
  if (file?.kind === 'image') {
    return (
      <NativeMediaZoom
        key={file.uri}
        image
        showControls={false}
        page={{ key: file.uri, still: undefined }}
        style={whole}
      >
        {report => <LocalPicture uri={file.uri} label={file.name} resizeMode="contain" onRatio={report} />}
      </NativeMediaZoom>
    );
  }
  // Whatever is not an image is played as a video. A story fills the window and is toggled by a
  // tap, other videos are shown round.
  if (file) return story ? <TakenVideo uri={file.uri} /> : <NativeVideo uri={file.uri} round contentFit="cover" />;
  // `active` is also off while permissions are being asked for and after a failure, so this stands
  // in for the live view then.
  if (!active) {
    return (
      <View style={styles.middle}>
        <Icon name="videoOff" size={44} color="#ffffff" />
      </View>
    );
  }
  // Every `release` raises the session, and the new key mounts a fresh view. The callbacks keep
  // the number they were rendered with: if the view of session 3 reports after the control has
  // moved on to 4, the report is ignored. For the picture alone, a minute at 2.5 million bits per
  // second is 18.75 MB, at 3.5 million 26.25 MB, and at the 1.8 million of other videos 13.5 MB.
  return (
    <CameraView
      key={session}
      ref={ref}
      mode={mode === 'photo' ? 'picture' : 'video'}
      facing={facing}
      isMirrored={facing === 'front'}
      videoQuality={story ? '1080p' : '720p'}
      bitsPerSecond={story ? storyRate() : 1_800_000}
      onReady={() => markReady(session)}
      onFailure={text => markMountError(session, text)}
      style={StyleSheet.absoluteFill}
    />
  );
}

/** Plays at once, and again at a tap: the screen has no room for a player's own controls. */
function TakenVideo({ uri }: { uri: string }) {
  // Null until the player has put its function here, so a tap before that does nothing.
  const toggle = useRef<() => void>(null);
  // Follows what the player reports, not the taps. It begins as false, so the play sign is shown
  // until playback has really begun.
  const [isPlaying, setPlaying] = useState(false);
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t(isPlaying ? 'Пауза' : 'Воспроизвести видео')}
      onPress={() => toggle.current?.()}
      style={whole}
    >
      <NativeVideo uri={uri} inline autoPlay contentFit="cover" toggleRef={toggle} onPlayingChange={setPlaying} />
      {!isPlaying && (
        <View style={styles.still}>
          <Icon name="play" size={52} color="#ffffff" />
        </View>
      )}
    </Pressable>
  );
}

/** Takes a photo, begins and ends a video, and begins again after a failure. */
export function Shutter({ capture, disabled = false }: { capture: Capture; disabled?: boolean }) {
  const { phase, mode, ready, start } = capture.camera;
  if (phase === 'error') {
    // `start` is wrapped so that the press event does not arrive as its `mode`. Without arguments
    // it keeps the mode and the facing that failed.
    return (
      <Pressable accessibilityRole="button" onPress={() => start()} style={styles.retry}>
        <SectionText style={styles.retryText}>{t('Повторить')}</SectionText>
      </Pressable>
    );
  }
  const isRecording = phase === 'recording';
  const isPhoto = mode === 'photo';
  // While a photo or video is being finished, `ready` is still true, so that phase has to be
  // excluded by itself. During a recording the button stays on, as it is what ends the video.
  const isOff = disabled || capture.isBusy || capture.isCallBusy || !(isRecording || ready) || phase === 'finishing';
  const label = isRecording ? 'Остановить запись видео' : isPhoto ? 'Сделать фото' : 'Начать запись видео';
  // The later style wins: the core is a red disc for video, a white one for photos, and a small
  // red square while recording.
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t(label)}
      disabled={isOff}
      onPress={capture.shoot}
      style={({ pressed }) => [styles.shutter, isOff && styles.faded, pressed && styles.pressed]}
    >
      <View style={[styles.core, isPhoto && styles.photo, isRecording && styles.stop]} />
    </Pressable>
  );
}

/**
 * Rounds up, so 100 ms already count as 0:01 and 59,001 ms as the full minute. The film caps
 * `elapsed` at `LONGEST_FILM_MS`; the 1:00 is written out here and has to change along with that
 * limit.
 */
export function RecordingClock({ elapsed }: { elapsed: number }) {
  return (
    <SectionText role="timer" style={styles.clock}>
      <SectionText style={styles.dot}>● </SectionText>
      {`${voiceTime(Math.ceil(elapsed / 1000))} / 1:00`}
    </SectionText>
  );
}

/** As long as the camera is off for it, the reason stays: it may have come below a call. */
export function CaptureError({ capture: { error, camera } }: { capture: Capture }) {
  if (!error) return null;
  return (
    <TransientNotice accessibilityRole="alert" stays={camera.phase === 'error'} style={styles.error}>
      {t(error)}
    </TransientNotice>
  );
}

type RoundButtonProps = { icon: IconName; label: string; disabled?: boolean; onPress: () => void };

export function RoundButton({ icon, label, disabled = false, onPress }: RoundButtonProps) {
  return (
    <IconButton
      icon={icon}
      size={24}
      color="#ffffff"
      label={label}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.round, disabled && styles.faded, pressed && styles.pressed]}
    />
  );
}

/** From the camera at the back to the one in front, and back. */
export function TurnButton({ capture }: { capture: Capture }) {
  return (
    <RoundButton
      icon="switchCamera"
      label={t('Переключить камеру')}
      disabled={!capture.isSwitchable}
      onPress={capture.turn}
    />
  );
}

/**
 * One half of a breath: down to 0.58 and back to 1 takes two seconds.
 */
const BREATH_MS = 1000;

/** Draws the eye to what can be done now. */
export function StoryActionPulse({ active, children }: { active: boolean; children: ReactNode }) {
  const isVisible = useAppVisible();
  const isStill = useReducedMotion();
  // Kept in state so that one value lasts as long as the component; a new one on each render would
  // cut the animation off.
  const [opacity] = useState(() => new Animated.Value(1));
  const isPulsing = active && isVisible && !isStill;
  useEffect(() => {
    if (!isPulsing) return;
    const breath = { duration: BREATH_MS, useNativeDriver: true };
    const pulse = Animated.loop(
      Animated.sequence([
        Animated.timing(opacity, { toValue: 0.58, ...breath }),
        Animated.timing(opacity, { toValue: 1, ...breath }),
      ]),
    );
    pulse.start();
    return () => {
      // Stopping leaves the opacity wherever it was, so it is set back to 1 afterwards. Otherwise
      // the button could stay half faded.
      pulse.stop();
      opacity.setValue(1);
    };
  }, [isPulsing, opacity]);
  // The wrapper is there with or without a pulse, so the children are not mounted anew when it
  // begins or ends.
  return <Animated.View style={{ opacity }}>{children}</Animated.View>;
}

const HINT_MS = 7000;

/** Points at what saves the story, for a while after there is one. Another key is another story. */
export function StoryPublishHint({ readyKey, fontScale = 1 }: { readyKey: string | undefined; fontScale?: number }) {
  // The key whose time is up, rather than a flag: a new key differs from it and shows its hint at
  // once.
  const [over, setOver] = useState<string>();
  useEffect(() => {
    // Forgets the old key, so a story that loses its key and gets it back is pointed at for
    // another seven seconds.
    setOver(undefined);
    if (!readyKey) return;
    const timer = setTimeout(() => setOver(readyKey), HINT_MS);
    return () => clearTimeout(timer);
  }, [readyKey]);
  if (!readyKey || over === readyKey) return null;
  return (
    <View accessibilityLiveRegion="polite" style={styles.hint}>
      <View style={styles.tip} />
      <SectionText style={[styles.hintText, { fontSize: uiSize(13) * fontScale }]}>
        {t('Нажми для сохранения')}
      </SectionText>
    </View>
  );
}

const whole = { position: 'absolute', inset: 0 } as const;

/**
 * Sizes before scaling: the shutter is 72 wide with a border of 4, which leaves 64 inside and a
 * gap of 5 around the core of 54. The tip of the hint is a triangle made of borders, of which only
 * the bottom one has a colour.
 */
const styles = StyleSheet.create({
  middle: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center', backgroundColor: '#10243a' },
  still: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center', pointerEvents: 'none' },
  shutter: {
    width: uiSize(72),
    height: uiSize(72),
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: uiSize(4),
    borderColor: '#ffffff',
    borderRadius: uiSize(36),
  },
  core: { width: uiSize(54), height: uiSize(54), borderRadius: uiSize(27), backgroundColor: '#e34555' },
  photo: { backgroundColor: '#ffffff' },
  stop: { width: uiSize(28), height: uiSize(28), borderRadius: uiSize(7) },
  faded: { opacity: 0.4 },
  pressed: { transform: [{ scale: 0.94 }] },
  retry: {
    minHeight: uiSize(48),
    justifyContent: 'center',
    paddingHorizontal: uiSize(22),
    borderRadius: uiSize(24),
    backgroundColor: '#ffffff',
  },
  retryText: { fontSize: uiSize(16), fontWeight: '600', color: '#10345c' },
  clock: { fontSize: uiSize(15), fontWeight: '600', fontVariant: ['tabular-nums'], color: '#ffffff' },
  dot: { color: '#ff5a6a' },
  error: {
    padding: uiSize(10),
    borderRadius: uiSize(12),
    overflow: 'hidden',
    fontSize: uiSize(14),
    lineHeight: uiSize(19),
    textAlign: 'center',
    color: '#ffffff',
    backgroundColor: '#5d1f2be6',
  },
  round: { width: uiSize(48), height: uiSize(48), borderRadius: uiSize(24), backgroundColor: '#00000059' },
  hint: {
    position: 'absolute',
    top: '100%',
    alignSelf: 'center',
    alignItems: 'center',
    marginTop: uiSize(4),
    pointerEvents: 'none',
  },
  tip: {
    borderLeftWidth: uiSize(7),
    borderRightWidth: uiSize(7),
    borderBottomWidth: uiSize(8),
    borderLeftColor: 'transparent',
    borderRightColor: 'transparent',
    borderBottomColor: '#ffffff',
  },
  hintText: {
    paddingHorizontal: uiSize(10),
    paddingVertical: uiSize(6),
    borderRadius: uiSize(10),
    overflow: 'hidden',
    color: '#10345c',
    backgroundColor: '#ffffff',
  },
});
