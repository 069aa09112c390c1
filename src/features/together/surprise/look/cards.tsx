/*
 * Provides the card and the label from which the surprise pages are built. The card lays paper
 * behind its children, and the label turns a few flags into size, font and colour. Both take their
 * colours and measures from the current look.
 */
import type { ReactNode } from 'react';
import { type StyleProp, type TextStyle, View, type ViewStyle } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import type { RoleSurface } from '../../frame/looks/role-dress';
import { RolesPaper } from './pictures';
import { useRolesLook } from './roles-look';

type RolesCardProps = { children?: ReactNode; kind?: RoleSurface; id?: string; style?: StyleProp<ViewStyle> };

/**
 * The paper comes before the children so that it lies behind them. The style of the caller comes
 * last and can override the padding.
 */
export function RolesCard({ children, kind = 'tile', id, style }: RolesCardProps) {
  const { card, px } = useRolesLook();
  return (
    <View testID={id} style={[{ gap: px(8), paddingHorizontal: px(card.side), paddingVertical: px(card.edge) }, style]}>
      <RolesPaper kind={kind} />
      {children}
    </View>
  );
}

type RolesLabelProps = {
  children: ReactNode;
  small?: boolean;
  bold?: boolean;
  /** The most that it takes. */
  lines?: number;
  /** It stands on the page, and not on a card. */
  outside?: boolean;
  id?: string;
  accessibilityRole?: 'header' | 'alert';
  style?: StyleProp<TextStyle>;
};

export function RolesLabel({
  children,
  small = false,
  bold = false,
  outside = false,
  lines,
  id,
  accessibilityRole,
  style,
}: RolesLabelProps) {
  const { ink, muted, pageInk, label, px } = useRolesLook();
  // `small` is asked first. With both flags the text is 15 on a line of 19, yet keeps the bold
  // weight and the caption font.
  const [size, line] = small ? [15, 19] : bold ? [21, 26] : [17, 22];
  // On the page itself `pageInk` wins even for small text. If the look has none, the colours of a
  // card apply there too.
  const color = (outside && pageInk) || (small ? muted : ink);
  const fontFamily = bold ? label.caption : 'sans-serif';
  return (
    <SectionText
      matchIos
      testID={id}
      numberOfLines={lines}
      accessibilityRole={accessibilityRole}
      style={[
        outside && { marginHorizontal: px(label.margin) },
        { color, fontFamily, fontSize: px(size), lineHeight: px(line), fontWeight: bold ? '700' : '400' },
        style,
      ]}
    >
      {children}
    </SectionText>
  );
}
