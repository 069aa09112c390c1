/*
 * Draws a small button that runs `onPress` by way of `useInnerPress`. Whether it may be pressed
 * comes from the `CanOpenTools` context; when it may not, the button stays in place, disabled and
 * at half opacity.
 */
import { useContext } from 'react';
import { StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { useInnerPress } from '@/screens/media/playback/inner-press';
import { PlainPress } from '@/ui/kit/light/plain-press';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import { CanOpenTools } from './tool-message';

/** Leads from words about a place on a photo to that photo. */
export function OpenTool({ onPress }: { onPress: () => void }) {
  // Spread onto the button first, so the role, label and disabled state set there take precedence.
  const press = useInnerPress(onPress);
  const disabled = !useContext(CanOpenTools);
  // Serves as the accessible name without the arrow, which is added only to the visible text; a
  // lookup by name relies on that.
  const label = t('Открыть «Покажи где»');
  return (
    <PlainPress
      {...press}
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={disabled}
      style={[styles.button, { backgroundColor: colors.blueLight }, disabled && styles.faded]}
    >
      <SectionText style={[styles.label, { color: colors.blue }]}>{`${label} ↗`}</SectionText>
    </PlainPress>
  );
}

const styles = StyleSheet.create({
  button: {
    minHeight: chatUiSize(36),
    justifyContent: 'center',
    marginTop: chatUiSize(5),
    paddingHorizontal: chatUiSize(10),
    borderRadius: chatUiSize(11),
  },
  label: { fontSize: chatUiSize(14), fontWeight: '600' },
  faded: { opacity: 0.5 },
});
