import { act, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { PlainView } from '@/ui/kit/light/plain-view';
import { LookProvider } from '@/ui/theme/look';
import { saveThemePreference } from '@/ui/theme/theme-preference';
import { colors } from '@/ui/theme/themed-styles';
import { TextMessageContent } from './text-content';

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

test('a link in a message takes the colour of a new theme', async () => {
  await saveThemePreference('gray-blue');
  render(<LookProvider>{() => <Message />}</LookProvider>);
  const colorOf = (element: HTMLElement) => getComputedStyle(element).color;
  const before = colorOf(screen.getByRole('link'));
  await act(() => saveThemePreference('dark'));
  expect(colorOf(screen.getByRole('link'))).not.toBe(before);
});

test('nobody turns a link around, so that it reads as another', () => {
  const { container } = render(<Message text={'\u202eten.bank.com'} />);
  expect(container.textContent).toBe('ten.bank.com');
});
