import { act, cleanup, fireEvent, render } from '@testing-library/react';
import { type ComponentProps, useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { appState } from '@/platform/app-state.memory';
import { LookProvider } from '../../theme/look';
import { SurfaceGradient } from '../../theme/surface-gradient';
import { saveThemePreference } from '../../theme/theme-preference';
import { colors } from '../../theme/themed-styles';
import { warmContrastRatio } from '../../theme/warm-palette';
import { Icon } from '../icons/icon';
import { uiSize } from '../text/ui-scale';
import { goToAppHome, goToAppProfile, watchAppHome } from './app-home';
import { BrandText } from './wordmark';

const drawn = vi.hoisted(() => vi.fn());
vi.mock('react-native-svg', async original => {
  const library = await original<typeof import('react-native-svg')>();
  const Svg = (props: object) => {
    drawn();
    return <library.Svg {...props} />;
  };
  return { ...library, Svg };
});
vi.mock('../icons/svg', async original => {
  const library = await original<typeof import('../icons/svg')>();
  const Svg = (props: ComponentProps<typeof library.Svg>) => {
    drawn();
    return <library.Svg {...props} />;
  };
  return { ...library, Svg };
});

beforeEach(async () => {
  applyLanguage('ru');
  await saveThemePreference('gray-blue');
});

afterEach(cleanup);

const wordmark = (view: { getByTestId(id: string): HTMLElement }) => view.getByTestId('reference-rivu-brand');
const isFlowing = (element: HTMLElement) =>
  [...element.querySelectorAll('div')].some(({ className }) => className.includes('animationDuration'));

test('the name is the one of the language, unless another is asked for', () => {
  applyLanguage('de');
  expect(wordmark(render(<BrandText />)).getAttribute('aria-label')).toBe('Vodudi');
});

test.each([
  [{}, 40.68],
  [{ enlargeAndroid: false }, 37.8],
  [{ matchIos: true }, 36],
])('with %j it is %s high', (options, size) => {
  const view = render(<BrandText {...options} />);
  expect(Number.parseFloat(wordmark(view).style.height)).toBeCloseTo(uiSize(size * 1.2));
});

test('pressed, it asks for the list of chats; who stops listening meanwhile still hears it once', () => {
  const heard: string[] = [];
  const stop = watchAppHome(target => {
    heard.push(target);
    stop();
  });
  const stopSecond = watchAppHome(target => heard.push(`second ${target}`));
  const view = render(<BrandText />);
  fireEvent.click(view.getByRole('button'));
  goToAppProfile();
  stopSecond();
  goToAppHome();
  expect(heard).toEqual(['chats', 'second chats', 'second profile']);
});

test('the gradient flows only in front, in themes that have one, for people who like motion', async () => {
  const view = render(<LookProvider>{() => <BrandText />}</LookProvider>);
  // The page comes first.
  expect(isFlowing(wordmark(view))).toBe(false);
  await vi.waitFor(() => expect(isFlowing(wordmark(view))).toBe(true), 10_000);
  act(() => appState.change('background'));
  expect(isFlowing(wordmark(view))).toBe(false);
  act(() => appState.change('active'));
  expect(isFlowing(wordmark(view))).toBe(true);
  await act(() => saveThemePreference('dark'));
  expect(isFlowing(wordmark(view))).toBe(false);
});

test.each([
  ['dark', false],
  ['blue-accent', false],
  ['blue-accent', true],
] as const)('in the theme %s the still letters can be read, on a header: %s', async (theme, onHeader) => {
  await saveThemePreference(theme);
  const letters = wordmark(render(<BrandText onHeader={onHeader} />)).querySelector('path')!;
  const ground = onHeader ? colors.header : colors.background;
  expect(warmContrastRatio(letters.getAttribute('fill')!, ground)).toBeGreaterThan(2.5);
});

function Screen() {
  const [count, setCount] = useState(0);
  return (
    <button type="button" onClick={() => setCount(count + 1)}>
      {count}
      <Icon name="heart" />
      <BrandText interactive={false} />
      <SurfaceGradient />
    </button>
  );
}

test('a change around them redraws neither icons nor wordmark nor gradients', () => {
  const { container } = render(<Screen />);
  const before = drawn.mock.calls.length;
  fireEvent.click(container.querySelector('button')!);
  expect(container.textContent).toBe('1');
  expect([before > 0, drawn.mock.calls.length]).toEqual([true, before]);
});
