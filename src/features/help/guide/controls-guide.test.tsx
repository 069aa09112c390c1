/*
 * Renders the whole guide and works it by its accessible names, which are the English ones, so the
 * language must not be Russian here.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { ControlsGuide } from './controls-guide';
import { guideScenes } from './guide-copy';

afterEach(cleanup);

const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));
const explained = () => screen.getByTestId('guide-explanation').textContent;

test('each diagram shows all its controls once, and begins with the first one', () => {
  render(<ControlsGuide />);
  // The text of neighbouring elements is joined without a space, hence “7Name”.
  expect(explained()).toContain('CONTROL 1 OF 7Name at the top');
  for (const { title, controls } of guideScenes) {
    press(title[1]);
    const tiles = screen.getAllByTestId(/^guide-control-/).map(tile => tile.getAttribute('aria-label'));
    // A missing or doubled tile in a layout fails here. The sort is by text, so it suits scenes of
    // up to nine controls: “10.” would come before “2.”.
    expect(tiles.sort()).toEqual(controls.map((control, index) => `${index + 1}. ${control.title[1]}`));
    expect(explained()).toContain(`CONTROL 1 OF ${controls.length}${controls[0]!.title[1]}`);
    // Leaves the last control chosen, so the next round proves that a new scene starts at 1.
    press(tiles.at(-1)!);
  }
});

test('the pager goes from the first control to the last one', () => {
  render(<ControlsGuide />);
  press('Together');
  const isOff = (name: string) => screen.getByRole('button', { name }).getAttribute('aria-disabled') === 'true';
  expect(isOff('Previous control')).toBe(true);
  for (const place of [2, 3, 4]) {
    press('Next control');
    expect(explained()).toContain(`CONTROL ${place} OF 4`);
  }
  expect(isOff('Next control')).toBe(true);
  press('Previous control');
  expect(explained()).toContain('CONTROL 3 OF 4');
});
