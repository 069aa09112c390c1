/*
 * Checks what `Icon` draws by reading the SVG elements from the page.
 */
import { render } from '@testing-library/react';
import { expect, test } from 'vitest';
import { uiSize } from '../text/ui-scale';
import { Icon, type IconName } from './icon';

function draw(icon: Parameters<typeof Icon>[0]) {
  const { container } = render(<Icon {...icon} />);
  const svg = container.querySelector('svg')!;
  return { svg, paths: [...svg.querySelectorAll('path')] };
}

// The last path is the icon itself. A plus stays hollow though `filled` is asked for, and a phone
// is solid without it.
test.each<[IconName, boolean, string]>([
  ['star', false, 'none'],
  ['star', true, '#ff0000'],
  ['plus', true, 'none'],
  ['phone', false, '#ff0000'],
])('%s, filled: %s, is drawn with the fill %s', (name, filled, fill) => {
  expect(draw({ name, filled, color: '#ff0000' }).paths.at(-1)!.getAttribute('fill')).toBe(fill);
});

// The paper is the first path, below the pencil's. A pale pencil gets none, since white would hide
// it.
test.each([
  ['#153856', '#ffffff'],
  ['#e6eef6', 'none'],
])('what a %s pencil writes is seen on its paper', (color, paper) => {
  expect(draw({ name: 'clearHistory', color }).paths[0]!.getAttribute('fill')).toBe(paper);
});

// “constructor” is found on any plain object through its prototype, so only a check for own names
// keeps it out.
test('an unknown name leaves its place empty', () => {
  for (const name of ['constructor', 'nothing'] as unknown as IconName[]) {
    const { svg, paths } = draw({ name, size: 18 });
    expect([paths.length, Number(svg.getAttribute('width'))]).toEqual([0, uiSize(18)]);
  }
});
