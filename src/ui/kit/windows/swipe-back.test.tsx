/*
 * Sends made-up touches to TogetherBackSurface under fake timers, then checks how often it goes
 * back and where its content stands. `touch` sends one event, `swipe` strings several into a
 * gesture, `settle` lets the closing animation run out and `offsetOf` reads the position. Going
 * back happens at the end of that animation, so a count taken before it would prove nothing,
 * except with reduced motion.
 */
import { act, cleanup, fireEvent, render } from '@testing-library/react';
import { Animated, Text, View } from 'react-native';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appState } from '@/platform/app-state.memory';
import { TogetherBackSurface, useExcludeSwipeReply } from './swipe-back';

/**
 * Hoisted because `vi.mock` is lifted above the imports; an object, so that a test can change the
 * answer later.
 */
const motion = vi.hoisted(() => ({ isReduced: false }));
vi.mock('../../theme/reduced-motion', () => ({ useReducedMotion: () => motion.isReduced }));

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  motion.isReduced = false;
  act(() => appState.change('active'));
  vi.useRealTimers();
});

/**
 * Outlasts both the 165 ms of leaving and the 125 ms of returning.
 */
const settle = () => act(() => vi.advanceTimersByTime(400));

type Point = [x: number, y: number];

function touch(kind: 'touchStart' | 'touchMove' | 'touchEnd', target: Element, ...points: Point[]) {
  // Also runs timers of 0 ms, such as the one that ends `isExcluded`, which must cover the start
  // of a touch but not the next touch.
  vi.advanceTimersByTime(16);
  const fingers = points.map(([pageX, pageY], identifier) => ({ identifier, target, pageX, pageY }));
  const touches = kind === 'touchEnd' ? [] : fingers;
  act(() => void fireEvent[kind](target, { touches, changedTouches: fingers }));
}

/** One finger from 0, 0 along `path`; the last point lifts it unless told otherwise. */
function swipe(target: Element, path: Point[], lifts = true) {
  touch('touchStart', target, [0, 0]);
  for (const point of path) touch('touchMove', target, point);
  if (lifts) touch('touchEnd', target, path.at(-1)!);
}

const offsetOf = (target: Element) => target.closest<HTMLElement>('[style*=translateX]')?.style.transform;

// The first point decides whether the surface takes the touch, the last whether it goes back. Down
// first: at 2, 20 the touch is past 12 but 2 is not above 1.5 × 20, so it is given up and the
// later 200 doesn't count. Far down: taken at 20, 0, it ends at 100, 200, which passes 72 but is
// less sideways than down.
test.each<[string, Point[], number]>([
  [
    'far to the right',
    [
      [20, 0],
      [120, 10],
    ],
    1,
  ],
  [
    'not far enough',
    [
      [20, 0],
      [50, 0],
    ],
    0,
  ],
  [
    'to the left',
    [
      [-20, 0],
      [-150, 0],
    ],
    0,
  ],
  [
    'down first, then to the right',
    [
      [2, 20],
      [200, 20],
    ],
    0,
  ],
  [
    'to the right, then far down',
    [
      [20, 0],
      [100, 200],
    ],
    0,
  ],
])('a swipe %s', (_, path, backs) => {
  const back = vi.fn();
  const { getByText } = render(
    <TogetherBackSurface onBack={back}>
      <Text>Letter</Text>
    </TogetherBackSurface>,
  );
  swipe(getByText('Letter'), path);
  settle();
  expect(back).toHaveBeenCalledTimes(backs);
  expect(offsetOf(getByText('Letter'))).toBe('translateX(0px)');
});

test('the content follows the finger, or stays and goes back at once with reduced motion', () => {
  const back = vi.fn();
  const surface = (
    <TogetherBackSurface onBack={back}>
      <Text>Letter</Text>
    </TogetherBackSurface>
  );
  const { getByText, unmount } = render(surface);
  swipe(
    getByText('Letter'),
    [
      [20, 0],
      [90, 0],
    ],
    false,
  );
  expect(offsetOf(getByText('Letter'))).toBe('translateX(90px)');
  unmount();

  motion.isReduced = true;
  const still = render(surface);
  swipe(
    still.getByText('Letter'),
    [
      [20, 0],
      [90, 0],
    ],
    false,
  );
  expect(offsetOf(still.getByText('Letter'))).toBe('translateX(0px)');
  // No `settle` follows: with reduced motion the release goes back at once. The first surface was
  // unmounted with its finger still down and adds nothing to the count.
  touch('touchEnd', still.getByText('Letter'), [90, 0]);
  expect(back).toHaveBeenCalledTimes(1);
});

