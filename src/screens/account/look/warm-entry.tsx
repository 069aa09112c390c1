/*
 * The decorated frame for the pages on which people connect, and its parts for use elsewhere.
 * `WarmContactEntry` stacks the plane, the page's content, the brand header and the wave, and
 * hands the theme's colours to the plane and the wave. The section heading stands apart from the
 * frame. Colours that follow the theme are kept in `looks`, plain layout in `styles`.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { Path, Svg } from 'react-native-svg';
import { TogetherBrandHeader } from '@/ui/kit/brand/brand-footer';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { contactEntryStyles, useContactEntryTheme } from './entry-look';

/** The frame's inner margin, which the wave at its lower edge takes back. */
const MARGIN = uiSize(16);

/** The frame of the pages on which people connect. */
export function WarmContactEntry({ children }: { children?: ReactNode }) {
  const { blue, blueLight, line } = useContactEntryTheme();
  return (
    <View testID="warm-contact-entry" style={[contactEntryStyles.surface, styles.frame]}>
      <RegistrationFlourish color={blue} />
      {children}
      <TogetherBrandHeader />
      <RegistrationWave colors={[blueLight, line]} />
    </View>
  );
}

/** A paper plane in the upper corner of a frame. */
export function RegistrationFlourish({ color = colors.blue }: { color?: string }) {
  // Placed absolutely, so it takes no room from the content, and it lets touches through to what
  // lies under it.
  return (
    <View style={styles.flourish}>
      <Icon name="send" size={31} color={color} />
    </View>
  );
}

/** Two waves, the one in front last, along the lower edge of a frame with the usual margin. */
export function RegistrationWave({ colors: given }: { colors?: readonly [string, string] }) {
  // Without given colours the front wave takes the page's background, at 0.8 opacity, so the back
  // one shows through a little.
  const [back, front] = given ?? [colors.blueLight, colors.background];
  // The drawing is 400 by 28 units and is stretched to any width without keeping its proportions.
  // Both paths close along the bottom at 28, which leaves no gap below them. It is hidden from
  // screen readers, as it says nothing.
  return (
    <View style={styles.wave} importantForAccessibility="no-hide-descendants" accessibilityElementsHidden aria-hidden>
      <Svg width="100%" height="100%" viewBox="0 0 400 28" preserveAspectRatio="none">
        <Path d="M0 10C34 3 62 4 98 10S168 18 206 12 268 2 306 7 368 9 400 0V28H0Z" fill={back} />
        <Path d="M0 28C70 15 128 14 192 19S322 22 400 3V28Z" fill={front} fillOpacity={0.8} />
      </Svg>
    </View>
  );
}

/** Heads a section of the registration's forms. */
export function RegistrationSection({ title, icon }: { title: string; icon: IconName }) {
  useContactEntryTheme();
  return (
    <View style={styles.section}>
      <View style={[styles.pill, looks.pill]}>
        <Icon name={icon} size={17} color={colors.blue} />
        <SectionText matchIos accessibilityRole="header" style={looks.title}>
          {title}
        </SectionText>
      </View>
      <View style={[styles.rule, looks.rule]} />
    </View>
  );
}

const looks = themedStyles(() => ({
  pill: { backgroundColor: colors.blueLight },
  title: { flexShrink: 1, fontSize: uiSize(14), lineHeight: uiSize(19), fontWeight: '600', color: colors.ink },
  rule: { backgroundColor: colors.line },
}));

/**
 * The wave's negative margins cancel a padding of exactly `MARGIN`: in a frame with less it sticks
 * out, with more it stops short of the edge. In a section the pill may shrink and its title wrap,
 * while the rule takes the remaining width and keeps at least 10 units.
 */
const styles = StyleSheet.create({
  frame: { flexGrow: 1, flexShrink: 0 },
  flourish: {
    position: 'absolute',
    right: uiSize(16),
    top: uiSize(15),
    opacity: 0.65,
    transform: [{ rotate: '-12deg' }],
    pointerEvents: 'none',
  },
  wave: {
    height: uiSize(28),
    marginHorizontal: -MARGIN,
    marginBottom: -MARGIN,
    overflow: 'hidden',
    pointerEvents: 'none',
  },
  section: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10) },
  pill: {
    flexDirection: 'row',
    alignItems: 'center',
    flexShrink: 1,
    gap: uiSize(7),
    paddingHorizontal: uiSize(11),
    paddingVertical: uiSize(6),
    borderRadius: uiSize(15),
  },
  rule: { flex: 1, height: 1, minWidth: uiSize(10) },
});
