/*
 * Lays a finger over a drawing: a ring, an arrow for a swipe, then the hand and two short strokes.
 * All are reckoned from the touched point and move with it.
 */
import { Circle, G, Path } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import type { HelpGesture } from '../../texts/action-step';
import { Arrow, Stroke } from './lines';

type GestureProps = { x: number; y: number; gesture: HelpGesture; horizontal?: boolean };

/** A finger that touches `x` `y`, and what it does there. */
export function Gesture({ x, y, gesture, horizontal = false }: GestureProps) {
  if (gesture === 'none') return null;
  // Transforms apply from right to left: the hand is shifted, turned, shrunk and then moved, which
  // brings its fingertip, at -4.5 3 in `HAND`, to within 2 units of the touched point. The dashes
  // 3 4 at radius 21 match the 3.29 4.38 at radius 23 in the voice scene, as both grow by 23 / 21;
  // change them together.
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
      <G transform={`translate(${x + 3} ${y - 2}) scale(0.66) rotate(17) translate(2 3)`}>
        <Path d={HAND} fill={colors.surface} stroke={colors.ink} strokeWidth={2.8} strokeLinejoin="round" />
        <Stroke d={CREASES} width={2.8} />
      </G>
      <Stroke d={`M${x - 18} ${y - 8}l-5 -3M${x - 12} ${y - 20}l-2 -5`} accent width={1.5} />
    </>
  );
}

/**
 * After the first half of the head, `m6 5` goes back to the tip to begin the second.
 */
const rightwards = (x: number, y: number) => `M${x - 40} ${y - 29}H${x + 13}l-6 -5m6 5l-6 5`;
const upwards = (x: number, y: number) =>
  `M${x - 28} ${y - 17}Q${x - 36} ${y - 38} ${x - 26} ${y - 59}l-7 3m7 -3l2 7.5`;

/** From the tip of the finger over the thumb to the wrist, and back along the bent fingers. */
const HAND =
  'M1 -2.5H24L18.5 -9A4.8 4.8 0 0 1 25.7 -15.3L37 -4.5C47 -4 55 1 60 9L54 37C46 40 39 40 34 38.5A4.6 4.6 0 0 1 28.5 31A4.8 4.8 0 0 1 24.5 22.5A5 5 0 0 1 22.5 13V8.5H1A5.5 5.5 0 0 1 1 -2.5Z';
const CREASES = 'M24 -2.5L28.5 2M24.5 13.5H35M28 23.5H37';
