/*
 * Draws an envelope in three phases on one phone. It is closed under a large diamond at first,
 * then open with its letter under a small one, and at last there are a check and an arrow as well.
 */
import { Path } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Arrow, Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { Phone } from '../shapes/phone-frame';
import { Mark } from '../shapes/pictograms';
import type { Scene } from './scene';

/**
 * The first lies on the diamond, the others on the letter, which spans 108 to 166 across and 90 to
 * 128 down.
 */
const touches = { 1: [137, 77], 2: [137, 112], 3: [137, 113] } as const;

/** A kind of envelope is chosen, it gets its letter, and the other one opens it. */
export const envelope: Scene = phase => ({
  touch: touches[phase],
  drawing: (
    <>
      <Phone header>
        <Mark kind="diamond" x={137} y={77} scale={phase === 1 ? 1.35 : 0.65} accent />
        {phase === 1 ? <Closed /> : <Opened />}
        {phase === 3 && <Mark kind="check" x={137} y={147} scale={0.7} accent />}
      </Phone>
      {phase === 3 && <Arrow d="M214 128Q236 106 222 74M214 80L222 74L227 83" />}
    </>
  ),
});

function Closed() {
  return (
    <>
      <Panel x={105} y={106} width={64} height={42} look="lit" />
      <Stroke d="M107 109L134 128A5 5 0 0 0 140 128L167 109" width={1.8} />
    </>
  );
}

/**
 * The order makes the depth: the back, then the letter, then the front, whose filled shape hides
 * the letter's lower end.
 */
function Opened() {
  // Shared by back and front, so that they look like one piece.
  const paper = { fill: colors.blueLight, stroke: colors.ink, strokeWidth: 1.8, strokeLinejoin: 'round' } as const;
  return (
    <>
      <Path d="M96 110L128 90H146L178 110" {...paper} />
      <Panel x={108} y={90} width={58} height={38} radius={4} look="card" />
      <Stroke d="M116 98H156M116 105H142" width={1.8} />
      <Path d="M96 110L133 126A9 9 0 0 0 141 126L178 110V133A5 5 0 0 1 173 138H101A5 5 0 0 1 96 133Z" {...paper} />
    </>
  );
}
