/*
 * Turns the progress of a saving status into a label, a percentage and a bar. Label and percentage
 * are worked out by two separate functions from the same report, so each of them has to cope with
 * a missing one. While no percentage can be given, the label alone is shown and read out.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { AttachmentProgress } from '@/core/storage/media/attachment-jobs';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

type Saving = {
  /** Nothing before the first report. */
  progress: AttachmentProgress | undefined;
  fontScale: number;
};

/** How far a status has been saved. */
export function StorySaveStatus({ progress, fontScale }: Saving) {
  const label = storySaveLabel(progress);
  const percent = storySavePercent(progress);
  // The test is for undefined, not for a falsy value, since 0 percent is known and draws an empty
  // bar.
  const isKnown = percent !== undefined;
  const text = { fontSize: uiSize(12 * fontScale), color: colors.muted };
  return (
    <View
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      aria-valuetext={isKnown ? undefined : label}
      style={styles.status}
    >
      <View style={styles.words}>
        <SectionText style={[styles.label, text]}>{label}</SectionText>
        {isKnown && <SectionText style={[styles.percent, text]}>{percent}%</SectionText>}
      </View>
      {isKnown && (
        <View style={[styles.track, { backgroundColor: colors.blueLight }]}>
          <View style={[styles.track, { width: `${percent}%`, backgroundColor: colors.blue }]} />
        </View>
      )}
    </View>
  );
}

export function storySaveLabel(progress: AttachmentProgress | undefined): string {
  // No report and the 'preparing' phase look alike, so the first report changes nothing on screen.
  if (!progress || progress.phase === 'preparing') return t('Подготовка…');
  return progress.phase === 'committing' ? t('Завершаем сохранение…') : t('Сохраняем…');
}

/** Nothing while it can't be known. That all has left isn't all: the server has the last word. */
export function storySavePercent(progress: AttachmentProgress | undefined): number | undefined {
  // A total of 0 or none also ends here, which keeps the division below from giving NaN or
  // Infinity.
  if (!progress?.totalBytes || progress.phase === 'preparing') return undefined;
  const { phase, completedBytes, totalBytes } = progress;
  // 5 of 8 bytes are 62.5 and show as 62; 8 of 8 would be 100 and are held at 99. While
  // committing, the bytes no longer matter.
  return phase === 'committing' ? 99 : Math.min(99, Math.floor((100 * completedBytes) / totalBytes));
}

const styles = StyleSheet.create({
  status: { gap: uiSize(4) },
  words: { flexDirection: 'row', justifyContent: 'space-between', gap: uiSize(6) },
  label: { flexShrink: 1 },
  percent: { fontVariant: ['tabular-nums'] },
  track: { height: uiSize(3), borderRadius: uiSize(2), overflow: 'hidden' },
});
