/*
 * Draws the held object as an SVG, in one of several shapes and in colours for the dark or the
 * light theme. The component picks the colours, defines a gradient from two of them and passes
 * both to the drawing for the shape, which uses the gradient as its main fill. All coordinates
 * belong to a box of 200 by 200, whatever the size on screen.
 */
import { type ReactNode, useId } from 'react';
import { Circle, Defs, Ellipse, G, LinearGradient, Path, Stop, Svg } from 'react-native-svg';
import type { HoldShape } from '@/model/activities/hold';
import { memo } from '@/ui/theme/look';
import { socialColors } from '@/ui/theme/social-colors';
import { themePreference } from '@/ui/theme/theme-preference';

/**
 * The gradient runs from paper to end, except for the sun, which has its own pair; end also fills
 * the folds of the other shapes.
 */
type Ink = { outline: string; accent: string; paper: string; end: string; sun: [light: string, deep: string] };

/**
 * Functions rather than finished elements, since colours and gradient id are known only at render.
 * The mapped type requires a drawing for each HoldShape.
 */
const DRAWINGS: { readonly [shape in HoldShape]: (ink: Ink, fill: string) => ReactNode } = {
  // The fold at the corner is a path of its own, laid over the cut edge from 132,30 to 154,52.
  paper: ({ outline, accent, end }, fill) => (
    <G transform="rotate(-4 100 95)">
      <Path d="M48 30H132L154 52V158H48Z" fill={fill} stroke={outline} strokeWidth={2} strokeLinejoin="round" />
      <Path d="M132 30V52H154Z" fill={end} stroke={outline} strokeWidth={2} strokeLinejoin="round" />
      <Path d="M48 92 154 98M101 30 98 158" fill="none" stroke={outline} strokeWidth={1} opacity={0.45} />
      <Path
        d="M64 62Q74 57 84 62T104 62M64 76Q76 71 88 76T112 76M64 112Q73 108 82 112"
        fill="none"
        stroke={accent}
        strokeWidth={2.4}
        strokeLinecap="round"
      />
      <Path
        d="M128 140C118 132 113 127 116 121C119 116 126 118 128 123C130 118 137 116 140 121C143 127 138 132 128 140Z"
        fill={accent}
      />
    </G>
  ),
  // The order matters: the outline's fill lies at the bottom, the shaded facets cover it, and the
  // crease lines come last so that they stay visible.
  crumpled: ({ outline, end }, fill) => (
    <>
      <Path
        d="M70 48 104 38 134 50 154 80 150 114 130 142 98 152 66 140 46 110 50 74Z"
        fill={fill}
        stroke={outline}
        strokeWidth={2}
        strokeLinejoin="round"
      />
      <Path d="M104 62 118 88 136 98 114 112 100 134 86 110 64 100 84 86Z" fill={end} />
      <Path
        d="M104 38V62L70 48 84 86 50 74 64 100 46 110 86 110 66 140 100 134 98 152M100 134 130 142 114 112 150 114 136 98 154 80 118 88 134 50 104 62"
        fill="none"
        stroke={outline}
        strokeWidth={1.2}
        strokeLinejoin="round"
      />
    </>
  ),
  // Painted from back to front: a faint halo, the rays, the disc over their middle, then the face.
  // The rays share the disc's centre at 100,95, which star has built in.
  sun: ({ sun: [light, deep] }, fill) => (
    <>
      <Circle cx={100} cy={95} r={76} fill={light} opacity={0.18} />
      <Path d={star(11, 66, 45)} fill={fill} stroke={deep} strokeWidth={2} strokeLinejoin="round" />
      <Circle cx={100} cy={95} r={34} fill={light} stroke={deep} strokeWidth={1.5} />
      <Path d="M100 61V129M66 95H134M76 71 124 119M124 71 76 119" stroke={deep} strokeWidth={0.8} opacity={0.35} />
      <Path
        d="M89 85V92M111 85V92M87 103Q100 115 113 103"
        fill="none"
        stroke="#80552d"
        strokeWidth={3}
        strokeLinecap="round"
      />
    </>
  ),
};

/** The object itself, for the eye alone. */
export const HoldObjectArt = memo(function HoldObjectArt({ shape, size }: { shape: HoldShape; size: number }) {
  const isDark = themePreference() === 'dark';
  // A reference inside a drawing may hold no colon.
  const id = `hold-${useId().replace(/\W/g, '')}`;
  const ink: Ink = {
    outline: isDark ? '#b9b3aa' : '#c6b6a0',
    accent: socialColors.accent,
    paper: socialColors.paper,
    end: isDark ? '#435160' : '#eee3d2',
    sun: isDark ? ['#ebc476', '#ca923e'] : ['#ffe8a4', '#edb15b'],
  };
  // Both paper shapes use the same two colours.
  const [from, to] = shape === 'sun' ? ink.sun : [ink.paper, ink.end];
  // The gradient's id has to differ between cards, because on the web url(#…) is looked up in the
  // whole document and would find another card's gradient.
  return (
    <Svg width={size} height={size} viewBox="0 0 200 200" aria-hidden>
      <Defs>
        <LinearGradient id={id} x1="0%" y1="0%" x2="100%" y2="100%">
          <Stop offset={0} stopColor={from} />
          <Stop offset={1} stopColor={to} />
        </LinearGradient>
      </Defs>
      <Ellipse cx={100} cy={176} rx={shape === 'crumpled' ? 44 : 58} ry={8} fill={ink.accent} opacity={0.09} />
      {DRAWINGS[shape](ink, `url(#${id})`)}
    </Svg>
  );
});

/**
 * Gives a closed path whose corners lie in turn on the outer and the inner radius, around 100,95.
 */
function star(rays: number, outer: number, inner: number): string {
  // Two corners for each ray: 11 rays make 22 points.
  const points = Array.from({ length: 2 * rays }, (_, index) => {
    // A quarter turn is taken off so that the first ray points straight up, as y grows downwards.
    // For star(11, 66, 45), index 0 gives "100.0 29.0" and index 1, about 16.4° further, "112.7
    // 51.8".
    const angle = (Math.PI * index) / rays - Math.PI / 2;
    const radius = index % 2 ? inner : outer;
    return `${(100 + radius * Math.cos(angle)).toFixed(1)} ${(95 + radius * Math.sin(angle)).toFixed(1)}`;
  });
  return `M${points.join('L')}Z`;
}
