/*
 * Draws one of several small scenes as SVG, picked by `kind`. The component reads the palette,
 * makes pens bound to its ink and paper, and hands both to the scene, which gives back shapes for
 * a square of 180 units. Later shapes cover earlier ones, so the order within a scene is part of
 * the drawing.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { Circle, Ellipse, G, Path, Rect, Svg } from 'react-native-svg';
import type { ExperimentTool } from '@/model/activities/experiment/packet';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { type WarmPalette, warmTogetherPalette } from '@/ui/theme/warm-palette';

/**
 * The table of scenes is typed by this `kind`, so a tool added to `ExperimentTool` does not
 * compile until it has a drawing.
 */
type TogetherWarmArtProps = { kind: ExperimentTool | 'point'; size?: number };

/** A small drawing of what people do together, in the colours of the theme. */
export function TogetherWarmArt({ kind, size = 120 }: TogetherWarmArtProps) {
  const palette = warmTogetherPalette();
  // Only the outer side changes with the size; the scenes keep their 180 units. At a side of 120 a
  // unit is two thirds of a point, and the outline of 2.4 comes out 1.6 wide.
  const side = uiSize(size);
  // Hidden from screen readers with all it holds, so what it shows has to be said in words
  // elsewhere. The soft blob and the faint shadow go first, to lie behind the scene.
  return (
    <View
      aria-hidden
      importantForAccessibility="no-hide-descendants"
      style={[styles.art, { width: side, height: side }]}
    >
      <Svg width={side} height={side} viewBox="0 0 180 180">
        <Path
          d="M20 82C7 42 40 14 80 22c41-23 91 11 80 54 28 42-7 87-52 77-45 22-89-13-88-45-9-7-12-17 0-26Z"
          fill={palette.accentSoft}
          opacity={palette.dark ? 0.5 : 0.72}
        />
        <Ellipse cx={90} cy={154} rx={61} ry={4} fill={palette.ink} opacity={0.05} />
        {scenes[kind](palette, pensOf(palette))}
      </Svg>
    </View>
  );
}

type Pens = ReturnType<typeof pensOf>;

/**
 * Made anew for each render, as the strokes carry the ink of the palette in use.
 */
function pensOf({ ink, paper }: WarmPalette) {
  const outline = { stroke: ink, strokeWidth: 2.4, strokeLinecap: 'round', strokeLinejoin: 'round' } as const;
  // `strokeWidth` stands after the spread so that the given width wins. Without `fill="none"` SVG
  // would fill the open curve with black.
  const line = (d: string, width = 2.4) => <Path d={d} fill="none" {...outline} strokeWidth={width} />;
  return {
    outline,
    line,
    shape: (d: string, fill: string) => <Path d={d} fill={fill} {...outline} />,
    // The point given is the middle between the eyes: `face(121, 112)` has eyes at 116 and 126,
    // and a mouth from 118 to 124 at height 118. Without `isSmiling` the curve is only flatter,
    // not turned down.
    face: (x: number, y: number, isSmiling = true) => (
      <>
        <Circle cx={x - 5} cy={y} r={1.4} fill={ink} />
        <Circle cx={x + 5} cy={y} r={1.4} fill={ink} />
        {line(`M${x - 3} ${y + 6}q3 ${isSmiling ? 5 : 3} 6 0`, 1.7)}
      </>
    ),
    // Drawn around zero and moved before it is scaled, so the scale leaves its place alone.
    // `star(146, 46, mint, 0.8)` stays centred there and reaches 6.4 units instead of 8; its
    // stroke thins as well.
    star: (x: number, y: number, fill: string, scale = 1) => (
      <G transform={`translate(${x} ${y}) scale(${scale})`}>
        <Path d="M0-8 2-2 8 0 2 2 0 8-2 2-8 0-2-2Z" fill={fill} stroke={ink} strokeWidth={1.2} />
      </G>
    ),
    diamond: (x: number, y: number, fill: string, scale = 1) => (
      <G transform={`translate(${x} ${y}) scale(${scale})`}>
        <Path d="M0-13 12 0 0 13-12 0Z" fill={fill} {...outline} />
      </G>
    ),
    // Zero is the middle of the card, and `content` is placed from there and turns with it. A
    // negative angle leans the card to the left. The strip of paper at the top sticks out 2 units
    // above the edge; `content` is painted after it.
    card: (x: number, y: number, fill: string, angle: number, content: ReactNode) => (
      <G transform={`translate(${x} ${y}) rotate(${angle})`}>
        <Rect x={-31} y={-38} width={62} height={76} rx={9} fill={fill} {...outline} />
        <Path d="M-10-40h20l-3 11H-8Z" fill={paper} stroke={ink} strokeWidth={1.4} opacity={0.9} />
        {content}
      </G>
    ),
  };
}

