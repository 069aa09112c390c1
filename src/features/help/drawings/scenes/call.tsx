/*
 * Draws a call in three phases, each with a phone of its own, as they share hardly a shape. Touch
 * point and drawing are looked up by the same phase, so a change in one table may need one in the
 * other.
 */
import { Path } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Bubble } from '../shapes/chat-shapes';
import { Arrow, Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { Person } from '../shapes/person';
import { Phone } from '../shapes/phone-frame';
import { Action, Mark } from '../shapes/pictograms';
import type { Scene } from './scene';

/**
 * The first lies on the panel behind the video mark, 158 to 189 across and 28 to 52 down, the last
 * on the small call, 151 to 189 and 83 to 140.
 */
const touches = { 1: [175, 41], 2: [133, 92], 3: [174, 109] } as const;

/** The camera above a chat calls, a touch takes away the buttons, and a small call leaves room for chats. */
export const call: Scene = phase => ({ touch: touches[phase], drawing: drawings[phase]() });

/**
 * Functions, so that only the phase asked for is built, with the colours of that moment.
 */
const drawings = {
  1: () => (
    <Phone header>
      <Panel x={158} y={28} width={31} height={24} look="chosen" />
      <Mark kind="video" x={173} y={41} scale={0.85} accent />
      <Bubble x={85} y={66} />
      <Bubble x={116} y={106} width={70} outgoing />
    </Phone>
  ),
  // The pale band has to come last: half transparent, it veils the three buttons, which so seem to
  // fade.
  2: () => (
    <Phone>
      <Panel x={83} y={22} width={108} height={133} radius={10} look="lit" />
      <Person x={126} y={80} scale={1.6} />
      <Panel x={159} y={28} width={26} height={34} radius={5} look="card" />
      <Person x={172} y={48} scale={0.4} />
      <Action x={109} y={139} kind="mic" />
      <Action x={137} y={139} kind="video" active />
      <Action x={165} y={139} kind="phone" />
      <Path d="M109 139H165" stroke={colors.surface} strokeOpacity={0.45} strokeWidth={31} strokeLinecap="round" />
    </Phone>
  ),
  3: () => (
    <>
      <Phone>
        <Stroke d="M84 27L93 36M93 29V36H86" />
        <Stroke d="M104 32H146" width={3.5} />
        <Bubble x={85} y={48} />
        <Bubble x={85} y={84} width={58} outgoing />
        <Stroke d="M88 150H150" />
        <Panel x={151} y={83} width={38} height={57} look="chosen" />
        <Person x={166} y={124} scale={0.55} />
      </Phone>
      <Arrow d="M214 52Q238 76 220 108M219 98L220 108L229 103" />
    </>
  ),
};
