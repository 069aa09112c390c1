/*
 * Tests that a long text is first shown cut, and whole after a press.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { WrittenText } from './written-text';

test('nobody hides what stands below with a thousand lines, and all of them can be read', () => {
  applyLanguage('ru');
  const { container } = render(<WrittenText text={`First${'\n'.repeat(1000)}last`} />);
  const shown = () => container.textContent!.split('\n').length;
  // The first 20 of the 1001 lines are “First” and 19 empty ones, which are trimmed away.
  expect(shown()).toBe(1);
  act(() => void fireEvent.click(screen.getByRole('button', { name: 'Показать ещё' })));
  expect([shown(), screen.queryByRole('button')]).toEqual([1001, null]);
});
