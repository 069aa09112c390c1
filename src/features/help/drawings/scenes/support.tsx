/*
 * Pairs each phase with a touch point and with a function that draws it. Signs that belong beside
 * the phone, the waves of phase 1 and the finished sign of phase 3, are drawn after it.
 */
import { Circle } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Bubble, Rows } from '../shapes/chat-shapes';
import { Arrow, Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { Phone, Title } from '../shapes/phone-frame';
import { Action, Finish, Mark } from '../shapes/pictograms';
import type { Scene } from './scene';

const touches = { 1: [139, 52], 2: [145, 128], 3: [178, 145] } as const;

/** Is there a connection? Then a message is sent again, and in the end somebody is asked for help. */
export const support: Scene = phase => ({ touch: touches[phase], drawing: drawings[phase]() });

/**
 * Declared after `support`, which works because the lookup waits until the scene is called; a call
 * while the module still loads would fail.
 */
const drawings = {
  1: () => (
    <>
      <Phone>
        <Title />
        <Circle cx={94} cy={54} r={4} fill={colors.blue} />
        <Stroke d="M103 54H150" width={1.8} />
        <Rows y={67} />
      </Phone>
      <Circle cx={243} cy={106} r={5} fill={colors.blue} />
      <Stroke d="M233 94A14 14 0 0 1 253 94M225 85A25 25 0 0 1 261 85M217 76A36 36 0 0 1 269 76" width={2.6} />
    </>
  ),
  2: () => (
    <Phone>
      <Bubble x={85} y={32} />
      <Bubble x={112} y={70} width={74} outgoing />
      <Panel x={98} y={113} width={78} height={28} radius={14} look="chosen" />
      <Arrow d="M122 121.5A8.5 8.5 0 1 0 124 130M123 114V122H115" />
    </Phone>
  ),
  // What stands inside the second bubble counts from that bubble's corner at 100 72, so the file
  // at 20 22 lands at 120 94. The send button, in contrast, is placed on the phone itself, exactly
  // at the touch point.
  3: () => (
    <>
      <Phone>
        <Bubble x={85} y={32} />
        <Bubble x={100} y={72} width={86} height={44} outgoing>
          <Mark kind="file" x={20} y={22} scale={1.1} />
          <Stroke d="M40 17H74M40 27H64" width={1.8} />
        </Bubble>
        <Panel x={86} y={134} width={74} height={22} radius={11} />
        <Action x={178} y={145} kind="send" active />
      </Phone>
      <Finish />
    </>
  ),
};
