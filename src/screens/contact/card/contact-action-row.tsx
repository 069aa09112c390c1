/*
 * Draws a row of equally wide tiles, each with an icon over a short title. It keeps no state: the
 * caller decides what each tile shows, whether it is selected or disabled, and what a press does.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/**
 * The title is what is seen, the label what a screen reader says. They are separate because the
 * title must fit on one narrow line.
 */
export type ContactTile = {
  icon: IconName;
  /** Translated, as `label`. */
  title: string;
  /** Says what a press does, for those who can't see. */
  label: string;
  /**
   * Left out, it counts as false: the tile can be pressed.
   */
  disabled?: boolean;
  /**
   * Changes the colours and is also told to screen readers.
   */
  selected?: boolean;
  onPress: () => void;
};

/** What can be done with a person at once, side by side. */
export function ContactActionRow({ tiles }: { tiles: readonly ContactTile[] }) {
  // Tiles are keyed by place, so one that changes its icon or title after a press stays the same
  // element. A tile added or removed in front shifts the others to new keys.
  return (
    <View style={styles.row}>
      {tiles.map(({ icon, title, label, disabled = false, selected = false, onPress }, place) => (
        <Pressable
          // biome-ignore lint/suspicious/noArrayIndexKey: its icon changes with what it has done
          key={place}
          accessibilityRole="button"
          accessibilityLabel={label}
          accessibilityState={{ selected }}
          disabled={disabled}
          onPress={onPress}
          style={({ pressed }) => [
            looks.tile,
            selected && looks.selected,
            disabled && styles.disabled,
            pressed && styles.pressed,
          ]}
        >
          <Icon name={icon} size={23} color={colors.blue} />
          <SectionText numberOfLines={1} adjustsFontSizeToFit style={looks.title}>
            {title}
          </SectionText>
        </Pressable>
      ))}
    </View>
  );
}

/**
 * With `flex: 1` and `minWidth: 0` the tiles share the width evenly, however long their titles
 * are; a long title shrinks instead of widening its tile.
 */
const looks = themedStyles(() => ({
  tile: {
    flex: 1,
    minWidth: 0,
    minHeight: uiSize(62),
    alignItems: 'center',
    justifyContent: 'center',
    gap: uiSize(4),
    paddingHorizontal: uiSize(3),
    borderRadius: uiSize(16),
    borderWidth: uiSize(1),
    borderColor: colors.line,
    backgroundColor: colors.surface,
  },
  selected: { borderColor: colors.blue, backgroundColor: colors.blueLight },
  title: { maxWidth: '100%', fontSize: uiSize(11.5), lineHeight: uiSize(15), color: colors.ink },
}));

const styles = StyleSheet.create({
  row: { flexDirection: 'row', gap: uiSize(8), paddingHorizontal: uiSize(16), paddingBottom: uiSize(16) },
  disabled: { opacity: 0.42 },
  pressed: { opacity: 0.7 },
});
