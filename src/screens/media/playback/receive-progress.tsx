/*
 * Draws a progress bar with a text for media that is being fetched. It subscribes to a store of
 * progress outside React and reads the current value from there, then derives one percentage that
 * feeds the bar, the text and the accessibility values. Without a known percentage the bar is
 * empty and the text ends in dots.
 */
import { useCallback, useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import {
  type MediaReceiveReference,
  observeMediaReceiveProgress,
  readMediaReceiveProgress,
} from '@/core/storage/media/receive-progress';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

type MediaReceiveProgressProps = {
  /** The chat that fetches the media. */
  source: object | undefined;
  message: MediaReceiveReference;
  /** For use over a picture. */
  light?: boolean;
  /** A video that its sender may still be encoding. */
  streaming?: boolean;
  /** There is room for a number, not for words. */
  isTile?: boolean;
  /** Shows nothing unless the media is being fetched right now. */
  trackedOnly?: boolean;
};

const nothing = () => {};

/** How far the media of a message has come. */
export function MediaReceiveProgress({
  source,
  message: { from, author, id },
  light = false,
  streaming = false,
  isTile = false,
  trackedOnly = false,
}: MediaReceiveProgressProps) {
  // Depends on the parts of the message rather than the object, so a parent that passes an equal
  // but new object causes no new subscription.
  const watch = useCallback(
    (changed: () => void) =>
      observeMediaReceiveProgress(source, { from, id, ...(author && { author }) }, changed, nothing),
    [source, from, author, id],
  );
  const read = () => readMediaReceiveProgress(source, { from, id, ...(author && { author }) });
  const progress = useSyncExternalStore(watch, read);
  // A finished or failed fetch counts as not running, just like one without any record.
  const isRunning = !!progress && progress.phase !== 'complete' && progress.phase !== 'failed';
  // Stands after the hooks, which must run in the same order on each render.
  if (trackedOnly && !isRunning) return null;

  // A record decides by its phase; `streaming` only matters while there is none.
  const isWaiting = progress ? progress.phase === 'waiting' : streaming;
  // A total that is missing or 0 gives no percentage, so no number is claimed before the size is
  // known.
  const percent = isWaiting || !progress?.total ? undefined : progress.percent;
  const label = t(isWaiting ? 'Ожидаем первые данные видео…' : 'Загрузка');
  // At 40 percent this reads "Загрузка 40%", and a tile shows just "40%". The full text still
  // reaches screen readers through `aria-valuetext`.
  const text = isWaiting ? label : percent === undefined ? `${label}…` : `${label} ${percent}%`;
  const share = percent === undefined ? '…' : `${percent}%`;
  return (
    <View
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      aria-valuetext={text}
      style={[styles.line, light && styles.plate]}
    >
      <SectionText style={[styles.text, { color: light ? '#ffffff' : colors.blue }]}>
        {isTile ? share : text}
      </SectionText>
      <View style={[styles.track, { backgroundColor: light ? '#ffffff40' : colors.blueLight }]}>
        <View style={[styles.bar, { width: `${percent ?? 0}%`, backgroundColor: light ? '#ffffff' : colors.blue }]} />
      </View>
    </View>
  );
}

/**
 * `pointerEvents: 'none'` lets touches through to what lies beneath, so the bar doesn't block
 * presses on a picture.
 */
const styles = StyleSheet.create({
  line: { width: chatUiSize(160), maxWidth: '100%', gap: chatUiSize(3), pointerEvents: 'none' },
  plate: {
    paddingHorizontal: chatUiSize(8),
    paddingVertical: chatUiSize(5),
    borderRadius: chatUiSize(9),
    backgroundColor: '#00000073',
  },
  text: { fontSize: chatUiSize(12), textAlign: 'center' },
  track: { height: 5, borderRadius: 3, overflow: 'hidden' },
  bar: { height: 5, borderRadius: 3 },
});
