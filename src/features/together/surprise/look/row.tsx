import type { ReactNode } from 'react';
import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { longestWord } from '@/basics/longest-word';
import { choiceProps, pressedProps } from '@/ui/kit/controls/choice-props';
import { SectionText } from '@/ui/kit/text/section-text';
import { RolesLabel } from './cards';
import { RolesArt, RolesSurface } from './pictures';
import { type RolesSkin, useRolesSkin } from './skin';
import type { SurfaceKind } from './surfaces';

type RowVariant = 'audience' | 'task' | 'contact' | 'event';

type RolesRowProps = {
  title: string;
  detail?: string;
  leading?: ReactNode;
  trailing?: ReactNode;
  variant?: RowVariant;
  selected?: boolean;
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
  const skin = useRolesSkin();
  const { id: look, px, line, ink, heading } = skin;
  const isWorkshopAudience = look === 'workshop' && variant === 'audience';
  const surface = surfaceKind(look, variant, selected);
  const { minHeight, gap, side, edge, size, lineHeight } = geometry(skin, variant);
  const isRuled = !surface && look !== 'print' && variant !== 'event';
  // Where a word has no room beside what is at the end of the row, that goes below.
  const isWrapped = variant === 'task';
  const row = [
    styles.row,
    { minHeight: Math.max(44, px(minHeight)), gap: px(gap), paddingHorizontal: px(side), paddingVertical: px(edge) },
    isWrapped && styles.wrapped,
    isRuled && { borderBottomWidth: StyleSheet.hairlineWidth, borderColor: line },
    disabled && styles.faded,
    style,
  ];
  const content = (
    <>
      {surface && <RolesSurface kind={surface} />}
      {leading && <View style={{ marginRight: px(isWorkshopAudience ? 12 : 0) }}>{leading}</View>}
      <View
        style={[
          styles.words,
          { gap: px(look === 'print' ? 1 : 3) },
          isWrapped && { flexBasis: px(Math.min(longestWord(title) * size * LETTER_WIDTH, WIDEST_WORD)) },
        ]}
      >
        <SectionText
          matchIos
          style={{
            color: isWorkshopAudience && selected ? heading : ink,
            fontFamily: look === 'workshop' ? 'serif' : 'sans-serif',
            fontSize: px(size),
            lineHeight: px(lineHeight),
            fontWeight: '700',
          }}
        >
          {title}
        </SectionText>
        {!!detail && <RolesLabel small>{detail}</RolesLabel>}
      </View>
      {isWorkshopAudience ? (
        <RolesArt
          folder="roles-surfaces"
          kind={selected ? 'radio-selected' : 'radio-empty'}
          width={32}
          height={32}
          style={{ marginRight: px(3) }}
        />
      ) : (
        trailing
      )}
    </>
  );
  if (!onPress && !onLongPress) {
    return (
      <View testID={id} style={row}>
        {content}
      </View>
    );
  }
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
const WIDEST_WORD = 200;

function surfaceKind(
  look: RolesSkin['id'],
  variant: RowVariant | undefined,
  selected: boolean,
): SurfaceKind | undefined {
  if (selected) return 'chosen';
  if (look === 'garden' && variant === 'audience') return 'plain';
  if (look === 'print' && variant && variant !== 'event') return 'tile';
  return look === 'theatre' && variant === 'task' ? 'row' : undefined;
}

const audience = {
  workshop: { minHeight: 78, gap: 8, side: 8, edge: 4, size: 21, lineHeight: 25 },
  theatre: { minHeight: 66, gap: 14, side: 12, edge: 4, size: 19, lineHeight: 23 },
  garden: { minHeight: 67, gap: 12, side: 12, edge: 4, size: 19, lineHeight: 23 },
  print: { minHeight: 44, gap: 12, side: 13, edge: 4, size: 18, lineHeight: 23 },
} satisfies Record<RolesSkin['id'], object>;

function geometry({ id }: RolesSkin, variant: RowVariant | undefined) {
  if (variant === 'audience') return audience[id];
  const minHeight = variant === 'contact' ? 59 : variant === 'task' ? 52 : 47;
  return { minHeight, gap: 9, side: 7, edge: 6, size: 17, lineHeight: 22 };
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center' },
  wrapped: { flexWrap: 'wrap', justifyContent: 'flex-end' },
  // A card in a chat is as wide as they need.
  words: { flexGrow: 1, flexShrink: 1 },
  faded: { opacity: 0.55 },
});
