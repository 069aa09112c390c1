import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, type TextStyle, View, type ViewStyle } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import { RolesArt, RolesPaper } from './pictures';
import { useRolesSkin } from './skin';
import type { SurfaceKind } from './surfaces';

type RolesCardProps = { children?: ReactNode; kind?: SurfaceKind; id?: string; style?: StyleProp<ViewStyle> };

export function RolesCard({ children, kind = 'tile', id, style }: RolesCardProps) {
  const { id: look, px } = useRolesSkin();
  const [horizontal, vertical] = look === 'workshop' ? [21, 19] : [15, 12];
  return (
    <View testID={id} style={[{ gap: px(8), paddingHorizontal: px(horizontal), paddingVertical: px(vertical) }, style]}>
      <RolesPaper kind={kind} />
      {children}
    </View>
  );
}

/** A card as high as the page. In the theatre a clip can hold it. */
export function RolesSheet({ children, id, hasClip = false }: { children: ReactNode; id?: string; hasClip?: boolean }) {
  const { id: look, px } = useRolesSkin();
  const isHeld = hasClip && look === 'theatre';
  const space = { gap: px(10), paddingTop: px(22), paddingHorizontal: px(24), paddingBottom: px(19) };
  return (
    <View style={styles.grown}>
      <RolesCard id={id} kind={isHeld ? 'sheet' : 'panel'} style={[styles.grown, space]}>
        {children}
      </RolesCard>
      {isHeld && <MetalClip />}
    </View>
  );
}

export function MetalClip() {
  const { px } = useRolesSkin();
  return (
    <RolesArt
      folder="roles-surfaces"
      kind="metalClip"
      width={46}
      height={51}
      style={[styles.placed, { left: px(29), top: -px(23) }]}
    />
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
  const { id: look, ink, muted, font, px } = useRolesSkin();
  const [size, line] = small ? [15, 19] : bold ? [21, 26] : [17, 22];
  const color = outside && look === 'theatre' ? '#f8ecdf' : small ? muted : ink;
  const face = bold && look !== 'print' ? font : 'sans-serif';
  return (
    <SectionText
      matchIos
      testID={id}
      numberOfLines={lines}
      accessibilityRole={accessibilityRole}
      style={[
        outside && { marginHorizontal: px(look === 'theatre' ? 15 : 6) },
        { color, fontFamily: face, fontSize: px(size), lineHeight: px(line), fontWeight: bold ? '700' : '400' },
        style,
      ]}
    >
      {children}
    </SectionText>
  );
}

const styles = StyleSheet.create({
  grown: { flexGrow: 1 },
  placed: { position: 'absolute' },
});
