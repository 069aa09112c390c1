/*
 * Shows short centred lines of text in the look's colours; both kinds take Russian words and
 * translate them here, so callers pass them untranslated.
 */
import { StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from '../look/appearance';

/** What went wrong, in Russian. */
export function PhotoPointError({ id, text }: { id: string; text: string }) {
  const { alarm } = usePhotoPointLook();
  // An empty text means that nothing went wrong, so callers can render this without a check of
  // their own.
  if (!text) return null;
  return (
    <SectionText testID={id} accessibilityRole="alert" style={[styles.text, { color: alarm }]}>
      {t(text)}
    </SectionText>
  );
}

/** What goes on, or what can be done. */
export function PhotoPointNote({ id, text }: { id?: string; text: string }) {
  const { muted } = usePhotoPointLook();
  return (
    <SectionText testID={id} aria-live="polite" style={[styles.text, { color: muted }]}>
      {t(text)}
    </SectionText>
  );
}

const styles = StyleSheet.create({ text: { paddingHorizontal: uiSize(4), fontSize: uiSize(15), textAlign: 'center' } });
