/*
 * Plays scripted finger movements to createVoicePress and compares the actions it reports, joined
 * in order, with an expected string. Fake timers drive both the hold timeout and the Date.now()
 * timestamps, so a test runs without waiting. Each row of the table gets a fresh press and
 * therefore starts with no tap remembered.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createVoicePress } from './voice-press';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A press for so many milliseconds, a pause, or a finger that slides so far. */
type Step = { press: number } | { wait: number } | { slide: number; after: number };

// Taps count from release to release: with a pause of 200 the releases lie 250 ms apart and call,
// with 500 they lie 550 ms apart, beyond the 450 allowed.
test.each<[string, Step[], string]>([
  ['one tap does nothing', [{ press: 50 }, { wait: 2000 }], ''],
  ['two taps call', [{ press: 50 }, { wait: 200 }, { press: 50 }], 'call'],
  ['two slow taps are two single ones', [{ press: 50 }, { wait: 500 }, { press: 50 }], ''],
  ['whoever goes on tapping calls once', [1, 2, 3, 4, 5].flatMap(() => [{ press: 50 }, { wait: 100 }]), 'call'],
  ['a hold records until the finger lifts', [{ press: 900 }], 'start stop'],
  ['a tap after a hold is the first one', [{ press: 900 }, { wait: 50 }, { press: 50 }], 'start stop'],
  ['a tap before a hold is forgotten', [{ press: 50 }, { press: 360 }, { press: 20 }], 'start stop'],
  ['a held finger that slides away sends nothing', [{ slide: 19, after: 900 }], 'start cancel'],
  ['a finger that slips a little still holds', [{ slide: 17, after: 900 }], 'start stop'],
  ['a finger on its way past the button is no tap', [{ slide: 40, after: 20 }, { press: 50 }], ''],
])('%s', (_, steps, expected) => {
  const done: string[] = [];
  const press = createVoicePress({
    onCall: () => done.push('call'),
    onStart: () => done.push('start'),
    onStop: () => done.push('stop'),
    onCancel: () => done.push('cancel'),
  });
  const touch = (pageX = 0) => ({ pageX, pageY: 0, timestamp: Date.now() });
  for (const step of steps) {
    if ('wait' in step) {
      vi.advanceTimersByTime(step.wait);
      continue;
    }
    press.begin(touch());
    vi.advanceTimersByTime('press' in step ? step.press : step.after);
    // The slide comes after the time has passed, so 19 after 900 ms cancels a running recording,
    // while 40 after 20 ms ends the press before any hold.
    if ('slide' in step) press.move(touch(step.slide));
    press.release(touch());
  }
  expect(done.join(' ')).toBe(expected);
});
