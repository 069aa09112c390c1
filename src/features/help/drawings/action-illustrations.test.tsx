/*
 * Checks the picture guide as it is rendered: drawings and fingers against the steps of each
 * topic, nothing for an unknown topic, and new colours after a change of theme.
 */
import { act, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { LookProvider } from '@/ui/theme/look';
import { saveThemePreference } from '@/ui/theme/theme-preference';
import { palette } from '@/ui/theme/themes';
import { helpActionCatalogue } from '../texts/action-steps';
import { HelpActionIllustrations } from './action-illustrations';

test('each step has a picture, and a finger where one is needed', () => {
  for (const [topic, steps] of Object.entries(helpActionCatalogue)) {
    const { unmount } = render(<HelpActionIllustrations topicId={topic} />);
    const drawings = screen.getAllByTestId(/^help-action-drawing-/);
    // The ring around the finger's tip.
    const hasFinger = drawings.map(drawing => drawing.querySelector('circle[r="17"], circle[r="21"]') !== null);
    // Comparing whole lists also checks that there are as many drawings as steps.
    expect(hasFinger, topic).toEqual(steps.map(({ gesture }) => gesture !== 'none'));
    // Otherwise the drawings of this topic would be found again with the next one.
    unmount();
  }
});

test('there is nothing for what is no topic', () => {
  // Each plain object inherits a member of this name, so a bare lookup in the catalogue would find
  // something.
  const { container } = render(<HelpActionIllustrations topicId="constructor" />);
  expect(container.innerHTML).toBe('');
});

test('a picture takes the colours of another theme at once', async () => {
  render(<LookProvider>{() => <HelpActionIllustrations topicId="calls" />}</LookProvider>);
  await act(() => saveThemePreference('dark'));
  const { surface } = palette('dark');
  for (const drawing of screen.getAllByTestId(/^help-action-drawing-/)) {
    expect(drawing.querySelector('rect')!.getAttribute('fill')).toBe(surface);
  }
});
