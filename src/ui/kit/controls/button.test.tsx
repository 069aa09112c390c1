/*
 * Checks the button from outside: its click and action, its colour after a change of theme, and
 * its height on different pages. The theme and the sound live outside the components and outlast a
 * test, so the theme is set back after each one.
 */
import { act, cleanup, fireEvent, render } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { LookProvider } from '../../theme/look';
import { saveThemePreference } from '../../theme/theme-preference';
import { Page } from '../pages/page';
import { uiSize } from '../text/ui-scale';
import { Button, provideButtonSound } from './button';

// Unmounts first, so that no button is left to redraw when the theme goes back to the one the next
// test starts from.
afterEach(async () => {
  cleanup();
  await act(() => saveThemePreference('gray-blue'));
});

test('a press clicks and acts, a disabled button does neither', () => {
  const [press, click] = [vi.fn(), vi.fn()];
  provideButtonSound(click);
  const { getByRole, rerender } = render(<Button onPress={press}>Go</Button>);
  fireEvent.click(getByRole('button', { name: 'Go' }));
  expect([press.mock.calls.length, click.mock.calls.length]).toEqual([1, 1]);
  rerender(
    <Button onPress={press} disabled>
      Go
    </Button>,
  );
  fireEvent.click(getByRole('button'));
  // Still one each: the press on the disabled button added nothing.
  expect([press.mock.calls.length, click.mock.calls.length]).toEqual([1, 1]);
});

test('a button follows the theme at once', async () => {
  const { getByRole } = render(
    <LookProvider>
      {() => (
        <Button onPress={() => {}} secondary>
          Go
        </Button>
      )}
    </LookProvider>,
  );
  const background = () => getComputedStyle(getByRole('button')).backgroundColor;
  // This is `#d8eaf7`, the colour that `button.tsx` keeps for secondary buttons in the theme
  // gray-blue alone.
  expect(background()).toContain('216, 234, 247');
  await act(() => saveThemePreference('mint'));
  expect(background()).toContain('228, 243, 236');
});

// The third name begins like the others and yet keeps the full height: comparing the mere
// beginning "connect" would be too coarse.
test.each([
  ['connect-code', 36],
  ['connect:anna', 36],
  ['connected', 56],
])('on the page "%s" a button is %s high', (screen, height) => {
  const { getByRole } = render(
    <Page screen={screen}>
      <Button onPress={() => {}}>Go</Button>
    </Page>,
  );
  expect(Number.parseFloat(getComputedStyle(getByRole('button')).minHeight)).toBeCloseTo(uiSize(height));
});
