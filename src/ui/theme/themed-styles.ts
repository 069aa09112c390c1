import { StyleSheet } from 'react-native';
import { themePreference } from './theme-preference';
import { palette, type ThemeId, type ThemePalette } from './themes';

const currentPalette = perTheme(palette);

/**
 * The colours of the current theme, read at the moment of use: `colors.ink` in a component or a themed style is right,
 * kept in a constant of a module it stays with the old theme.
 */
export const colors: Readonly<ThemePalette> = Object.defineProperties(
  {} as ThemePalette,
  Object.fromEntries(
    Object.keys(palette('gray-blue')).map(name => [
      name,
      { enumerable: true, get: () => currentPalette()[name as keyof ThemePalette] },
    ]),
  ),
);

/**
 * Styles that follow the theme. `build` runs once for each theme in which one of them is read; the styles of a theme
 * stay the same objects for the life of the process.
 */
export function themedStyles<Styles extends StyleSheet.NamedStyles<Styles>>(build: () => Styles): Readonly<Styles> {
  const sheet = perTheme(() => lateSheet(build()));
  return new Proxy({} as Styles, {
    get: (_, name) => Reflect.get(sheet(), name),
    has: (_, name) => Reflect.has(sheet(), name),
    set: () => false,
    ownKeys: () => Reflect.ownKeys(sheet()),
    getOwnPropertyDescriptor: (_, name) => {
      const value = Reflect.getOwnPropertyDescriptor(sheet(), name);
      // A proxy may only describe as fixed what its own target holds.
      return value && { ...value, configurable: true };
    },
  });
}

/** A browser takes a while over each style that it is given, and a page reads few of a sheet: it gets those. */
function lateSheet<Styles extends StyleSheet.NamedStyles<Styles>>(styles: Styles): Styles {
  const sheet = {} as Styles;
  for (const name of Object.keys(styles) as (keyof Styles)[]) {
    const keep = { configurable: true, enumerable: true };
    const get = () => {
      const value = StyleSheet.create({ style: styles[name] }).style;
      Object.defineProperty(sheet, name, { ...keep, value });
      return value;
    };
    Object.defineProperty(sheet, name, { ...keep, get });
  }
  return sheet;
}

function perTheme<Value>(make: (id: ThemeId) => Value): () => Value {
  const made = new Map<ThemeId, Value>();
  return () => {
    const id = themePreference();
    if (!made.has(id)) made.set(id, make(id));
    return made.get(id)!;
  };
}
