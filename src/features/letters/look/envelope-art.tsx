/*
 * Draws a closed or an open envelope as vector shapes, in a grid of 168 by 114 units that is
 * scaled to one of two sizes. Opening extends the grid upwards without moving the body or changing
 * the space it takes in the layout.
 */
import { useId } from 'react';
import { View } from 'react-native';
import { Circle, Defs, LinearGradient, Path, Rect, Stop, Svg } from 'react-native-svg';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { memo } from '@/ui/theme/look';
import { socialColors } from '@/ui/theme/social-colors';

/** By how much an open flap and the letter in it stand out above the envelope. */
const OPENED = 65;

/** An envelope in the colours of the theme. Opened, it covers what lies above it. */
export const NativeSocialArt = memo(function NativeSocialArt(props: { opened?: boolean; large?: boolean }) {
  const { opened = false, large = false } = props;
  // Each envelope needs its own id, or several on one page would share a gradient. Characters such
  // as colons are removed because the id is used within `url(#…)`.
  const gradient = `envelope${useId().replace(/\W/g, '')}`;
  const { envelope, flap, paper, accent } = socialColors;
  const [width, height] = large ? [uiSize(168), uiSize(114)] : [uiSize(80), uiSize(56)];
  // In units of the grid. With a width of 80 the drawing grows by 65 × 80 / 168, about 31, and is
  // moved up by just as much, so the body stays in its place.
  const above = opened ? OPENED : 0;
  return (
    <View {...covered} style={[coveredStyle, shadow, { width, height }]}>
      <Svg
        width={width}
        height={height + (above * width) / 168}
        viewBox={`0 ${-above} 168 ${114 + above}`}
        style={{ position: 'absolute', top: (-above * width) / 168 }}
      >
        <Defs>
          <LinearGradient id={gradient} x1="0%" y1="0%" x2="100%" y2="100%">
            <Stop offset={0} stopColor={flap} />
            <Stop offset={1} stopColor={envelope} />
          </LinearGradient>
        </Defs>
        {opened && <Path d="M0 0 84-64.98 168 0z" fill={flap} />}
        <Rect width={168} height={114} rx={7} fill={envelope} />
        <Rect x={16.8} y={opened ? -24.6012 : 9.12} width={134.4} height={99.18} rx={5} fill={paper} />
        {opened && (
          <>
            <Path
              d={large ? 'M84 3 97.5 16.5 84 30 70.5 16.5z' : 'M84-8 101.85 9.85 84 27.7 66.15 9.85z'}
              fill="none"
              stroke={accent}
            />
            <Path d="M51.07 45h65.86M51.07 54h65.86" stroke={envelope} strokeWidth={2} />
          </>
        )}
        <Path d="M0 0 84 59.28 168 0v107q0 7-7 7H7q-7 0-7-7z" fill={`url(#${gradient})`} />
        {!opened && (
          <>
            <Path d="M0 0h168L84 65z" fill={flap} />
            <Circle cx={84} cy={61} r={14} fill={paper} />
            <Path d="M84 53l8 8-8 8-8-8z" fill="none" stroke={accent} />
          </>
        )}
      </Svg>
    </View>
  );
});

/**
 * Computed once on loading. It belongs to the box of the body, so a raised flap casts none.
 */
const shadow = { borderRadius: uiSize(4), boxShadow: `0px ${uiSize(8)}px ${uiSize(8)}px #65462813` };
