/*
 * Reads the current theme anew each time one of the envelope colours is read, and takes that
 * theme's own value or else the one in `base`.
 */
import { themePreference } from './theme-preference';
import type { ThemeId } from './themes';

/**
 * Only names listed here get a getter, and `SocialColors` takes its keys from them.
 */
const base = { warm: '#f7eee4', paper: '#fffdf8', envelope: '#e8cbb0', flap: '#f1d8be', accent: '#9d6347' };

type SocialColors = typeof base;

/**
 * Gaps are filled name by name: `mint` has no `paper` and shows `#fffdf8`.
 */
const own: { [id in ThemeId]?: Partial<SocialColors> } = {
  mint: { warm: '#eef1df', envelope: '#bcd6c1', flap: '#d8e6ca', accent: '#386e58' },
  sand: { warm: '#f6e7d5', envelope: '#e9c496', flap: '#f2d7b3', accent: '#895931' },
  lilac: { warm: '#f2e7ee', envelope: '#d6bfd4', flap: '#e8d2de', accent: '#7e577c' },
  dark: { warm: '#33373e', paper: '#2b3644', envelope: '#7b6970', flap: '#9b8486', accent: '#edc4a1' },
};

/** The colours of envelopes under the current theme: read them while drawing, as `colors`. */
export const socialColors: Readonly<SocialColors> = Object.defineProperties(
  {} as SocialColors,
  Object.fromEntries(
    (Object.keys(base) as (keyof SocialColors)[]).map(name => [
      name,
      { enumerable: true, get: () => own[themePreference()]?.[name] ?? base[name] },
    ]),
  ),
);
