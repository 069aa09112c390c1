/*
 * Draws the tappable lines of a settings list, each with an icon tile, a title, an optional detail
 * and a chevron. RowGroup supplies the rounded frame and Row a line inside it. A row draws its
 * separator as its own top border without knowing its position, and the group hides the one that
 * would lie at the very top. The row's look is exported, so a line with another control at its end
 * can match the others.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { TutorialHintId } from '@/model/tutorial/tutorial-preference';
import { useTutorialTarget } from '@/screens/shell/tutorial-targets';
import { linkProps } from '@/ui/kit/controls/link-props';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/** Rows in one frame, with a line between any two. */
export function RowGroup({ children }: { children: ReactNode }) {
  return (
    <View style={looks.frame}>
      <View style={looks.rows}>{children}</View>
    </View>
  );
}

/**
 * Title and icon are required because the title also serves as the accessibility label of the
 * whole row.
 */
type RowProps = {
  /** Translated, as `detail`. */
  title: string;
  /**
   * Without it the minimum height falls from uiSize(72) to uiSize(58), and no second text is
   * drawn.
   */
  detail?: string;
  icon: IconName;
  /**
   * Goes through linkProps for a link; otherwise it is set directly beside the button role.
   */
  onPress: () => void;
  /** The beginner's hint that speaks of it. */
  hint?: TutorialHintId;
  /** It leads out of the app. */
  isLink?: boolean;
  isDisabled?: boolean;
  /** Of a row that opens something: whether that is open. */
  isExpanded?: boolean;
};

/** Leads from the settings to somewhere else. */
export function Row({ title, detail, icon, onPress, hint, isLink = false, isDisabled = false, isExpanded }: RowProps) {
  // Called for rows without a hint too, since React needs the same hooks in the same order at each
  // render.
  const target = useTutorialTarget(hint);
  return (
    <Pressable
      ref={target}
      {...(isLink ? linkProps(onPress) : { accessibilityRole: 'button', onPress })}
      accessibilityLabel={title}
      aria-expanded={isExpanded}
      disabled={isDisabled}
      style={({ pressed }) => [rowLooks.row, !detail && styles.low, pressed && rowLooks.pressed]}
    >
      <View style={looks.tile}>
        <Icon name={icon} size={21} color={colors.blue} />
      </View>
      <View style={g.flex}>
        <SectionText style={g.label}>{title}</SectionText>
        {detail && <SectionText style={looks.detail}>{detail}</SectionText>}
      </View>
      <Icon name="chevron" size={17} color={colors.muted} />
    </Pressable>
  );
}

/**
 * The border of 1 is deliberately matched by the margin of -1 in looks.rows, and neither is
 * scaled: change both together, or the first line shows up under the frame.
 */
export const rowLooks = themedStyles(() => ({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    minHeight: uiSize(72),
    paddingHorizontal: uiSize(14),
    paddingVertical: uiSize(10),
    borderTopWidth: 1,
    borderColor: colors.line,
  },
  pressed: { backgroundColor: colors.search },
}));

/**
 * The frame's hidden overflow cuts off the first row's line and keeps the background of a pressed
 * row inside the rounded corners.
 */
const looks = themedStyles(() => ({
  frame: {
    borderWidth: uiSize(1),
    borderRadius: uiSize(20),
    borderColor: colors.line,
    backgroundColor: colors.surface,
    overflow: 'hidden',
  },
  /** The line above the first row lies under the frame. */
  rows: { marginTop: -1 },
  tile: {
    alignItems: 'center',
    justifyContent: 'center',
    width: uiSize(38),
    height: uiSize(38),
    borderRadius: uiSize(12),
    backgroundColor: colors.blueLight,
  },
  detail: { fontSize: uiSize(12), lineHeight: uiSize(17), color: colors.muted },
}));

/**
 * Stands after rowLooks.row in the style list, as the later minHeight wins.
 */
const styles = StyleSheet.create({ low: { minHeight: uiSize(58) } });
