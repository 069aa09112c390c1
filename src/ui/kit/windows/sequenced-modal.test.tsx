/*
 * Renders windows into a browser page under a false clock and checks what they share with one
 * another: the count of covers over the chat, the order in which they lie, the back key, the focus
 * and the drawn call. Time passes only where a test moves it, so an expectation right after a
 * rerender tells what happens at once. Covers, open windows and the provided call overlay live in
 * modules and outlast a single render, so a test has to give back what it takes.
 */
import { act, cleanup, render } from '@testing-library/react';
import type { ReactNode } from 'react';
import { Text, TextInput } from 'react-native';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appState } from '@/platform/app-state.memory';
import { coverChatWithMedia, mediaViewerCount, useAppVisible, useMediaViewerVisible } from './chat-cover';
import { provideCallOverlay, SequencedModal } from './sequenced-modal';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const isOnScreen = (text: string) => document.body.textContent?.includes(text);
const pass = (milliseconds: number) => act(() => vi.advanceTimersByTime(milliseconds));
/**
 * Slightly longer than a frame at 60 per second, so each call lets one frame callback run.
 */
const frame = () => pass(17);
/**
 * Sent to the document itself, where the web version of the back key listens, so it doesn't matter
 * what has the focus.
 */
const pressBack = () => act(() => void document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })));

// One cover from outside and one from the first window make 2, as the closed window holds none;
// opening it makes 3. Unmounting and releasing leave 1, and the second `release` changes nothing.
// The last cover goes as soon as `visible` turns false, with no time passing.
test('windows cover the chat while they are shown, and each gives back its cover once', () => {
  const release = coverChatWithMedia();
  const view = render(<SequencedModal />);
  const second = render(<SequencedModal visible={false} />);
  expect(mediaViewerCount()).toBe(2);
  second.rerender(<SequencedModal visible />);
  expect(mediaViewerCount()).toBe(3);
  view.unmount();
  release();
  release();
  expect(mediaViewerCount()).toBe(1);
  second.rerender(<SequencedModal visible={false} />);
  expect(mediaViewerCount()).toBe(0);
});

function Screen() {
  return `${useMediaViewerVisible()} ${useAppVisible()}`;
}

test('a screen follows covers and whether the app is in front', () => {
  const { container } = render(<Screen />);
  const release = coverChatWithMedia();
  act(() => appState.change('inactive'));
  expect(container.textContent).toBe('true false');
  act(release);
  act(() => appState.change('active'));
  expect(container.textContent).toBe('false true');
});

// No frame passes after the second render, so a changed style that started the wait again would be
// caught here.
test('a window under the status bar waits two frames for its style, and a later style never hides it', () => {
  const view = render(
    <SequencedModal edgeToEdgeBarStyle="dark-content">
      <Text>Picture</Text>
    </SequencedModal>,
  );
  frame();
  expect(isOnScreen('Picture')).toBe(false);
  frame();
  expect(isOnScreen('Picture')).toBe(true);
  view.rerender(
    <SequencedModal edgeToEdgeBarStyle="light-content">
      <Text>Picture</Text>
    </SequencedModal>,
  );
  expect(isOnScreen('Picture')).toBe(true);
});

// Reopening after 100 ms has to call off the report that was under way, or it would arrive within
// the next 1000 ms. The second window closes without an animation, and has to be reported once all
// the same.
test('a closing is reported once, whether or not the system reports it; a window opened again was not closed', () => {
  const closed = vi.fn();
  // No animation ever ends in this browser: it stays as silent as Android.
  const at = (visible: boolean) => <SequencedModal visible={visible} animationType="fade" onDismiss={closed} />;
  const view = render(at(true));
  view.rerender(at(false));
  pass(100);
  view.rerender(at(true));
  pass(1000);
  expect(closed).not.toHaveBeenCalled();
  view.rerender(at(false));
  pass(1000);
  expect(closed).toHaveBeenCalledTimes(1);

  const reported = vi.fn();
  const silent = render(<SequencedModal animationType="none" onDismiss={reported} />);
  silent.rerender(<SequencedModal animationType="none" onDismiss={reported} visible={false} />);
  pass(1000);
  expect(reported).toHaveBeenCalledTimes(1);
});

// Both windows keep their place in the list, with First written before Second, but Second is
// opened first. So the text has to read Second, then First, and the key has to reach First. The
// handlers only note the name; a window closes when the next `rerender` leaves it out of the
// string.
test('the window opened last lies above the others, wherever it was written, and alone hears the back key', () => {
  const closed: string[] = [];
  const windows = (open: string) =>
    ['First', 'Second'].map(name => (
      <SequencedModal
        key={name}
        visible={open.includes(name)}
        animationType="fade"
        onRequestClose={() => closed.push(name)}
      >
        <Text>{name}</Text>
      </SequencedModal>
    ));
  const view = render(windows('Second'));
  view.rerender(windows('Second First'));
  expect(document.body.textContent).toMatch(/Second.*First/);
  pressBack();
  // It fades out now: the next key is meant for the other one.
  view.rerender(windows('Second'));
  pressBack();
  expect(closed).toEqual(['First', 'Second']);
  view.unmount();
});

/**
 * The small "c" in "Waiting call" matters: the search for "Call" heeds case, so it finds only a
 * host that is active.
 */
function CallHost({ active, children }: { active: boolean; children: ReactNode }) {
  return [active ? 'Call' : 'Waiting call', children];
}

// `autoFocus` moves the focus while the window is being put on the page. A window that noted the
// earlier focus only afterwards would note its own field and have nothing to go back to.
test('a window whose field takes the focus by itself gives it back, too', () => {
  const at = (isOpen: boolean) => (
    <>
      <TextInput testID="opener" />
      {isOpen && (
        <SequencedModal>
          <TextInput testID="field" autoFocus />
        </SequencedModal>
      )}
    </>
  );
  const { getByTestId, rerender } = render(at(false));
  getByTestId('opener').focus();
  rerender(at(true));
  expect(document.activeElement).toBe(getByTestId('field'));
  rerender(at(false));
  expect(document.activeElement).toBe(getByTestId('opener'));
});

test('a running call is drawn in every window but its own, and is closed before the window', () => {
  // Read by the hook below at each render, so it has to be set before a window is rendered.
  let isInsideCall = false;
  const call = vi.fn();
  provideCallOverlay({
    CallOverlayHost: CallHost,
    useCallOverlayWindowEnabled: () => !isInsideCall,
    useCallOverlayRequestClose: () => call,
  });
  const close = vi.fn();
  const view = render(<SequencedModal onRequestClose={close} />);
  pressBack();
  expect([isOnScreen('Call'), call.mock.calls.length, close.mock.calls.length]).toEqual([true, 1, 0]);
  // Has to go before the loop, as its "Call" would still be found on the page there.
  view.unmount();

  // The last one lets the call into no window: none of another test has it.
  for (const [inside, callOverlayHost] of [
    [false, false],
    [true, true],
  ] as const) {
    // Either reason alone keeps the call out: first the window declines the host though the hook
    // allows it, then the hook refuses though the window wants it. Both times the key goes to the
    // window's own `close`, which makes 2, while `call` stays at 1.
    isInsideCall = inside;
    const other = render(<SequencedModal onRequestClose={close} callOverlayHost={callOverlayHost} />);
    pressBack();
    expect(isOnScreen('Call')).toBe(false);
    other.unmount();
  }
  expect([call.mock.calls.length, close.mock.calls.length]).toEqual([1, 2]);
});
