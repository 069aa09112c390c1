/*
 * Draws one row of the surprise pages: something in front, a title with a smaller detail under it,
 * and something at the end. `variant` and `selected` decide the measures, through `shapeOf`, and
 * the picture behind the row, while the look in use gives colours, font and gaps. The content is
 * built once and then put into a plain view or, when there is something to press, into a pressable
 * one, so both kinds of row look the same.
 */
import type { ReactNode } from 'react';
import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { longestWord } from '@/basics/longest-word';
import { choiceProps, pressedProps } from '@/ui/kit/controls/choice-props';
import { SectionText } from '@/ui/kit/text/section-text';
import { RolesLabel } from './cards';
import { RolesSurface } from './pictures';
import { type RolesLook, useRolesLook } from './roles-look';

type RowVariant = 'audience' | 'task' | 'contact' | 'event';

type RolesRowProps = {
  title: string;
  detail?: string;
  leading?: ReactNode;
  trailing?: ReactNode;
  variant?: RowVariant;
  selected?: boolean;
  /**
   * Matters only together with a press handler: a row that can't be pressed is a plain view and
   * tells a screen reader nothing about a choice.
   */
  selectionMode?: 'radio' | 'checkbox';
  onPress?: (() => void) | undefined;
  onLongPress?: (() => void) | undefined;
  disabled?: boolean;
  id?: string;
  style?: StyleProp<ViewStyle>;
};

export function RolesRow(props: RolesRowProps) {
  const { title, detail, leading, trailing, variant, selected = false, selectionMode, onPress, onLongPress } = props;
  const { disabled = false, id, style } = props;
  const look = useRolesLook();
  const { px, line, row: dress } = look;
  const isEvent = variant === 'event';
  // Being chosen wins over the variant, even for an event. A row that is not chosen gets the
  // surface of its variant, and none when it is an event or has no variant.
  const surface = selected ? 'chosen' : variant && !isEvent ? dress.surfaces[variant] : undefined;
  const { height, gap, side, edge, size, line: lineHeight, indent, ink } = shapeOf(variant, selected, look);
  // The line below a row stands in for a surface, so a row never has both.
  const isRuled = dress.isRuled && !surface && !isEvent;
  // Where a word has no room beside what is at the end of the row, that goes below.
  const isWrapped = variant === 'task';
  // The 44 is compared after `px`: if the 52 units of a task come out as 40, the row is still 44
  // high and easy to hit. `style` comes last so that a caller can override what is set before it.
  const row = [
    styles.row,
    { minHeight: Math.max(44, px(height)), gap: px(gap), paddingHorizontal: px(side), paddingVertical: px(edge) },
    isWrapped && styles.wrapped,
    isRuled && { borderBottomWidth: StyleSheet.hairlineWidth, borderColor: line },
    disabled && styles.faded,
    style,
  ];
  const content = (
    <>
      {surface && <RolesSurface kind={surface} />}
      {/* It keeps its gap where the look has no picture. */}
      {leading && <View>{leading}</View>}
      <View
        style={[
          styles.words,
          { gap: px(dress.gap), marginLeft: px(indent) },
          isWrapped && { flexBasis: px(Math.min(longestWord(title) * size * LETTER_WIDTH, WIDEST_WORD)) },
        ]}
      >
        <SectionText
          matchIos
          style={{
            color: ink,
            fontFamily: dress.font,
            fontSize: px(size),
            lineHeight: px(lineHeight),
            fontWeight: '700',
          }}
        >
          {title}
        </SectionText>
        {!!detail && <RolesLabel small>{detail}</RolesLabel>}
      </View>
      {trailing}
    </>
  );
  // A disabled row without handlers is still faded, since that is part of `row`.
  if (!onPress && !onLongPress) {
    return (
      <View testID={id} style={row}>
        {content}
      </View>
    );
  }
  // With a `selectionMode` an unselected row says so, as `choiceProps` gets false. A plain button
  // passes undefined instead, so that it isn't announced as a switch that is off. The label leaves
  // out an empty detail, which would otherwise end it with a comma.
  return (
    <Pressable
      testID={id}
      {...(selectionMode
        ? choiceProps(selectionMode, selected)
        : { accessibilityRole: 'button', ...pressedProps(selected || undefined) })}
      accessibilityLabel={[title, detail].filter(Boolean).join(', ')}
      disabled={disabled}
      onPress={onPress}
      onLongPress={onLongPress}
      style={row}
    >
      {content}
    </Pressable>
  );
}

/** For its size, in the widest fonts. */
const LETTER_WIDTH = 0.72;
/**
 * Upper limit, before `px`, of the width that a task title asks for before the end of the row
 * wraps. At size 17 a longest word of 10 letters asks for 10 × 17 × 0.72 = 122.4; one of 20
 * letters would ask for 244.8 and is held at 200.
 */
const WIDEST_WORD = 200;

/**
 * Measures in units that still have to go through `px`. For an audience they come from the look,
 * but `edge` stands after the spread and so is 4 whatever the look says. Its ink changes when
 * chosen only if the look has a `chosenInk`.
 */
function shapeOf(variant: RowVariant | undefined, isSelected: boolean, { ink, row: { audience } }: RolesLook) {
  if (variant === 'audience') {
    return { indent: 0, ...audience, edge: 4, ink: (isSelected && audience.chosenInk) || ink };
  }
  // Events and rows without a variant share the 47.
  const height = variant === 'contact' ? 59 : variant === 'task' ? 52 : 47;
  return { height, gap: 9, side: 7, edge: 6, size: 17, line: 22, indent: 0, ink };
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center' },
  wrapped: { flexWrap: 'wrap', justifyContent: 'flex-end' },
  // A card in a chat is as wide as they need.
  words: { flexGrow: 1, flexShrink: 1 },
  faded: { opacity: 0.55 },
});
