/*
 * Draws two outline icons, a person and a bulb, in whatever colour the caller gives. Both are
 * hidden from accessibility, so the text beside them has to say what they mean.
 */
import { Circle, Path, Svg } from 'react-native-svg';

/**
 * Shared so both icons keep the same line. `as const` keeps 'round' a literal, as the props' types
 * require.
 */
const stroke = { fill: 'none', strokeWidth: 1.8, strokeLinecap: 'round', strokeLinejoin: 'round' } as const;

export function OutlinePerson({ color }: { color: string }) {
  return (
    <Svg aria-hidden width={24} height={26} viewBox="0 0 24 26">
      <Circle {...stroke} stroke={color} cx={12} cy={7} r={4} />
      <Path {...stroke} stroke={color} d="M4 24v-4c0-4 3-6 8-6s8 2 8 6v4" />
    </Svg>
  );
}

export function OutlineBulb({ color }: { color: string }) {
  return (
    <Svg aria-hidden width={27} height={28} viewBox="0 0 27 28">
      <Path {...stroke} stroke={color} d="M9 20c0-4-4-4-4-9a8 8 0 0 1 16 0c0 5-4 5-4 9M9 21h8M10 24h6M12 27h2" />
    </Svg>
  );
}
