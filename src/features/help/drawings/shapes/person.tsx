import { Circle, G, Path } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Stroke } from './lines';

type PersonProps = { x?: number; y?: number; scale?: number };

/** Below this a face is only specks. */
const SMALLEST_FACE = 0.7;

/** Head and shoulders. They stand on what is drawn at 27 units below `y`. */
export function Person({ x = 137, y = 80, scale = 1 }: PersonProps) {
  return (
    <G transform={`translate(${x} ${y}) scale(${scale})`}>
      <Path d="M-25 27V25A17 17 0 0 1 -8 8H8A17 17 0 0 1 25 25V27" fill={colors.surface} />
      <Stroke d="M-25 27V25A17 17 0 0 1 -8 8H8A17 17 0 0 1 25 25V27" />
      <Circle cx={0} cy={-8} r={12} fill={colors.blueLight} stroke={colors.ink} strokeWidth={2} />
      <Stroke d="M-11.5 -10.500C-6 -10 -1 -12.5 1 -18" />
      {scale >= SMALLEST_FACE && (
        <Stroke d="M-4 -6.500V-6.400M4.5 -6.500V-6.400M-2.7 -2A4 4 0 0 0 3.2 -2" width={1.7} />
      )}
    </G>
  );
}
