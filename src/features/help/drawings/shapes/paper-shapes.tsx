/*
 * Draws a page, a photo and a map. The first two count from their own upper left corner and can be
 * moved, while the map takes no props and is fixed to the phone's coordinates.
 */
import { Circle, G, Path, Rect } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Stroke } from './lines';
import { Mark } from './pictograms';

type DocumentProps = { x?: number; y?: number; check?: boolean };

/**
 * `x` and `y` move the page, but its size stays 56 by 79.
 */
export function Document({ x = 107, y = 53, check = false }: DocumentProps) {
  return (
    <G transform={`translate(${x} ${y})`}>
      <Path
        d="M5 0H42L56 14V74A5 5 0 0 1 51 79H5A5 5 0 0 1 0 74V5A5 5 0 0 1 5 0ZM42 0V11A3 3 0 0 0 45 14H56"
        fill={colors.surface}
        stroke={colors.ink}
        strokeWidth={1.8}
        strokeLinejoin="round"
      />
      <Stroke d="M10 28H45M10 38H45M10 48H34" width={1.6} />
      {check && <Mark kind="check" x={30} y={64} scale={0.75} accent />}
    </G>
  );
}

type PhotoProps = { x?: number; y?: number; width?: number; height?: number };

export function Photo({ x = 90, y = 61, width = 94, height = 67 }: PhotoProps) {
  const ground = height - 5;
  // Shares of the size, so the ridge grows with the photo, while its ends stay 5 units from the
  // sides. Y counts downwards: at height 67 the peak with 0.42 lies at 28.14, higher than the one
  // with 0.5 at 33.5.
  const peaks = [
    [5, ground],
    [width * 0.34, height * 0.5],
    [width * 0.52, height * 0.74],
    [width * 0.7, height * 0.42],
    [width - 5, ground],
  ];
  return (
    <G transform={`translate(${x} ${y})`}>
      <Rect width={width} height={height} rx={7} fill={colors.background} stroke={colors.ink} strokeWidth={1.6} />
      <Circle cx={width * 0.25} cy={height * 0.28} r={6} fill={colors.blueLight} />
      <Stroke d={`M${peaks.map(([across, down]) => `${across} ${down}`).join('L')}`} width={1.6} />
    </G>
  );
}

/** On the phone's screen, with somebody's place. */
export function MapSketch() {
  // The frame is drawn twice, first as the ground and then as an outline over the streets, whose
  // strokes of 6 units run up to the edge and would cover it. The top at 65 leaves room for the
  // phone's header, which ends at 55.
  return (
    <>
      <Rect x={88} y={65} width={98} height={70} rx={7} fill={colors.background} />
      <Path
        d="M88 84L186 72M88 126L186 104M107 65L116 135M160 65L170 135"
        stroke={colors.line}
        strokeWidth={6}
        fill="none"
      />
      <Rect x={88} y={65} width={98} height={70} rx={7} fill="none" stroke={colors.ink} strokeWidth={1.5} />
      <Circle cx={141} cy={101} r={22} fill={colors.blueLight} />
      <Mark kind="pin" x={141} y={96} scale={1.1} accent />
    </>
  );
}
