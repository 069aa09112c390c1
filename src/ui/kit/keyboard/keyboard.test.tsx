/*
 * Checks how containers and scrolled fields make room for the on-screen keyboard. A keyboard held
 * in memory is moved by hand, layout is faked through element properties, and fake timers let the
 * awaited frames pass. The two calculations are tried with plain numbers first, then the
 * components that use them.
 */
import { act, fireEvent, render } from '@testing-library/react';
import { createRef, type RefObject } from 'react';
import { type ScrollView, Text, TextInput, View } from 'react-native';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { keyboard } from '@/platform/keyboard.memory';
import { CardWindow } from '../windows/card-window';
import { androidComposerMaxHeight, useComposerViewport } from './composer-viewport';
import { ServiceScrollView, serviceKeyboardOffset } from './service-scroll-view';

// This browser lays nothing out: a test says where elements are.
const place = { top: 100, height: 600 };

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(HTMLElement.prototype, 'offsetTop', 'get').mockImplementation(() => place.top);
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockImplementation(() => place.height);
});
afterEach(() => {
  // The keyboard is shared by all tests here, so it is put away for the next one, inside `act`
  // because a component may still be listening.
  act(() => keyboard.change(null));
  vi.useRealTimers();
  vi.restoreAllMocks();
  Object.assign(place, { top: 100, height: 600 });
});

const pass = (milliseconds: number) => act(() => vi.advanceTimersByTime(milliseconds));

// The limit is the keyboard's edge less the container's top: 500 - 100 = 400. At 600 the container
// begins below that edge, and the negative result becomes 0.
test.each([
  [600, 500, 0],
  [100, 500, 400],
  [100, null, undefined],
  [100, -1, undefined],
  [Number.NaN, 500, undefined],
])('a container at %s below a keyboard at %s may be %s high', (viewport, top, height) => {
  expect(androidComposerMaxHeight(viewport, top)).toBe(height);
});

// The numbers are the field's place, the present offset, the height in sight and the offset to go
// to; undefined means no scrolling. Below the keyboard, 152 is 500 + 40 - 400 with 12 to spare;
// hidden above, 93 is 105 less the same 12.
test.each([
  ['below the keyboard', { top: 500, height: 40 }, 0, 400, 152],
  ['hidden above', { top: 105, height: 40 }, 100, 400, 93],
  ['near the beginning', { top: 4, height: 40 }, 2, 400, 0],
  ['in sight', { top: 200, height: 40 }, 100, 400, undefined],
  ['higher than the room', { top: 60, height: 30 }, 0, 40, 50],
  ['that fills the room, wherever people write in it', { top: 60, height: 900 }, 300, 400, undefined],
  ['that ends above the keyboard with its last lines', { top: 60, height: 900 }, 700, 400, 572],
  ['without room', { top: 60, height: 30 }, 0, 0, undefined],
  ['not laid out', { top: 60, height: 0 }, 0, 400, undefined],
])('a field %s', (_, field, offset, viewport, next) => {
  expect(serviceKeyboardOffset(field, offset, viewport)).toBe(next);
});

function Composer() {
  const { ref, onLayout, style } = useComposerViewport();
  return <View ref={ref} onLayout={onLayout} style={style} testID="composer" />;
}

test('a container ends above the keyboard, also one that was up before, and is free the moment it leaves', () => {
  // Before the first drawing, so no change is reported to the container: it has to ask for the
  // keyboard's position when it mounts.
  keyboard.change(500);
  const { getByTestId } = render(<Composer />);
  const limit = () => getByTestId('composer').style.maxHeight;
  pass(50);
  expect(limit()).toBe('400px');

  act(() => keyboard.change(400));
  pass(50);
  expect(limit()).toBe('300px');
  // This would give 299.7, less than half a pixel from 300, so the known limit stays.
  act(() => keyboard.change(399.7));
  pass(50);
  expect(limit()).toBe('300px');

  act(() => keyboard.change(300));
  pass(17);
  // Leaving clears the limit at once, without waiting for a frame. The later check shows that no
  // measurement still under way brings it back.
  act(() => keyboard.change(null));
  expect(limit()).toBe('');
  pass(50);
  expect(limit()).toBe('');
});

test('a card stands in what the keyboard leaves of the screen', () => {
  const { getByText } = render(
    <CardWindow onClose={() => {}}>
      <Text>Card</Text>
    </CardWindow>,
  );
  act(() => keyboard.change(400));
  pass(50);
  expect(getByText('Card').parentElement!.parentElement!.style.maxHeight).toBe('300px');
});

test('the field with the focus is scrolled into what the keyboard leaves free, and nothing else is', async () => {
  const ref: RefObject<ScrollView | null> = createRef();
  const { getByTestId } = render(
    <>
      <ServiceScrollView ref={ref}>
        <TextInput testID="field" />
      </ServiceScrollView>
      <TextInput testID="outside" />
    </>,
  );
  const scrollTo = vi.spyOn(ref.current!, 'scrollTo');
  const field = getByTestId('field');
  // Takes the place of the common layout: only the field lies at 500, everything else at 0. These
  // are no arrow functions because they need `this`, the element that is asked.
  vi.spyOn(HTMLElement.prototype, 'offsetTop', 'get').mockImplementation(function (this: HTMLElement) {
    return this === field ? 500 : 0;
  });
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockImplementation(function (this: HTMLElement) {
    return this === field ? 40 : 600;
  });
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 400, 600));

  // The focus is outside the scrolling area, so the rising keyboard must not move it.
  act(() => getByTestId('outside').focus());
  act(() => keyboard.change(300));
  pass(50);
  expect(scrollTo).not.toHaveBeenCalled();
  act(() => field.focus());
  fireEvent.focus(field);
  pass(50);
  await act(async () => {});
  // 500 + 40 + 12 - 300 = 252: the field's lower edge and the spare room, less what the keyboard
  // leaves.
  expect(scrollTo).toHaveBeenCalledExactlyOnceWith({ y: 252, animated: true });
});
