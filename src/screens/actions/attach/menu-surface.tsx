/*
 * Paints the pane behind the attachment menu: a slanting gradient in light or dark shades, with a
 * glow from the upper left corner over it. The pane measures itself first, because the gradient
 * line is worked out from its real width and height, and nothing is drawn until the width is
 * known.
 */
import { useId, useState } from 'react';
import { type LayoutChangeEvent, StyleSheet, View } from 'react-native';
import { Defs, LinearGradient, RadialGradient, Rect, Stop, Svg } from 'react-native-svg';
import type { Size } from '@/basics/fitted-size';
import { themePreference } from '@/ui/theme/theme-preference';
import { colors } from '@/ui/theme/themed-styles';

/**
 * Counted as in CSS, clockwise from straight up. With y growing downwards, 145 degrees makes RUN
 * about (0.57, 0.82).
 */
const ANGLE = (145 * Math.PI) / 180;
/** The way that the colour runs: to the right and down. */
const RUN = { x: Math.sin(ANGLE), y: -Math.cos(ANGLE) };
const SHADES = {
  light: { from: '#fbfdff', fromOpacity: 0.97, to: '#eef4fb', toOpacity: 0.92 },
  dark: { from: '#2a3442', fromOpacity: 0.97, to: '#202833', toOpacity: 0.94 },
};

/** The pane behind the first step of the attachment sheet. It fills its container. */
export function AttachmentMenuSurface() {
  const theme = themePreference();
  const [{ width, height }, setSize] = useState<Size>({ width: 0, height: 0 });
  const measure = ({ nativeEvent }: LayoutChangeEvent) => {
    const { layout } = nativeEvent;
    // Each setSize gets a new object and would render again, so an unchanged size is passed over.
    if (layout.width !== width || layout.height !== height) setSize(layout);
  };
  return (
    <View aria-hidden onLayout={measure} style={[StyleSheet.absoluteFill, styles.pane]}>
      {width > 0 && <Shades width={width} height={height} {...SHADES[theme === 'dark' ? 'dark' : 'light']} />}
    </View>
  );
}

function Shades({ width, height, from, fromOpacity, to, toOpacity }: Size & (typeof SHADES)['light']) {
  // A reference inside a drawing may hold no colon.
  const id = useId().replace(/\W/g, '');
  // Half the length of a CSS gradient line, whose end colours fall exactly on two opposite
  // corners. For 200 by 100 it is (114.7 + 81.9) / 2 = 98.3, so the line runs from about (43.6,
  // -30.5) to (156.4, 130.5), beyond the pane itself.
  const half = (width * RUN.x + height * RUN.y) / 2;
  const line = {
    x1: width / 2 - half * RUN.x,
    y1: height / 2 - half * RUN.y,
    x2: width / 2 + half * RUN.x,
    y2: height / 2 + half * RUN.y,
  };
  return (
    <Svg width="100%" height="100%">
      <Defs>
        <LinearGradient id={`shade-${id}`} gradientUnits="userSpaceOnUse" {...line}>
          <Stop offset={0} stopColor={from} stopOpacity={fromOpacity} />
          <Stop offset={1} stopColor={to} stopOpacity={toOpacity} />
        </LinearGradient>
        <RadialGradient id={`glow-${id}`} cx="0%" cy="0%" r="141.421%">
          <Stop offset={0} stopColor={colors.blueLight} />
          <Stop offset={0.72} stopColor={colors.blueLight} stopOpacity={0} />
        </RadialGradient>
      </Defs>
      <Rect width="100%" height="100%" fill={`url(#shade-${id})`} />
      <Rect width="100%" height="100%" fill={`url(#glow-${id})`} />
    </Svg>
  );
}

const styles = StyleSheet.create({ pane: { pointerEvents: 'none' } });
