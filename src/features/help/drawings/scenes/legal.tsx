/*
 * Looks up the touched point and the drawing by phase, and builds just the drawing asked for. All
 * three use the phone's fixed coordinates; the arrow of phase 3 belongs beside the screen and so
 * stands outside the phone, at its left.
 */
import { Circle, Ellipse, G } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Arrow, Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { Document } from '../shapes/paper-shapes';
import { Phone } from '../shapes/phone-frame';
import type { Scene } from './scene';

const touches = { 1: [139, 89], 2: [141, 92], 3: [139, 135] } as const;

/** A region is chosen, a document of it opened, and read to its end. */
export const legal: Scene = phase => ({ touch: touches[phase], drawing: drawings[phase]() });

/**
 * Functions, so shapes and colours are made anew at each call. They may stand below `legal`
 * because it reads this const only when it is called.
 */
const drawings = {
  1: () => (
    <Phone>
      <G stroke={colors.ink} strokeWidth={1.8}>
        <Circle cx={137} cy={46} r={19} fill={colors.blueLight} />
        <Ellipse cx={137} cy={46} rx={8} ry={19} />
      </G>
      <Stroke d="M118 46H156" width={1.8} />
      {[89, 121].map((y, option) => (
        <G key={y}>
          <Panel x={87} y={y - 13} width={100} height={26} look={option ? 'field' : 'chosen'} />
          <Circle cx={101} cy={y} r={6} fill={colors.surface} stroke={colors.ink} strokeWidth={1.6} />
          <Stroke d={`M115 ${y}H${option ? 152 : 168}`} />
        </G>
      ))}
      <Circle cx={101} cy={89} r={3} fill={colors.blue} />
    </Phone>
  ),
  // The lens is filled and hides the page's small lines, so the larger ones have to be drawn after
  // it.
  2: () => (
    <Phone>
      <Document x={110} y={50} />
      <Stroke d="M106 96L92 112" width={5} />
      <Circle cx={122} cy={79} r={23} fill={colors.surface} stroke={colors.ink} strokeWidth={2.2} />
      <Stroke d="M109 71H135M106 80H132" width={2.6} />
      <Stroke d="M109 89H121" accent width={2.6} />
    </Phone>
  ),
  3: () => (
    <>
      <Phone>
        <Document x={126} y={38} />
        <Stroke d="M126 127H182" />
      </Phone>
      <Arrow d="M51 130V81L44 88M51 81L58 88" />
    </>
  ),
};
