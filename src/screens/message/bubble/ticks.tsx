/*
 * Draws the given paths as strokes of one labelled vector picture. The box is 20 units high and 20
 * wide for a single path, 24 for more, so the coordinates have to fit it. Each path is its own key
 * and must not occur twice.
 */
import { Path, Svg } from 'react-native-svg';

export type TicksProps = {
  label: string;
  color: string;
  paths: readonly string[];
  width: number;
  height: number;
  /** Room that is kept on their left. */
  before: number;
};

export function Ticks({ label, color, paths, width, height, before }: TicksProps) {
  return (
    <Svg
      role="img"
      accessibilityLabel={label}
      width={width}
      height={height}
      viewBox={`0 0 ${paths.length > 1 ? 24 : 20} 20`}
      style={{ flexShrink: 0, marginLeft: before }}
    >
      {paths.map(path => (
        <Path
          key={path}
          d={path}
          fill="none"
          stroke={color}
          strokeWidth={2.2}
          strokeLinecap="round"
          strokeLinejoin="round"
        />
      ))}
    </Svg>
  );
}
