/*
 * Draws one picture for each of three phases on a shared phone and title, and names the point
 * touched in it. Everything is placed in absolute drawing units, so the points in `touches` and
 * the places of the shapes belong together: whoever moves a control has to move its point too.
 * Later elements paint over earlier ones, which is why the highlight of phase 2 stands before the
 * title.
 */
import { Circle } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Bubble, Rows } from '../shapes/chat-shapes';
import { Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { Person } from '../shapes/person';
import { Phone, Title } from '../shapes/phone-frame';
import { Action, Mark } from '../shapes/pictograms';
import type { Scene } from './scene';

/**
 * Phase 2 points at the middle of the highlight behind the title: x is 84 + 106 / 2 = 137, y is 26
 * + 25 / 2 = 38.5.
 */
const touches = { 1: [177, 40], 2: [137, 38], 3: [132, 101] } as const;

/** The plus makes a group, its name shows who is in it, and a reaction who has set it. */
export const group: Scene = phase => ({
  touch: touches[phase],
  drawing: (
    <Phone>
      {phase === 2 && <Panel x={84} y={26} width={106} height={25} look="chosen" />}
      <Title />
      {phase === 1 && (
        <>
          <Action x={177} y={40} kind="plus" active />
          <Rows />
        </>
      )}
      {phase === 2 && (
        <>
          <Person x={112} y={74} scale={0.65} />
          <Rows y={99} count={2} />
          <Circle cx={103} cy={115} r={4} fill={colors.blue} stroke={colors.surface} strokeWidth={1.2} />
        </>
      )}
      {phase === 3 && (
        <>
          <Bubble x={86} y={52} width={100} height={34} />
          <Panel x={98} y={91} width={42} height={20} radius={10} look="chosen" />
          <Mark kind="heart" x={110} y={101} scale={0.55} accent />
          <Stroke d="M122 99L126 103L130 99" accent width={1.7} />
          <Panel x={86} y={117} width={102} height={36} look="card" />
          {[104, 137, 170].map(x => (
            <Person key={x} x={x} y={136} scale={0.5} />
          ))}
        </>
      )}
    </Phone>
  ),
});
