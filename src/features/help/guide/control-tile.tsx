/*
 * Draws one numbered control of the guide's diagram as a pressable tile: icon, number badge and
 * title. It holds no state. The caller says which tile is chosen and how much room it has, and
 * learns of a press through onPress. Colours come from looks and the icon's colour, while styles
 * holds what needs no colour. An entry later in a style list wins, so the chosen and pressed looks
 * lie over the plain tile.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { language } from '@/core/i18n/language';
import { pressedProps } from '@/ui/kit/controls/choice-props';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { guideCopy } from './guide-copy';
import type { GuideControl } from './guide-scene';

/** How much of a row a tile has: a part, one of only four, or all of it. */
export type TileRoom = 'part' | 'quarter' | 'whole';

/**
 * The number counts from 1 and is both shown in the badge and read out before the title. The tile
 * trusts the caller to pass the control that belongs to it.
 */
type ControlTileProps = {
  control: GuideControl;
  number: number;
  isChosen: boolean;
  room: TileRoom;
  onPress: () => void;
};

/** A control in the diagram of its scene. */
export function ControlTile({ control, number, isChosen, room, onPress }: ControlTileProps) {
  // Read on each render, so the visible title and the accessibility label have the same language.
  // For number 2 titled “Reply” the label is “2. Reply”, which is the name the tests press.
  const title = guideCopy(control.title, language());
  return (
    <Pressable
      testID={`guide-control-${control.id}`}
      accessibilityRole="button"
      accessibilityLabel={`${number}. ${title}`}
      {...pressedProps(isChosen)}
      onPress={onPress}
      style={({ pressed }) => [
        looks.tile,
        room === 'whole' && styles.wide,
        isChosen && looks.chosenTile,
        pressed && styles.pressed,
      ]}
    >
      <View style={styles.head}>
        <Icon name={control.icon} size={24} color={control.id === 'hangup' ? colors.red : colors.blue} />
        <View style={[looks.badge, isChosen && looks.chosenBadge]}>
          <SectionText style={[looks.number, isChosen && { color: colors.onAccent }]}>{number}</SectionText>
        </View>
      </View>
      <SectionText style={[looks.title, room === 'quarter' && styles.small]}>{title}</SectionText>
    </Pressable>
  );
}

/**
 * Rows wrap by flexBasis, not by minWidth: at a scale of 1, four tiles and three gaps of 5 need 4
 * × 86 + 15 = 359 to stay on one line.
 */
const looks = themedStyles(() => ({
  tile: {
    flexGrow: 1,
    flexShrink: 1,
    flexBasis: uiSize(86),
    minWidth: uiSize(74),
    minHeight: uiSize(74),
    gap: uiSize(6),
    paddingVertical: uiSize(8),
    paddingHorizontal: uiSize(5),
    borderWidth: uiSize(1.5),
    borderColor: colors.line,
    borderRadius: uiSize(14),
    backgroundColor: colors.surface,
  },
  chosenTile: { borderColor: colors.blue, backgroundColor: colors.blueLight },
  badge: {
    minWidth: uiSize(20),
    height: uiSize(20),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(10),
    backgroundColor: colors.background,
  },
  chosenBadge: { backgroundColor: colors.blue },
  number: { fontSize: uiSize(12), lineHeight: uiSize(16), fontWeight: '700', color: colors.muted },
  title: { fontSize: uiSize(13), lineHeight: uiSize(17), fontWeight: '500', color: colors.ink },
}));

/**
 * The 100% basis of wide replaces the 86 of the tile, so it takes a line of its own. A quarter
 * tile differs only in its smaller title, which keeps the line height of 17.
 */
const styles = StyleSheet.create({
  wide: { flexBasis: '100%' },
  small: { fontSize: uiSize(11.5) },
  pressed: { opacity: 0.75 },
  head: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
});
