/*
 * Draws a framed button that holds either an icon or, when none is given, its label as text. The
 * label is passed to screen readers in both cases, so a button with an icon still has a name.
 */
import { Pressable, StyleSheet } from 'react-native';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/** A button that is seen on any picture. */
export function FramedButton({ label, icon, onPress }: { label: string; icon?: IconName; onPress: () => void }) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      onPress={onPress}
      style={({ pressed }) => [looks.frame, pressed && styles.pressed]}
    >
      {icon ? <Icon name={icon} size={22} color={colors.ink} /> : <SectionText style={looks.text}>{label}</SectionText>}
    </Pressable>
  );
}

/**
 * The colours are read inside a function, which leaves it to themedStyles when to read them; the
 * plain styles below hold no colour.
 */
const looks = themedStyles(() => ({
  frame: {
    minWidth: uiSize(44),
    minHeight: uiSize(44),
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: uiSize(10),
    borderRadius: uiSize(15),
    borderWidth: uiSize(1),
    borderColor: colors.line,
    backgroundColor: colors.surface,
  },
  text: { paddingHorizontal: uiSize(4), fontSize: uiSize(14), fontWeight: '600', color: colors.ink },
}));

const styles = StyleSheet.create({ pressed: { opacity: 0.7 } });
