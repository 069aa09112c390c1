/*
 * Runs the themes from storage to screen: what a palette derives, what loading and saving do to
 * the current theme, and how colours, styles and drawn components follow it. The current theme and
 * the stored value belong to modules and outlive a single test, so each test starts from a saved
 * `gray-blue`. Later steps switch themes by saving, which also tells the listeners.
 */
import { act, render } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { LookProvider } from './look';
import { loadThemePreference, saveThemePreference, themePreference, watchThemePreference } from './theme-preference';
import { colors, themedStyles } from './themed-styles';
import { palette, type ThemePalette, themes, validTheme } from './themes';

beforeEach(async () => {
  // Has to come before the save: a hook left by the test of a full disk would make it fail.
  keyValueStore.beforeWrite = undefined;
  await saveThemePreference('gray-blue');
});

// `mint` has a contact panel, so its card is `#ffffff` although its surface is `#fcfffd`; `lilac`
// has none, and its card takes the surface, `#fefcff`.
test.each<[Parameters<typeof palette>[0], Partial<ThemePalette>]>([
  ['gray-blue', { contactCall: '#e0edf6', contactCallBorder: '#c6dbea', contactList: '#edf3f8' }],
  ['mint', { contactCard: '#ffffff', contactList: '#ffffff', surface: '#fcfffd' }],
  ['lilac', { contactCall: '#eee7f8', contactCallBorder: 'transparent', contactCard: '#fefcff' }],
  ['blue-accent', { nav: '#254560' }],
  ['dark', { homeBackground: '#1a2633', contactList: '#1a2633', nav: '#202e3d' }],
  ['alternative', { nav: '#ffffffed', contactList: '#fbfdff', homeBackground: '#fbfdff' }],
])('%s derives what depends on its other colours', (id, expected) => {
  expect(palette(id)).toMatchObject(expected);
});

test('a stored theme comes back; without a known one the default does', async () => {
  const heard = vi.fn();
  const stop = watchThemePreference(heard);
  for (const [stored, id] of [
    ['dark', 'dark'],
    ['Dark', 'gray-blue'],
    ['lilac', 'lilac'],
    [null, 'gray-blue'],
  ] as const) {
    // `null` stands for a device on which nothing is stored.
    if (stored) await keyValueStore.setItem('roda.theme.v1', stored);
    else await keyValueStore.removeItem('roda.theme.v1');
    expect(await loadThemePreference()).toBe(id);
  }
  expect(heard).toHaveBeenCalledTimes(4);
  stop();
  // Ids are compared with those in the list, so a name that every plain object inherits finds
  // nothing.
  expect(validTheme('constructor')).toBe('gray-blue');
});

test('a theme that could not be stored is not shown either', async () => {
  const heard = vi.fn();
  const stop = watchThemePreference(heard);
  keyValueStore.beforeWrite = () => {
    throw new Error('disk full');
  };
  await expect(saveThemePreference('mint')).rejects.toThrow('disk full');
  // The write is awaited before `current` changes and listeners hear of it, hence the old theme
  // and no call.
  expect([themePreference(), heard.mock.calls.length]).toEqual(['gray-blue', 0]);
  stop();
});

test('colours and styles answer for the theme of the moment, also when copied or listed', async () => {
  // Only the dark theme has this ink, so `night` shows that the set of names, too, belongs to the
  // theme.
  const styles = themedStyles(() => ({ title: { color: colors.ink }, ...(colors.ink === '#e6eef6' && { night: {} }) }));
  expect([colors.ink, styles.title.color, Object.keys(styles)]).toEqual(['#153856', '#153856', ['title']]);
  await saveThemePreference('dark');
  // Spreading and `in` go through other traps of the proxy than a plain read does.
  expect([{ ...colors }.ink, { ...styles }.title.color, 'night' in styles]).toEqual(['#e6eef6', '#e6eef6', true]);
});

const drawn = vi.fn();
const built = vi.fn();
const titleStyles = themedStyles(() => {
  built(themePreference());
  return { title: { color: colors.ink } };
});

function Title() {
  drawn(titleStyles.title.color);
  return null;
}

test('a switch of themes builds one sheet for each, and draws once', async () => {
  const view = render(<LookProvider>{() => <Title />}</LookProvider>);
  const first = titleStyles.title;
  for (const id of ['dark', 'dark', 'gray-blue', 'dark', 'gray-blue'] as const)
    await act(() => saveThemePreference(id));
  expect(built.mock.calls).toEqual([['gray-blue'], ['dark']]);
  expect(titleStyles.title).toBe(first);
  // One first drawing and four real changes; the second `dark` notifies as well, but the snapshot
  // is the same, so React draws nothing.
  expect(drawn).toHaveBeenCalledTimes(5);
  view.unmount();
});

test('every theme has the same colours, each in a form that all readers know', () => {
  for (const { id } of themes) {
    // The order counts here too; it holds because each table begins with a spread of `grayBlue`.
    expect(Object.keys(palette(id))).toEqual(Object.keys(colors));
    for (const value of Object.values(palette(id))) expect(value).toMatch(/^(#[\da-f]{6}([\da-f]{2})?|transparent)$/);
  }
});
