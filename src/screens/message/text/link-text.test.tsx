/*
 * Renders whole text messages in a browser DOM and looks at the links and characters that come
 * out. One test changes the theme while a message stands on screen, the others compare the text
 * shown with the text sent.
 */
import { act, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { PlainView } from '@/ui/kit/light/plain-view';
import { LookProvider } from '@/ui/theme/look';
import { saveThemePreference } from '@/ui/theme/theme-preference';
import { colors } from '@/ui/theme/themed-styles';
import { TextMessageContent } from './text-content';

/**
 * `meta` has to hand on its props: in a browser they carry the ref through which the time is
 * measured.
 */
function Message({ text = 'См. example.org/a' }) {
  return (
    <TextMessageContent
      text={text}
      meta={props => <PlainView {...(props as object)} />}
      metaKey=""
      outset={0}
      style={{ color: colors.ink }}
    />
  );
}

// The message keeps the element of its linked text while the text is the same, so a new theme has
// to reach the link by itself.
test('a link in a message takes the colour of a new theme', async () => {
  await saveThemePreference('gray-blue');
  render(<LookProvider>{() => <Message />}</LookProvider>);
  const colorOf = (element: HTMLElement) => getComputedStyle(element).color;
  // Read before the change, since the computed style afterwards knows only the new colour.
  const before = colorOf(screen.getByRole('link'));
  await act(() => saveThemePreference('dark'));
  expect(colorOf(screen.getByRole('link'))).not.toBe(before);
});

test.each([
  ['nobody turns a link around, so that it reads as another', '\u202eten.bank.com', 'ten.bank.com'],
  [
    'a number that was copied from a phone keeps its order among Hebrew words',
    'תתקשר \u202d+972 50-123\u202c',
    'תתקשר \u202a+972 50-123\u202c',
  ],
])('%s', (_, text, shown) => {
  const { container } = render(<Message text={text} />);
  expect(container.textContent).toBe(shown);
});
