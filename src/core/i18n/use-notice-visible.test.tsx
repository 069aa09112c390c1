/*
 * Checks how long a notice stays on screen, using a false clock, and how its plain text is
 * gathered from nested elements.
 */
import { act, render } from '@testing-library/react';
import { createElement } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { serverTimeoutNotice } from './readable-errors';
import { noticeText, useNoticeVisible } from './use-notice-visible';

afterEach(() => vi.useRealTimers());

function Notice({ text }: { text: string }) {
  return useNoticeVisible(text) && text;
}

test('shows each new notice for its time, and a plain time-out never', () => {
  vi.useFakeTimers();
  const { container, rerender } = render(<Notice text="Первая" />);
  const show = (text: string) => rerender(<Notice text={text} />);
  const pass = (time: number) => act(() => vi.advanceTimersByTime(time));

  pass(9_999);
  expect(container.textContent).toBe('Первая');
  pass(1);
  expect(container.textContent).toBe('');
  // Drawing the same text again starts no new timer, so it stays hidden.
  show('Первая');
  expect(container.textContent).toBe('');
  show('Вторая');
  pass(5_000);
  // A change of text drops the timer with 5 seconds left and starts a full 10, so 9,999 ms later
  // the notice still shows.
  show('Первая');
  pass(9_999);
  expect(container.textContent).toBe('Первая');
  show(serverTimeoutNotice);
  expect(container.textContent).toBe('');
});

test('reads the plain text of a notice through its elements', () => {
  const unit = createElement('b', { key: 'unit' }, ' ', createElement('i', null, 'минуты'));
  // `false` and `null` add nothing, as on screen, while the number 3 does.
  expect(noticeText(['Осталось ', 3, false, null, unit])).toBe('Осталось 3 минуты');
});
