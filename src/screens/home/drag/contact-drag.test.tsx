/*
 * Drives createVirtualContactDrag with a simulated list: views that report computed positions, a
 * scroll offset held in a variable, and fake timers. The tests follow a press through hold, move
 * and drop, and check who is lifted, what the target is and which callbacks ran. Moving the offset
 * moves every row, so scrolling during a drag can be tested without rendering anything.
 */
import type { View } from 'react-native';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { createVirtualContactDrag, type VirtualContactDrag } from './contact-drag';
import type { Point } from './drop-target';

const ROW = 100;
const HEIGHT = 600;

/**
 * Shared with the callbacks of the drag, which read them at each call. A test can thus scroll the
 * list or disable the rows in the middle of a drag.
 */
let scrolled: number;
let disabled: boolean;
let drag: VirtualContactDrag;
const held = vi.fn();
const dropped = vi.fn(async (_id: string, _target: string) => {});

/**
 * The position is a function, so each measurement sees the current offset. It is reported at once,
 * within the call.
 */
const viewAt = (top: () => number, height: number) =>
  ({
    measureInWindow: (report: (x: number, y: number, width: number, height: number) => void) =>
      report(0, top(), 300, height),
  }) as unknown as View;

// Twenty rows in a list that shows six, and a card of the favourites that lies over the third.
beforeEach(() => {
  vi.useFakeTimers();
  scrolled = 0;
  disabled = false;
  drag = createVirtualContactDrag({
    viewport: () => viewAt(() => 0, HEIGHT),
    scroll: () => ({ offset: scrolled, contentHeight: 20 * ROW, height: HEIGHT }),
    scrollTo(offset) {
      scrolled = offset;
    },
  });
  // A row's place in the window is its place in the list less the offset: row 5 is at 500, and at
  // 200 once 300 has been scrolled.
  const join = (id: string, group: string, place: number) =>
    drag.join({
      id,
      group,
      node: viewAt(() => place * ROW - scrolled, ROW),
      isDisabled: () => disabled,
      onHold: () => held(id),
      onDrop: target => dropped(id, target),
    });
  for (let place = 0; place < 20; place++) join(`row ${place}`, 'contacts', place);
  join('card', 'favorites', 2);
});
// The drag is cancelled while the fake timers are still in place. Clearing the mocks forgets calls
// but not return values, so the promise that a test gave to dropped has to be replaced.
afterEach(() => {
  drag.cancel();
  vi.useRealTimers();
  vi.clearAllMocks();
  dropped.mockResolvedValue();
});

/**
 * The asynchronous form also lets promises settle; pass(0) is enough to see what follows a stored
 * drop.
 */
const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);
/**
 * The middle of a row before any scrolling: row(1) is at y 150, between 100 and 200.
 */
const row = (place: number): Point => ({ x: 150, y: (place + 0.5) * ROW });

test('who is held, moved over another one and let go is dropped there', async () => {
  // With false as its last argument the press has to be held first; with true the drag begins at
  // once.
  drag.press('row 1', row(1), false);
  await pass(499);
  expect(held).not.toHaveBeenCalled();
  await pass(50);
  expect(held).toHaveBeenCalledExactlyOnceWith('row 1');
  drag.move(row(3), 1);
  await pass(50);
  expect([drag.lifted()?.id, drag.target()]).toEqual(['row 1', 'row 3']);
  // Keeps the promise open until the test resolves it, to look at the state between the drop and
  // its being stored.
  let stored = () => {};
  dropped.mockReturnValue(
    new Promise(resolve => {
      stored = resolve;
    }),
  );
  drag.drop();
  expect(dropped).toHaveBeenCalledExactlyOnceWith('row 1', 'row 3');
  // Back in its old place it would flash there.
  expect([drag.lifted()?.id, drag.target()]).toEqual(['row 1', undefined]);
  stored();
  await pass(0);
  expect(drag.lifted()).toBeUndefined();
});

test.each([
  ['the next frame', () => pass(0)],
  ['anything is measured', () => {}],
])('a drag that is over before %s counts, too', async (_, begin) => {
  drag.press('row 1', row(1), true);
  await begin();
  drag.move(row(3), 1);
  drag.drop();
  await pass(0);
  expect(dropped).toHaveBeenCalledExactlyOnceWith('row 1', 'row 3');
});

test('whoever leaves the list as a drag begins does not hold it up', async () => {
  // Of a view that has gone nothing is heard.
  const node = { measureInWindow() {} } as unknown as View;
  // Its view never reports a position, so a drag that kept waiting for it would never find a
  // target.
  const gone = { id: 'gone', group: 'contacts', node, isDisabled: () => true, onHold() {}, onDrop: async () => {} };
  const leave = drag.join(gone);
  drag.press('row 1', row(1), true);
  leave();
  await pass(150);
  drag.move(row(3), 1);
  drag.drop();
  expect(dropped).toHaveBeenCalledExactlyOnceWith('row 1', 'row 3');
});

// The card and row 2 share a place but not a group. Over row 3 the card is lifted, once, yet has
// nowhere to be dropped.
test('a card has nothing to do with the rows below it', async () => {
  drag.press('card', row(2), true);
  await pass(50);
  drag.move(row(3), 1);
  await pass(50);
  drag.drop();
  expect([held.mock.calls.length, dropped.mock.calls.length]).toEqual([1, 0]);
});

// The boolean tells whether the drag begins at once. Those that don't are interrupted after 50 ms,
// well before the hold is due.
test.each<[string, boolean, () => void]>([
  ['a finger that moves before the hold, as to scroll', false, () => drag.move({ x: 150, y: 170 }, 1)],
  ['a tap', false, () => drag.drop()],
  ['a second finger', true, () => drag.move(row(3), 2)],
  ['a drag that the system takes away', true, () => drag.cancel()],
  [
    'a change that is being stored',
    true,
    () => {
      disabled = true;
    },
  ],
])('%s moves nobody', async (_, isAtOnce, happen) => {
  drag.press('row 1', row(1), isAtOnce);
  await pass(50);
  if (isAtOnce) drag.move(row(3), 1);
  await pass(50);
  happen();
  // Longer than a hold takes, so a timer that had survived the interruption would show up in held.
  await pass(1000);
  drag.drop();
  // Whoever was lifted at once has been held one time, the others never; in no case is anything
  // dropped.
  expect([drag.isDragging(), held.mock.calls.length, dropped.mock.calls.length]).toEqual([false, Number(isAtOnce), 0]);
});

test('near its lower end the list scrolls under the finger, as far as it goes', async () => {
  const edge = { x: 150, y: HEIGHT - uiSize(30) };
  drag.press('row 5', edge, true);
  await pass(500);
  // Resting near the edge doesn't scroll yet: the finger has to move first, here by 20 to the
  // side.
  expect(scrolled).toBe(0);
  drag.move({ ...edge, x: 170 }, 1);
  await pass(1000);
  expect(scrolled).toBeGreaterThan(uiSize(400));
  expect(scrolled).toBeLessThan(uiSize(450));
  await pass(5000);
  // Twenty rows of 100 less the 600 that are visible: the offset stops at 1400, however long the
  // finger stays.
  expect(scrolled).toBe(20 * ROW - HEIGHT);
  drag.drop();
  // The finger hasn't moved since, but the list has: the last row now lies under it and becomes
  // the target.
  expect(dropped).toHaveBeenCalledExactlyOnceWith('row 5', 'row 19');
});
