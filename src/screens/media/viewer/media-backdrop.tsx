import { useId } from 'react';
import { StyleSheet, View } from 'react-native';
import { Defs, Path, RadialGradient, Rect, Stop, Svg } from 'react-native-svg';

const WIDTH = 360;
const HEIGHT = 780;
/** From full strength in the middle to nothing at the rim. Places and radii are shares of the canvas. */
const LIGHTS = [
  { x: 0, y: 0, wide: 1, high: 0.8, from: '#477baa', strength: 1, to: '#294363' },
  { x: 1, y: 0.6, wide: 0.9, high: 0.7, from: '#965d8d', strength: 0.85, to: '#573d68' },
  { x: 0.1, y: 1, wide: 0.9, high: 0.6, from: '#9b7852', strength: 0.7, to: '#5c426a' },
];
/** Their middles, and how long their arms are. */
const SPARKLES = [
  [25, 80, 3],
  [330, 130, 4],
  [22, 300, 2],
  [341, 450, 3],
  [35, 670, 4],
  [300, 715, 2],
  [115, 30, 2],
  [260, 758, 3],
] as const;

/** The evening sky behind media and calls. It fills its container. */
export function EnvelopeMediaBackdrop({ decorations = true }: { decorations?: boolean }) {
  // A reference inside a drawing may hold no colon.
  const id = useId().replace(/\W/g, '');
  return (
    <View aria-hidden style={styles.sky}>
      <Svg width="100%" height="100%" viewBox={`0 0 ${WIDTH} ${HEIGHT}`} preserveAspectRatio="xMidYMid slice">
        <Defs>
          {LIGHTS.map(({ x, y, wide, high, from, strength, to }) => (
            <RadialGradient
              key={from}
              id={id + from.slice(1)}
              gradientUnits="userSpaceOnUse"
              cx={0}
              cy={0}
              r={1}
              // A browser knows only circles.
              gradientTransform={`translate(${x * WIDTH} ${y * HEIGHT}) scale(${wide * WIDTH} ${high * HEIGHT})`}
            >
              <Stop offset={0} stopColor={from} stopOpacity={strength} />
              <Stop offset={1} stopColor={to} stopOpacity={0} />
            </RadialGradient>
          ))}
        </Defs>
        <Rect width={WIDTH} height={HEIGHT} fill="#293951" />
        {LIGHTS.map(({ from }) => (
          <Rect key={from} width={WIDTH} height={HEIGHT} fill={`url(#${id}${from.slice(1)})`} />
        ))}
        {decorations && (
          <Path
            d={SPARKLES.map(([x, y, arm]) => `M${x - arm} ${y}h${2 * arm}M${x} ${y - arm}v${2 * arm}`).join('')}
            stroke="#fff1d2"
            strokeWidth={1}
            strokeLinecap="round"
            strokeOpacity={0.65}
          />
        )}
      </Svg>
    </View>
  );
}

const styles = StyleSheet.create({
  sky: { ...StyleSheet.flatten(StyleSheet.absoluteFill), pointerEvents: 'none' },
});
