/*
 * Draws a recording as a dot, a clock and, unless `compact`, a row of level bars. One interval in
 * `useLevels` drives it: a tick adds a level to the state, the state change renders the component
 * again, and that render asks the recording for its elapsed time anew. `LevelBars` then fits as
 * many levels as its measured width allows into a single path. Without a `recording` no interval
 * runs, and the clock moves only when the caller passes a new `elapsedMs`.
 */
import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Path, Svg } from 'react-native-svg';
import { language, t } from '@/core/i18n/language';
import { secondMeanings } from '@/core/i18n/second-meanings.words';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { useReducedMotion } from '@/ui/theme/reduced-motion';
import { colors } from '@/ui/theme/themed-styles';
import type { VoiceRecorderHandle } from './voice-recorder';

const MOST_BARS = 96;
/** Design units. */
const BAR_STEP = 3;
const BAR_HEIGHT = 26;
const LOWEST = 0.08;

type RecordingIndicatorProps = {
  /** Counts where no `recording` is given. */
  elapsedMs: number;
  recording?: VoiceRecorderHandle | undefined;
  paused?: boolean;
  /** Only the dot and the time. */
  compact?: boolean;
};

/** How long the recording is, and how loud. */
export function RecordingIndicator({ elapsedMs, recording, paused = false, compact = false }: RecordingIndicatorProps) {
  const levels = useLevels(recording, paused);
  const time = clockText(recording?.elapsed() ?? elapsedMs);
  return (
    <View
      role="timer"
      aria-label={t(paused ? 'Запись на паузе: ' : 'Идёт запись: ') + time}
      style={[styles.row, { minHeight: uiSize(compact ? 16 : 46) }]}
    >
      <View style={[styles.dot, { backgroundColor: paused ? colors.composerMuted : '#e34555' }]} />
      <View>
        <SectionText
          style={[styles.time, compact && styles.small, { color: compact ? colors.ink : colors.composerInk }]}
        >
          {time}
        </SectionText>
        {paused && (
          <SectionText style={[styles.pause, { color: colors.composerMuted }]}>
            {secondMeanings.paused[language()]}
          </SectionText>
        )}
      </View>
      {!compact && <LevelBars levels={levels} color={paused ? colors.composerMuted : colors.blue} />}
    </View>
  );
}

/** The last levels, the newest at the end. It also draws the time anew. */
function useLevels(recording: VoiceRecorderHandle | undefined, paused: boolean): readonly number[] {
  const isAppVisible = useAppVisible();
  const isStill = useReducedMotion();
  const [levels, setLevels] = useState<readonly number[]>([]);
  useEffect(() => {
    // Pausing or hiding the app stops the ticks but leaves the levels, so the bars freeze and
    // later go on from there.
    if (!recording || paused || !isAppVisible) return;
    // With reduced motion a zero is still added once a second: the new array is what makes the
    // clock move, even when all 96 places are taken.
    const timer = setInterval(
      () => setLevels(before => [...before, isStill ? 0 : (recording.level() ?? 0)].slice(-MOST_BARS)),
      isStill ? 1000 : 100,
    );
    return () => clearInterval(timer);
  }, [recording, paused, isAppVisible, isStill]);
  return levels;
}

function LevelBars({ levels, color }: { levels: readonly number[]; color: string }) {
  const [width, setWidth] = useState(0);
  // Before the first layout the width is 0, so no bar is drawn.
  const count = Math.min(MOST_BARS, Math.floor(width / uiSize(BAR_STEP)));
  const path = Array.from({ length: count }, (_, index) => {
    // The newest level belongs to the last bar. With 10 levels and 96 bars, indexes 0 to 85 fall
    // before the array and get the lowest height. Level 0 gives 2.08 units, 0.5 gives 14.04 and 1
    // the full 26.
    const height = BAR_HEIGHT * (LOWEST + (1 - LOWEST) * (levels[levels.length - count + index] ?? 0));
    // Centred vertically. A stroke 2 wide around x = 1 covers 0 to 2, which leaves a gap of 1
    // before the next bar at 3.
    return `M${index * BAR_STEP + 1} ${(BAR_HEIGHT - height) / 2}v${height}`;
  }).join('');
  return (
    <View style={styles.bars} onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}>
      <Svg
        width={uiSize(count * BAR_STEP)}
        height={uiSize(BAR_HEIGHT)}
        viewBox={`0 0 ${count * BAR_STEP} ${BAR_HEIGHT}`}
        aria-hidden
      >
        <Path d={path} stroke={color} strokeWidth={2} />
      </Svg>
    </View>
  );
}

/** 65 seconds are "01:05". */
function clockText(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  // Minutes aren't folded into hours: 3,600,000 ms are "60:00".
  return [Math.floor(seconds / 60), seconds % 60].map(part => String(part).padStart(2, '0')).join(':');
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(5) },
  dot: { width: uiSize(6), height: uiSize(6), borderRadius: uiSize(3) },
  time: { fontSize: uiSize(16), lineHeight: uiSize(21), fontVariant: ['tabular-nums'] },
  small: { fontSize: uiSize(12), lineHeight: uiSize(16) },
  pause: { fontSize: uiSize(9), lineHeight: uiSize(11) },
  bars: { flex: 1, maxWidth: uiSize(288), height: uiSize(28), alignItems: 'flex-end', justifyContent: 'center' },
});