/** In a square of 180 units. */
const scenes: { readonly [kind in TogetherWarmArtProps['kind']]: (palette: WarmPalette, pens: Pens) => ReactNode } = {
  // The rim of the cup comes after its body, to cover the straight upper edge at 92.
  things: ({ honey, paper, peach, rose, mint, ink }, { card, outline, line, shape, face, star }) => (
    <>
      {card(
        66,
        82,
        honey,
        -10,
        <>
          <Rect x={-20} y={-20} width={40} height={40} rx={5} fill={paper} />
          <Path d="M-14-14h10v10h-10zM4-14h10v10H4zM-14 4h10v10h-10zM4 4h6v6H4z" fill={ink} />
          {line('M-10 28h20', 2)}
        </>,
      )}
      {shape('M98 92h46v30q0 16-16 16h-14q-16 0-16-16Z', peach)}
      <Ellipse cx={121} cy={92} rx={23} ry={6} fill={paper} {...outline} />
      {line('M144 100q16 0 14 13-2 12-15 10')}
      {face(121, 112)}
      {line('M112 78q-5-6 0-12t0-12M128 78q-5-6 0-12t0-12', 2)}
      {star(40, 36, rose)}
      {star(146, 46, mint, 0.8)}
    </>
  ),
  // Box, lid, ribbon and face share one turn, so they stay together; the diamond and the stars
  // outside the group stand upright. The lid reaches 5 units past the box on either side.
  surprise: ({ rose, peach, honey, mint }, { outline, line, shape, face, diamond, star }) => (
    <>
      <G transform="rotate(-7 87 104)">
        <Rect x={40} y={76} width={92} height={62} rx={12} fill={rose} {...outline} />
        <Rect x={35} y={66} width={102} height={24} rx={7} fill={peach} {...outline} />
        {shape('M77 68h18v70H77Z', honey)}
        {line('M84 65q-44-9-27-26 15-14 29 25 8-41 27-27 19 15-26 28')}
        {face(62, 112, false)}
      </G>
      {diamond(140, 49, mint)}
      {line('m32 40 6 6m3-16 2 8m-17 19 8-1', 2)}
      {star(132, 126, honey, 0.65)}
    </>
  ),
  // The circle and its face are placed from the group's own zero: with the group at 116 45,
  // `face(0, -2)` puts the eyes at 111 and 121, at height 43.
  help: ({ peach, mint, rose, honey, lilac }, { outline, line, shape, face, diamond, star }) => (
    <>
      {shape('M26 104q18-20 34-2l19 12 23-16q17-13 30 0l20 16-17 29-32-10-26 11-35-13Z', peach)}
      {line('M61 102l16 10q8 7 15-2l10-12M77 112l10 9q10 8 17-2')}
      {shape('m26 102 13-3 12 34-10 6m98-38-13-2-12 33 13 7', mint)}
      {diamond(65, 49, rose, 1.3)}
      <G transform="translate(116 45)">
        <Circle r={18} fill={honey} {...outline} />
        {face(0, -2)}
      </G>
      {star(92, 80, lilac, 0.5)}
    </>
  ),
  // Two cards lean apart by the same 9 degrees. The right one is painted later, so it lies on top
  // where their edges meet.
  worlds: ({ paper, sky, honey, mint, lilac, peach, rose }, { card, line, star }) => (
    <>
      {card(
        62,
        84,
        paper,
        -9,
        <>
          <Rect x={-23} y={-24} width={46} height={38} rx={4} fill={sky} />
          <Circle cx={9} cy={-12} r={6} fill={honey} />
          <Path d="M-23 8q12-18 23-4 10-12 23-2v8q0 4-4 4h-38q-4 0-4-4Z" fill={mint} />
          {line('M-14 25h28', 2)}
        </>,
      )}
      {card(
        118,
        90,
        paper,
        9,
        <>
          <Rect x={-23} y={-24} width={46} height={38} rx={4} fill={lilac} />
          <Path d="M4-19a9 9 0 1 0 9 13A11 11 0 0 1 4-19" fill={honey} />
          <Path d="M-23 4q8-7 15 0t15 0 16 0v6q0 4-4 4h-38q-4 0-4-4Z" fill={peach} />
          {line('M-14 25h28', 2)}
        </>,
      )}
      {star(90, 32, rose)}
      {line('M76 140q14 10 28 0')}
    </>
  ),
  // The loop is drawn before the body, which hides its ends. The two fold lines at 121 and 136
  // start at corners of the sheet's outline, so they have to move along with it.
  planb: ({ mint, honey, paper, rose, ink }, { outline, line, shape, face, star }) => (
    <>
      <G transform="rotate(-8 70 98)">
        {line('M52 66q0-24 18-24t18 24')}
        <Rect x={34} y={64} width={72} height={72} rx={14} fill={mint} {...outline} />
        {line('M34 88h72')}
        <Rect x={63} y={81} width={14} height={14} rx={4} fill={honey} {...outline} />
        {face(70, 110)}
      </G>
      {shape('M106 78l15-6 15 6 15-6v46l-15 6-15-6-15 6Z', paper)}
      {line('M121 72v46M136 78v46', 1.7)}
      <Circle cx={128} cy={94} r={4} fill={rose} stroke={ink} strokeWidth={1.2} />
      {star(132, 46, honey)}
    </>
  ),
  // The handle ends at 111 86, and the rim painted over that end makes the spoon stand in the pot.
  // `shape` takes no position, so the heart is moved by a group around it.
  cook: ({ peach, paper, honey, mint, rose }, { outline, line, shape, face, star }) => (
    <>
      {line('M131 42l-20 44', 5)}
      <Ellipse cx={134} cy={36} rx={9} ry={12} fill={mint} {...outline} />
      {shape('M40 88h92v26q0 26-26 26H66q-26 0-26-26Z', peach)}
      <Ellipse cx={86} cy={88} rx={46} ry={12} fill={paper} {...outline} />
      <Ellipse cx={86} cy={89} rx={36} ry={7} fill={honey} />
      {line('M40 100q-14 0-12 11t13 9M132 100q14 0 12 11t-13 9')}
      {face(86, 114)}
      {line('M66 68q-5-7 0-13t0-13M86 66q-5-7 0-13t0-13M106 68q-5-7 0-13', 2)}
      <G transform="translate(36 48)">{shape('M0 9q-13-9-9-16 5-6 9 1 4-7 9-1 4 7-9 16Z', rose)}</G>
      {star(148, 74, honey, 0.7)}
    </>
  ),
  // The head of the pin is an arc of radius 24 around 124 70, where the pale circle sits: move one
  // and the other must follow.
  point: ({ paper, sky, honey, mint, rose }, { outline, shape, star }) => (
    <>
      <G transform="rotate(-8 78 92)">
        <Rect x={32} y={52} width={92} height={84} rx={9} fill={paper} {...outline} />
        <Rect x={40} y={60} width={76} height={56} rx={5} fill={sky} />
        <Circle cx={98} cy={74} r={8} fill={honey} />
        <Path d="M40 106q18-26 36-8 16-18 40-2v15q0 5-5 5H45q-5 0-5-5Z" fill={mint} />
      </G>
      {shape('M124 112c-20-24-24-32-24-42a24 24 0 0 1 48 0c0 10-4 18-24 42Z', rose)}
      <Circle cx={124} cy={70} r={8} fill={paper} {...outline} />
      {star(40, 38, honey)}
    </>
  ),
};

/**
 * Touches pass through to what lies beneath, and a tight row cannot squeeze the drawing.
 */
const styles = StyleSheet.create({ art: { flexShrink: 0, pointerEvents: 'none' } });
