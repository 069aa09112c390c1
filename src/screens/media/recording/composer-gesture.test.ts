/*
 * Plays out short stories of fingers on the button and checks which recorder calls they lead to,
 * and in what order. Each step makes one call on the gesture; the names of the calls that follow
 * are joined by spaces and compared with the last column. The fake action changes along with them,
 * since the gesture asks for it anew.
 */
import { expect, test } from 'vitest';
import { type ComposerGesture, createComposerGesture } from './composer-gesture';

type Step = (gesture: ComposerGesture) => void;
const press: Step = gesture => gesture.begin(false);
const pressSend: Step = gesture => gesture.begin(true);
const slideAway: Step = gesture => gesture.detach();
const lift: Step = gesture => gesture.release(true);
const liftOutside: Step = gesture => gesture.release(false);
const secondFinger: Step = gesture => gesture.cancel();

test.each<[string, Step[], string]>([
  ['holding records, lifting pauses', [press, lift], 'start stop'],
  ['sliding away goes on without the finger', [press, slideAway, liftOutside], 'start'],
  ['the next press pauses it', [press, slideAway, lift, press, lift], 'start stop'],
  ['a paused recording goes on while held', [press, lift, press, lift], 'start stop start stop'],
  ['a second finger discards it', [press, secondFinger, lift], 'start cancel'],
  ['a press on a text sends it', [pressSend, lift], 'send'],
  ['a finger that slides off a text sends nothing', [pressSend, slideAway, liftOutside], ''],
])('%s', (_, steps, expected) => {
  const done: string[] = [];
  const action = {
    isRecording: false,
    onStart: () => note('start', true),
    onStop: () => note('stop', false),
    onCancel: () => note('cancel', false),
    onSend: () => note('send', false),
  };
  // Keeps `isRecording` true after `start`, which is how a later `begin(false)` comes to pause
  // instead of starting again.
  const note = (what: string, isRecording: boolean) => {
    done.push(what);
    action.isRecording = isRecording;
  };
  const gesture = createComposerGesture(() => action);
  for (const step of steps) step(gesture);
  expect(done.join(' ')).toBe(expected);
});
