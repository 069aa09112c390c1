import { Circle, G, Path } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import type { HelpGesture } from '../../texts/action-step';
import { Arrow, Stroke } from './lines';

type GestureProps = { x: number; y: number; gesture: HelpGesture; horizontal?: boolean };

/** A finger that touches `x` `y`, and what it does there. */
export function Gesture({ x, y, gesture, horizontal = false }: GestureProps) {
  if (gesture === 'none') return null;
  return (
    <>
      {gesture === 'hold' ? (
        <G fill="none" stroke={colors.blue}>
          <Circle cx={x} cy={y} r={21} strokeWidth={1.7} strokeDasharray="3 4" />
          <Circle cx={x} cy={y} r={25} strokeWidth={1} strokeOpacity={0.3} />
        </G>
      ) : (
        <Circle cx={x} cy={y} r={17} fill="none" stroke={colors.blue} strokeWidth={1.7} />
      )}
      {gesture === 'swipe' && <Arrow d={horizontal ? rightwards(x, y) : upwards(x, y)} />}
      <G transform={`translate(${x + 3} ${y - 2}) scale(0.66)`}>
        <Path d={HAND} fill={colors.surface} stroke={colors.ink} strokeWidth={2.8} strokeLinejoin="round" />
        <Stroke d={CREASES} width={2.8} />
      </G>
      <Stroke d={`M${x - 18} ${y - 8}l-5 -3M${x - 12} ${y - 20}l-2 -5`} accent width={1.5} />
    </>
  );
}

const rightwards = (x: number, y: number) => `M${x - 40} ${y - 29}H${x + 13}l-6 -5m6 5l-6 5`;
const upwards = (x: number, y: number) =>
  `M${x - 28} ${y - 17}Q${x - 36} ${y - 38} ${x - 26} ${y - 59}l-7 3m7 -3l2 7.5`;

/** From the tip of the finger over the thumb to the wrist, and back along the bent fingers. */
const HAND =
  'M1 -3H25L19 -10A5 5 0 0 1 27 -16L39 -4C52 -3 60 4 66 12L58 46C50 49 42 48 36 46A5 5 0 0 1 30 38A5.5 5.5 0 0 1 26 28A5.5 5.5 0 0 1 24 18V9H1A6 6 0 0 1 1 -3Z';
const CREASES = 'M25 -3L30 2M26 18H38M28 28H39';
