/*
 * Checks how lengths and type are scaled: first the plain functions for windows and chats, then
 * sections and texts rendered into a DOM, where the resulting scale or computed style is read
 * back.
 */
import { render } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, test } from 'vitest';
import { chatUiSize } from './chat-scale';
import { SectionText, SectionTextInput, SectionTypography, useSectionFontScale } from './section-text';
import { androidUiScale, uiSize } from './ui-scale';

// Widths above 440 are capped at 1, and a width of zero, below zero or NaN falls back to 1.
test.each([
  ['android', 360, 360 / 440],
  ['android', 440, 1],
  ['android', 1200, 1],
  ['android', 0, 1],
  ['android', -360, 1],
  ['android', Number.NaN, 1],
  ['ios', 360, 1],
])('on %s a window %s wide scales by %s', (platform, width, scale) => {
  expect(androidUiScale(platform, width)).toBe(scale);
});

test('chats are a little larger than the rest', () => {
  expect(chatUiSize(10)).toBeCloseTo(uiSize(10.6));
  expect(chatUiSize(10, true)).toBe(uiSize(10));
});

type Section = { enabled: boolean; scale?: number };

/**
 * Wraps from the inside out, so the first section in the list becomes the outermost.
 */
const inSections = (sections: Section[], content: ReactNode) =>
  sections.reduceRight(
    (inner, section) => (
      <SectionTypography key="" {...section}>
        {inner}
      </SectionTypography>
    ),
    content,
  );

function Scale() {
  return useSectionFontScale();
}

// A scale of 0.9 loses to the default of 1, and an inner 1.12 to the outer 1.14. A disabled
// section hands on the outer scale and ignores its own.
test.each<[Section[], number]>([
  [[], 1],
  [[{ enabled: true }], 1.06],
  [[{ enabled: true, scale: 0.9 }], 1],
  [
    [
      { enabled: true, scale: 1.14 },
      { enabled: true, scale: 1.12 },
    ],
    1.14,
  ],
  [
    [
      { enabled: true, scale: 1.2 },
      { enabled: false, scale: 2 },
    ],
    1.2,
  ],
])('the sections %j draw their type %s times as large', (sections, scale) => {
  expect(render(inSections(sections, <Scale />)).container.textContent).toBe(String(scale));
});

const sized = { fontSize: 16, lineHeight: 24 };
/**
 * The size a section text assumes when its style names none, already fitted to the window.
 */
const base = uiSize(14);
const inText = (text: ReactNode) => <SectionText>{text}</SectionText>;

// A nested text without a size inherits the outer one, so it grows by 1.2 once, not twice. This
// holds for a pinned one too.
test.each<[string, ReactNode, number, number?, number?]>([
  ['a text with its sizes', <SectionText key="" style={sized} />, 16 * 1.2, 24 * 1.2],
  ['a text without', <SectionText key="" />, base * 1.2],
  ['a field', <SectionTextInput key="" />, base * 1.2],
  ['a text inside a text', inText(<SectionText />), base * 1.2],
  ['a sized text inside a text', inText(<SectionText style={{ fontSize: 16 }} />), 16 * 1.2],
  ['a pinned text', <SectionText key="" matchIos />, base],
  ['a pinned text with its sizes', <SectionText key="" matchIos style={sized} />, 16, 24],
  ['a pinned text inside a text', inText(<SectionText matchIos />), base * 1.2],
  ['a text outside of sections', <SectionText key="" style={sized} />, 16, 24, 1],
])('%s', (_, element, fontSize, lineHeight, scale = 1.2) => {
  const { container } = render(inSections([{ enabled: true, scale }], element));
  // The last element in document order is the innermost one here, so nested cases measure the
  // inner text.
  const style = getComputedStyle([...container.querySelectorAll('*')].at(-1)!);
  expect(Number.parseFloat(style.fontSize)).toBeCloseTo(fontSize);
  // A line height of `normal` parses to NaN and counts as 0, like an expectation left out.
  expect(Number.parseFloat(style.lineHeight) || 0).toBeCloseTo(lineHeight ?? 0);
});
