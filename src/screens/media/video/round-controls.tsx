import { useRef } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { Circle, Svg } from 'react-native-svg';
import { within } from '@/basics/within';
import { t } from '@/core/i18n/language';
import type { VideoStatus } from '@/platform/video-status';
import { Icon } from '@/ui/kit/icons/icon';
import { uiSize } from '@/ui/kit/text/ui-scale';

const LONG_PRESS_MS = 500;
const LENGTH = 2 * Math.PI * 49;

type RoundControlsProps = { status: VideoStatus; onPress: () => void; onLongPress: (() => void) | undefined };

/** How far a round video was seen, around it. All of it is the button. */
export function RoundControls({ status, onPress, onLongPress }: RoundControlsProps) {
  const { isPlaying, hasEnded, position, duration } = status;
  const isHeld = useRef(false);
  const seen = hasEnded ? 1 : reelProgress(position, duration);
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t(isPlaying ? 'Пауза' : 'Воспроизвести видео')}
      delayLongPress={LONG_PRESS_MS}
      onPressIn={() => {
        isHeld.current = false;
      }}
      onPress={event => {
        event.stopPropagation();
        if (!isHeld.current) onPress();
      }}
      onLongPress={
        onLongPress &&
        (() => {
          isHeld.current = true;
          onLongPress();
        })
      }
      style={styles.button}
    >
      <Svg aria-hidden width="100%" height="100%" viewBox="0 0 100 100" style={styles.ring}>
        <Circle cx={50} cy={50} r={49} fill="none" stroke="#aac8e7" strokeWidth={1.2} />
        <Circle
          cx={50}
          cy={50}
          r={49}
          fill="none"
          stroke="#43c7a8"
          strokeWidth={1.4}
          strokeLinecap="round"
          strokeDasharray={LENGTH}
          strokeDashoffset={LENGTH * (1 - seen)}
          transform="rotate(-90 50 50)"
        />
      </Svg>
      {!isPlaying && (
        <View style={styles.badge}>
          <Icon name="play" size={26} color="#ffffff" />
        </View>
      )}
    </Pressable>
  );
}

/** From 0 to 1; 0 while either is unknown. */
export function reelProgress(position: number, duration: number): number {
  const share = position / duration;
  return duration > 0 && Number.isFinite(share) ? within(share, 0, 1) : 0;
}

const styles = StyleSheet.create({
  button: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center' },
  ring: { ...StyleSheet.flatten(StyleSheet.absoluteFill), pointerEvents: 'none' },
  badge: {
    width: uiSize(56),
    height: uiSize(56),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(28),
    backgroundColor: '#10243a99',
  },
});
