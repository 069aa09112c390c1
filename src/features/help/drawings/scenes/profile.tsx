/*
 * Chooses between a form, a view for cropping and the profile page, each with the point touched on
 * it. The topic decides before the phase: a registration gets the form in every phase, while other
 * topics go from the page to the cropping and back to the page.
 */
import { Circle } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Arrow, Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { Person } from '../shapes/person';
import { Phone } from '../shapes/phone-frame';
import { Action, Finish } from '../shapes/pictograms';
import type { Scene } from './scene';

/** Somebody new says who they are; later, the photo is chosen, moved into place and confirmed. */
export const profile: Scene = (phase, topicId) => {
  // Has to come before the phases, or phase 2 of a registration would show the cropping.
  if (topicId === 'registration') return { touch: [137, 92], drawing: <Form /> };
  if (phase === 2) return { touch: [137, 85], drawing: <Crop /> };
  // Phases 1 and 3 share one drawing, and this moves the emphasis in it: from the photo and its
  // pencil to the button below, with the finished sign added.
  const isConfirmed = phase === 3;
  return {
    touch: isConfirmed ? [138, 145] : [137, 63],
    drawing: (
      <>
        <Phone>
          <Circle cx={137} cy={63} r={28} fill={colors.blueLight} stroke={colors.ink} strokeWidth={1.8} />
          <Person x={137} y={65} scale={0.72} />
          <Action x={158} y={83} kind="pencil" active={!isConfirmed} />
          <Panel x={90} y={103} width={94} height={22} />
          <Stroke d="M99 114H138" />
          <Panel x={103} y={134} width={68} height={20} radius={10} look={isConfirmed ? 'chosen' : 'card'} />
          <Stroke d="M121 144H153" accent={isConfirmed} />
        </Phone>
        {isConfirmed && <Finish />}
      </>
    ),
  };
};

/**
 * The lines of text are a single path at the same four heights as the fields, 70 to 136, so a
 * field that moves needs its line moved too.
 */
function Form() {
  return (
    <Phone>
      <Person x={137} y={41} scale={0.6} />
      {[70, 92, 114, 136].map((y, field) => (
        <Panel key={y} x={89} y={y - 8.5} width={96} height={17} radius={5} look={field === 1 ? 'chosen' : 'field'} />
      ))}
      <Stroke d="M97 70H130M97 92H120M97 114H136M97 136H126" width={1.7} />
    </Phone>
  );
}

/**
 * The person stands at x 121 and the ring's middle is at 137; the arrow to the right shows the way
 * still to go.
 */
function Crop() {
  return (
    <Phone>
      <Panel x={87} y={40} width={100} height={88} look="lit" />
      <Person x={121} y={96} scale={1.15} />
      <Circle cx={137} cy={85} r={35} stroke={colors.ink} strokeWidth={1.7} strokeDasharray="5 4" />
      <Stroke
        d="M95 58V50A3 3 0 0 1 98 47H106M168 47H176A3 3 0 0 1 179 50V58M95 110V118A3 3 0 0 0 98 121H106M168 121H176A3 3 0 0 0 179 118V110"
        accent
      />
      <Arrow d="M112 142H162L155 136M162 142L155 148" />
    </Phone>
  );
}
