/*
 * Turns a step into a picture: its scene is looked up by name and gives a drawing and a touch
 * point for the phase, and the gesture is laid over it at that point. Scenes work in a box of 300
 * by 180 units, which the Svg scales to the room it gets.
 */
import { Svg } from 'react-native-svg';
import type { HelpActionStep, HelpScene } from '../texts/action-step';
import { backup } from './scenes/backup';
import { call } from './scenes/call';
import { camera } from './scenes/camera';
import { compose } from './scenes/compose';
import { envelope } from './scenes/envelope';
import { group } from './scenes/group';
import { invite } from './scenes/invite';
import { legal } from './scenes/legal';
import { location } from './scenes/location';
import { menu } from './scenes/menu';
import { password } from './scenes/password';
import { profile } from './scenes/profile';
import type { Scene } from './scenes/scene';
import { sound } from './scenes/sound';
import { support } from './scenes/support';
import { theme } from './scenes/theme';
import { unread } from './scenes/unread';
import { voice } from './scenes/voice';
import { Gesture } from './shapes/gesture';

/**
 * Typed by scene name, so a new name in HelpScene doesn't compile until it has its scene here.
 */
const scenes: { readonly [name in HelpScene]: Scene } = {
  profile,
  password,
  invite,
  compose,
  menu,
  voice,
  unread,
  group,
  call,
  sound,
  envelope,
  camera,
  theme,
  location,
  backup,
  support,
  legal,
};

type InstructionDrawingProps = { step: HelpActionStep; topicId: string };

/** A phone on which a finger does what the step says, in the colours of the theme. Fills its box. */
export function InstructionDrawing({ step, topicId }: InstructionDrawingProps) {
  const { drawing, touch } = scenes[step.scene](step.phase, topicId);
  // In units of the box, like the drawing. The gesture comes after the drawing because later
  // shapes cover earlier ones.
  const [x, y] = touch;
  return (
    <Svg width="100%" height="100%" viewBox="0 0 300 180" fill="none" aria-hidden>
      {drawing}
      <Gesture x={x} y={y} gesture={step.gesture} horizontal={topicId === 'stories' && step.phase === 3} />
    </Svg>
  );
}
