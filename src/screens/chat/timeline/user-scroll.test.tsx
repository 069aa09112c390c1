/*
 * Checks when a scroll by the user counts as begun and as ended, and that a hold on the list
 * itself doesn't count as one on the background. Fake timers stand for the waiting, and the
 * reports are gathered in order, so a rest told too early or twice would show up in them.
 */
import { fireEvent, render, renderHook } from '@testing-library/react';
import { type GestureResponderEvent, View } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import { isScreenStill } from '@/basics/still-screen';
import { CancelBackgroundHold } from '@/ui/kit/people/background-hold';
import { useBackgroundHold } from '../wallpaper/background-hold';
import { useUserScroll } from './user-scroll';

afterEach(() => void vi.useRealTimers());

test('a list that flies on while the device is busy has not come to rest', () => {
  vi.useFakeTimers();
  const reports: boolean[] = [];
  const { result } = renderHook(() => useUserScroll(isScrolling => reports.push(isScrolling)));
  const { begin, moved } = result.current;
  moved(0);
  begin();
  // Timers that are due come before what the next frame tells of the list.
  vi.advanceTimersByTime(150);
  // The list is told to have moved only after 150 ms of silence. The one report so far must still
  // be `true`, and the rest may come only in the 400 ms that follow.
  moved(1000);
  expect([reports, isScreenStill()]).toEqual([[true], false]);
  vi.advanceTimersByTime(400);
  expect([reports, isScreenStill()]).toEqual([[true, false], true]);
});

test('a finger is lifted, too, when what it touched has gone', () => {
  vi.useFakeTimers();
  const reports: boolean[] = [];
  const { result } = renderHook(() => useUserScroll(isScrolling => reports.push(isScrolling)));
  const { begin, touches } = result.current;
  // The element is never put into the document, so its `touchend` reaches no view above it. The
  // end of the touch has to be heard on the element itself.
  const target = document.createElement('div');
  touches.onTouchStart({ target } as unknown as GestureResponderEvent);
  begin();
  // A whole second without movement is no rest as long as the finger is down.
  vi.advanceTimersByTime(1000);
  expect(reports).toEqual([true]);
  target.dispatchEvent(new Event('touchend'));
  vi.advanceTimersByTime(1000);
  expect(reports).toEqual([true, false]);
});

/**
 * Shared by both holds and never cleared, so `hold` returns the calls so far, not those of one
 * press.
 */
const held = vi.fn();

function Chat() {
  const { cancel, handlers } = useBackgroundHold(held);
  return (
    <CancelBackgroundHold.Provider value={cancel}>
      <View {...handlers}>
        <List />
      </View>
    </CancelBackgroundHold.Provider>
  );
}

const List = () => (
  <View testID="list" {...useUserScroll(() => {}).touches}>
    <View testID="row" />
  </View>
);

test('a mouse that holds the scroll bar does not hold the background', () => {
  vi.useFakeTimers();
  const chat = render(<Chat />);
  const hold = (id: string) => {
    fireEvent.pointerDown(chat.getByTestId(id), { pointerType: 'mouse', button: 0 });
    vi.advanceTimersByTime(1000);
    return held.mock.calls.length;
  };
  // The order matters: the list adds no call and the row then adds the first. The other way round,
  // both numbers would be 1.
  expect([hold('list'), hold('row')]).toEqual([0, 1]);
});
