/*
 * Shows a list with a badge, a bar of buttons with a dot on the middle one, or a chat with an
 * arrow beside the phone, depending on the phase. The dot of phase 2 follows its button in the
 * tree, so that it is painted on top of the button's rim.
 */
import { Circle } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Bubble, Rows } from '../shapes/chat-shapes';
import { Arrow, Stroke } from '../shapes/lines';
import { Phone, Title } from '../shapes/phone-frame';
import { Action, Mark } from '../shapes/pictograms';
import type { Scene } from './scene';

/**
 * The badge of the first row lies at x 85 + 91 = 176 and y 61 + 10 = 71, so phase 1 touches it
 * almost at its middle.
 */
const touches = { 1: [175, 70], 2: [137, 144], 3: [134, 112] } as const;

/** The dot at a contact, that of the calls, and the chat down to its newest message. */
export const unread: Scene = phase => ({
  touch: touches[phase],
  drawing: (
    <>
      <Phone>
        <Title />
        {phase === 1 && <Rows selected={0} badges />}
        {phase === 2 && (
          <>
            <Rows y={47} />
            <Stroke d="M76 127H198" width={1.5} />
            <Mark kind="people" x={101} y={144} scale={0.8} />
            <Mark kind="chat" x={173} y={144} scale={0.8} />
            <Action x={137} y={144} kind="phone" active />
            <Circle cx={147} cy={134} r={4.5} fill={colors.blue} />
          </>
        )}
        {phase === 3 && (
          <>
            <Bubble x={85} y={97} width={60} />
            <Bubble x={112} y={129} width={74} height={24} outgoing />
            <Mark kind="check" x={178} y={145} scale={0.42} accent />
          </>
        )}
      </Phone>
      {phase === 3 && <Arrow d="M51 81V130L45 123M51 130L57 123" />}
    </>
  ),
});
