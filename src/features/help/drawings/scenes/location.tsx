/*
 * Draws three phases on a phone with a chat header. Phase 1 shows a bubble and a card in the chat,
 * while phases 2 and 3 share the map and each add to it: a person and a clock beside the phone, or
 * a button with a square on the screen.
 */
import { Circle, Rect } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Bubble } from '../shapes/chat-shapes';
import { Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { MapSketch } from '../shapes/paper-shapes';
import { Person } from '../shapes/person';
import { Phone } from '../shapes/phone-frame';
import { Mark } from '../shapes/pictograms';
import type { Scene } from './scene';

/**
 * Phase 2 touches 141 96, the very place of the pin in `MapSketch`. Phase 3 aims at the button,
 * whose middle is x 101 + 72 / 2 = 137 and y 137 + 18 / 2 = 146.
 */
const touches = { 1: [137, 98], 2: [141, 96], 3: [137, 145] } as const;

/** Somebody lets another one see where they are, for how long, and ends it. */
export const location: Scene = phase => ({
  touch: touches[phase],
  drawing: (
    <>
      <Phone header>
        {phase === 1 ? (
          <>
            <Bubble x={85} y={59} width={60} height={22} />
            <Panel x={92} y={88} width={92} height={60} look="lit" />
            <Mark kind="pin" x={110} y={112} scale={1.3} accent />
            <Stroke d="M101 138H150" width={1.6} />
          </>
        ) : (
          <MapSketch />
        )}
        {phase === 3 && (
          <>
            <Panel x={101} y={137} width={72} height={18} radius={9} look="chosen" />
            <Rect x={111} y={142} width={8} height={8} rx={1.5} fill={colors.blue} />
          </>
        )}
      </Phone>
      {phase === 2 && (
        <>
          <Person x={239} y={58} scale={0.75} />
          <Circle cx={239} cy={112} r={20} fill={colors.surface} stroke={colors.ink} strokeWidth={2} />
          <Stroke d="M239 100V112L247 117" accent width={2.3} />
        </>
      )}
    </>
  ),
});
