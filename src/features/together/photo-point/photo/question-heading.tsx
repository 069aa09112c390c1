/*
 * Draws the heading above the question field, with the number of the point if there is one. The
 * look chooses between a single line of text and a row with icons.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointIcon } from '../look/icon';

/** Above the field where people write about a point. */
export function PhotoPointQuestionHeading({ label, number }: { label: string; number?: number | undefined }) {
  const { talk, ink, accent, titleFont } = usePhotoPointLook();
  // 3 gives "№3"; without a number the empty text makes both forms leave that part out.
  const named = number === undefined ? '' : t('№{0}', [number]);
  // `trim` removes the space that joining leaves behind the label when there is no number.
  if (!talk.hasIcons) {
    return (
      <SectionText accessibilityRole="header" style={[styles.plain, { color: ink, fontFamily: titleFont }]}>
        {[label, named].join(' ').trim()}
      </SectionText>
    );
  }
  // The dot only separates label and number, so the two appear or vanish together.
  return (
    <View style={styles.row}>
      <PhotoPointIcon name="chat" color={accent} />
      <SectionText accessibilityRole="header" style={[styles.label, { color: ink }]}>
        {label}
      </SectionText>
      {named !== '' && (
        <>
          <PhotoPointIcon name="dot" size={16} />
          <SectionText style={[styles.label, { color: ink }]}>{named}</SectionText>
        </>
      )}
    </View>
  );
}

/**
 * `label` may shrink, so a long text wraps within the row instead of pushing past its end.
 */
const styles = StyleSheet.create({
  plain: { fontSize: uiSize(17), fontWeight: '700' },
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(8) },
  label: { flexShrink: 1, fontSize: uiSize(18), fontWeight: '700' },
});
