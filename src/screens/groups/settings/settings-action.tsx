/*
 * Draws one pressable action in either of two shapes: a line with a badge, a label and a chevron,
 * or a tile with the icon above the label. One pair of colours, chosen by `danger`, serves both
 * shapes. The looks that other cards of the settings use are exported from here as well.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

type SettingsActionProps = {
  /** Translated. */
  label: string;
  icon: IconName;
  onPress: () => void;
  /**
   * Stops presses and fades the action for as long as it is set.
   */
  disabled?: boolean;
  danger?: boolean;
  /** A tile. */
  large?: boolean;
};

/** Something that can be done with a group: a line, or a tile. */
export function SettingsAction(props: SettingsActionProps) {
  const { label, icon, onPress, disabled = false, danger = false, large = false } = props;
  const color = danger ? colors.red : colors.blue;
  // In a tile this fills the whole control, in a line only the badge behind the icon.
  const surface = { backgroundColor: danger ? colors.softErrorSurface : colors.blueLight };
  // The label of a tile takes the action's colour in any case. In a line it stays ink unless
  // `danger` is set.
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        large ? [styles.tile, surface] : styles.line,
        (pressed || disabled) && settingsStyles.faded,
      ]}
    >
      {large ? (
        <>
          <Icon name={icon} size={26} color={color} />
          <SectionText numberOfLines={2} style={[styles.tileLabel, { color }]}>
            {label}
          </SectionText>
        </>
      ) : (
        <>
          <View style={[styles.badge, surface]}>
            <Icon name={icon} size={19} color={color} />
          </View>
          <SectionText style={[looks.label, danger && { color }]}>{label}</SectionText>
          <Icon name="chevron" size={18} color={colors.muted} />
        </>
      )}
    </Pressable>
  );
}

/**
 * Styles with a theme colour are made through `themedStyles`; the plain `styles` below hold only
 * sizes and layout.
 */
const looks = themedStyles(() => ({
  label: { flex: 1, fontSize: uiSize(15), lineHeight: uiSize(20), color: colors.ink },
}));

/** What the cards of the settings share. */
export const settingsLooks = themedStyles(() => ({
  card: {
    gap: uiSize(8),
    padding: uiSize(12),
    borderRadius: uiSize(16),
    borderWidth: uiSize(1),
    borderColor: colors.line,
    backgroundColor: colors.surface,
  },
  heading: { flexShrink: 1, fontSize: uiSize(16), lineHeight: uiSize(22), fontWeight: '600', color: colors.ink },
  detail: { fontSize: uiSize(13), lineHeight: uiSize(18), color: colors.muted },
}));

/**
 * Used both while pressed and while disabled, so the two look the same.
 */
export const settingsStyles = StyleSheet.create({ faded: { opacity: 0.5 } });

/**
 * A line is at least 44 high even if `uiSize(44)` gives less, and grows when it gives more. Tiles
 * have `flex: 1`, so those standing in one row share its width equally.
 */
const styles = StyleSheet.create({
  line: { flexDirection: 'row', alignItems: 'center', gap: uiSize(12), minHeight: Math.max(44, uiSize(44)) },
  badge: {
    width: uiSize(34),
    height: uiSize(34),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(11),
  },
  tile: {
    flex: 1,
    minHeight: uiSize(64),
    alignItems: 'center',
    justifyContent: 'center',
    gap: uiSize(4),
    padding: uiSize(8),
    borderRadius: uiSize(16),
  },
  tileLabel: { fontSize: uiSize(13), lineHeight: uiSize(17), textAlign: 'center' },
});