test('another screen, a busy one or an app out of sight ends a swipe without going back', () => {
  // Animations take no time here: this one ends when the test says so.
  let end = (_result: { finished: boolean }) => {};
  vi.spyOn(Animated, 'timing').mockReturnValue({
    start: callback => {
      end = result => callback?.(result);
    },
    // As with a real animation, stopping reports an unfinished end. `reset` raises the generation
    // before it stops, so that report is ignored.
    stop: () => end({ finished: false }),
    reset() {},
  });
  const back = vi.fn();
  const at = (screenKey: string, enabled = true) => (
    <TogetherBackSurface onBack={back} screenKey={screenKey} enabled={enabled}>
      <Text>Letter</Text>
    </TogetherBackSurface>
  );
  const { getByText, rerender } = render(at('first'));
  const letter = getByText('Letter');
  const path: Point[] = [
    [20, 0],
    [150, 0],
  ];
  for (const interrupt of [
    () => rerender(at('second')),
    () => rerender(at('first', false)),
    () => act(() => appState.change('background')),
  ]) {
    // Interrupted once under the finger and once after the release, while the animation is still
    // pending.
    for (const isLifted of [false, true]) {
      swipe(letter, path, isLifted);
      expect(offsetOf(letter)).toBe('translateX(150px)');
      interrupt();
      expect(offsetOf(letter)).toBe('translateX(0px)');
      if (!isLifted) touch('touchEnd', letter, [150, 0]);
      // After a release this is a late end that must not go back. Otherwise it ends the return
      // begun by lifting, without which the next touch would be given up.
      end({ finished: true });
      rerender(at('first'));
      act(() => appState.change('active'));
    }
  }
  expect(back).not.toHaveBeenCalled();
  // Uninterrupted, the same path does go back, so the zero above is due to the interruptions.
  swipe(letter, path);
  end({ finished: true });
  expect(back).toHaveBeenCalledTimes(1);
});

test('a second finger gives the swipe up', () => {
  const back = vi.fn();
  const { getByText } = render(
    <TogetherBackSurface onBack={back}>
      <Text>Letter</Text>
    </TogetherBackSurface>,
  );
  const letter = getByText('Letter');
  swipe(
    letter,
    [
      [20, 0],
      [90, 0],
    ],
    false,
  );
  // The second finger puts the content back at once, and moving both 100 further must not revive
  // the swipe.
  touch('touchStart', letter, [90, 0], [10, 50]);
  expect(offsetOf(letter)).toBe('translateX(0px)');
  touch('touchMove', letter, [190, 0], [110, 50]);
  touch('touchEnd', letter, [190, 0], [110, 50]);
  settle();
  expect(back).not.toHaveBeenCalled();
});

function Slider() {
  const exclude = useExcludeSwipeReply();
  return (
    <View onTouchStart={exclude}>
      <Text>Slider</Text>
    </View>
  );
}

test('of surfaces inside each other only the inner one goes back, and none while a control inside is used', () => {
  const outer = vi.fn();
  const inner = vi.fn();
  const { getByText } = render(
    <TogetherBackSurface onBack={outer}>
      <TogetherBackSurface onBack={inner}>
        <Text>Letter</Text>
        <Slider />
      </TogetherBackSurface>
    </TogetherBackSurface>,
  );
  swipe(getByText('Letter'), [
    [20, 0],
    [150, 0],
  ]);
  // Needed before the next swipe too: a touch that starts during an animation is given up, and the
  // slider would pass for the wrong reason.
  settle();
  expect([outer.mock.calls.length, inner.mock.calls.length]).toEqual([0, 1]);
  swipe(getByText('Slider'), [
    [20, 0],
    [150, 0],
  ]);
  settle();
  // The counts add up over both swipes, so unchanged numbers mean the slider's touch reached
  // neither surface: `exclude` passes the word outwards.
  expect([outer.mock.calls.length, inner.mock.calls.length]).toEqual([0, 1]);
});
