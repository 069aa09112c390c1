/*
 * Draws a list of rows for phases 1 and 2 and a card with a switch for phase 3, all under the same
 * speaker sign. In the list the phase picks the highlighted row, and a circle is filled in phase 2
 * alone.
 */
import { Circle, G } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { Phone } from '../shapes/phone-frame';
import { Mark } from '../shapes/pictograms';
import type { Scene } from './scene';

const touches = { 1: [139, 73], 2: [170, 105], 3: [166, 101] } as const;
/**
 * The middles of the rows. Row `phase - 1` is highlighted, so phase 2 means index 1 at y 105,
 * where its touch lies. The line ends 140, 132 and 145 are looked up by the same index: a fourth
 * height without a fourth end would put `undefined` into the path.
 */
const rows = [75, 105, 135];

/** The page of the sounds, one of the melodies chosen, and a switch that is on. */
export const sound: Scene = phase => ({
  touch: touches[phase],
  drawing: (
    <Phone>
      <Mark kind="speaker" x={137} y={45} scale={1.3} accent />
      {phase === 3 ? (
        <>
          <Panel x={86} y={68} width={102} height={80} look="card" />
          <Stroke d="M96 82H150M96 101H134M96 122H168" width={2} />
          <Panel x={147} y={91} width={34} height={20} radius={10} look="chosen" />
          <Circle cx={171} cy={101} r={6.5} fill={colors.blue} />
        </>
      ) : (
        rows.map((y, row) => (
          <G key={y}>
            <Panel x={86} y={y - 12} width={102} height={24} look={row === phase - 1 ? 'chosen' : 'field'} />
            <Stroke d={`M96 ${y}H${[140, 132, 145][row]}`} />
            <Circle cx={174} cy={y} r={6} fill={colors.surface} stroke={colors.ink} strokeWidth={1.5} />
            {phase === 2 && row === 1 && <Circle cx={174} cy={y} r={6} fill={colors.blue} />}
          </G>
        ))
      )}
    </Phone>
  ),
});
