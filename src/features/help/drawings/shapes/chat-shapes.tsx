/*
 * Builds the parts of a chat from plain shapes. Bubbles and rows draw inside a group moved to
 * their place, so inner numbers count from there, whereas the wave writes its position straight
 * into its path.
 */
import type { ReactNode } from 'react';
import { Circle, G, Rect } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Stroke } from './lines';

type BubbleProps = {
  x: number;
  y: number;
  width?: number;
  height?: number;
  outgoing?: boolean;
  /** In place of two lines of text; 0 0 is the bubble's upper left corner. */
  children?: ReactNode;
};

/**
 * `outgoing` changes just the fill; the side is up to the caller's `x`. The two lines follow the
 * width: at 67 they are 47 and 32 long, and the second is never shorter than 12.
 */
export function Bubble({ x, y, width = 67, height = 28, outgoing = false, children }: BubbleProps) {
  return (
    <G transform={`translate(${x} ${y})`}>
      <Rect
        width={width}
        height={height}
        rx={8}
        fill={outgoing ? colors.blueLight : colors.surface}
        stroke={colors.ink}
        strokeWidth={1.6}
      />
      {children ?? <Stroke d={`M8 10h${width - 20}M8 17h${Math.max(12, width - 35)}`} width={1.5} />}
    </G>
  );
}

type RowsProps = {
  y?: number;
  /** The highlighted row, counted from 0. */
  selected?: number;
  /** Marks the first row as unread. */
  badges?: boolean;
  count?: number;
};

/** A list of people or chats. */
export function Rows({ y = 61, selected = -1, badges = false, count = 3 }: RowsProps) {
  // One row every 28 units: from 61 they begin at 61, 89 and 117. The highlight is 26 high, which
  // leaves 2 between neighbours, and the default -1 matches no row.
  return Array.from({ length: count }, (_, row) => row).map(row => (
    <G key={row} transform={`translate(85 ${y + 28 * row})`}>
      {row === selected && (
        <Rect
          x={-1}
          y={-3}
          width={105}
          height={26}
          rx={7}
          fill={colors.blueLight}
          stroke={colors.blue}
          strokeWidth={1.5}
        />
      )}
      <Circle cx={12} cy={10} r={8} fill={colors.background} stroke={colors.ink} strokeWidth={1.5} />
      <Stroke d="M28 6h39M28 13h26" width={1.6} />
      {badges && row === 0 && <Circle cx={91} cy={10} r={5} fill={colors.blue} />}
    </G>
  ));
}

const loudness = [6, 13, 8, 18, 25, 14, 32, 21, 13, 25, 16, 8, 20, 13, 6];

/** A voice message. */
export function Wave({ x = 102, y = 92, width = 68 }: { x?: number; y?: number; width?: number }) {
  // The 15 bars have 14 gaps between them, so the last one stands at `x + width`; a width of 68
  // gives steps of about 4.86. Each bar is centred on `y`: a height of 6 at 92 runs from 89 to 95.
  const step = width / (loudness.length - 1);
  const bars = loudness.map((height, bar) => `M${x + bar * step} ${y - height / 2}v${height}`);
  return <Stroke d={bars.join('')} accent width={2.6} />;
}
