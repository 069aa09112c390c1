import { within } from '@/basics/within';
import { themePreference } from './theme-preference';
import { palette, type ThemePalette } from './themes';

/** The warmer colours of letters and of everything two people do together, each as #rrggbb, but for `scrim`. */
export type WarmPalette = {
  dark: boolean;
  bg: string;
  paper: string;
  /** Over what lies behind a sheet. */
  scrim: string;
  ink: string;
  muted: string;
  line: string;
  /** Carries text in `onAccent`. */
  accent: string;
  onAccent: string;
  error: string;
  accentSoft: string;
  rose: string;
  mint: string;
  honey: string;
  lilac: string;
  peach: string;
  sky: string;
};

type Base = Pick<ThemePalette, 'background' | 'surface' | 'ink' | 'line' | 'blue' | 'blueLight'> &
  Partial<Pick<ThemePalette, 'onAccent' | 'red'>>;

const READABLE = 4.5;
const DARK_BELOW = 0.28;
const ACCENT_STEPS = 20;

export function warmTogetherPalette(theme: Base = palette(themePreference())): WarmPalette {
  const { background, surface, ink } = theme;
  const dark = luminance(background) < DARK_BELOW;
  const onAccent = theme.onAccent ?? (dark ? '#153856' : '#ffffff');
  const tint = (pigment: string) => mixWarmColor(surface, pigment, dark ? 0.22 : 0.47);
  return {
    dark,
    bg: background,
    paper: surface,
    scrim: dark ? '#081522b8' : '#1832466b',
    ink,
    muted: mixWarmColor(ink, background, dark ? 0.1 : 0.18),
    line: mixWarmColor(theme.line, surface, 0.34),
    accent: readableAccent(theme.blue, ink, onAccent),
    onAccent,
    error: theme.red ?? (dark ? '#ff99a8' : '#b43a4e'),
    accentSoft: theme.blueLight,
    rose: tint('#f7c5d1'),
    mint: tint('#c5e5d0'),
    honey: tint('#f5d889'),
    lilac: tint('#d7caef'),
    peach: tint('#f3c6ac'),
    sky: tint('#bce0ed'),
  };
}

/** The same on the paper of a sketchbook, in light themes. */
export function togetherSketchPalette(): WarmPalette {
  const warm = warmTogetherPalette();
  if (warm.dark) return warm;
  return {
    ...warm,
    bg: '#fff7f1',
    paper: '#fffbf9',
    ink: '#202340',
    muted: '#565b73',
    line: '#e7e2e7',
    accent: '#647eb3',
    onAccent: '#ffffff',
    accentSoft: '#e5edfa',
    rose: '#f9e9eb',
    mint: '#edf3e2',
    honey: '#fff8e7',
    lilac: '#eeebf8',
    peach: '#ffdfd0',
    sky: '#dbe9fb',
  };
}

/** The colour `weight` of the way from `a` to `b`. */
export function mixWarmColor(a: string, b: string, weight: number): string {
  const share = within(weight, 0, 1);
  const to = channels(b);
  const mixed = channels(a).map((from, index) => Math.round(from + (to[index]! - from) * share));
  return `#${mixed.map(value => value.toString(16).padStart(2, '0')).join('')}`;
}

/** How far two colours stand apart, from 1 to 21 (WCAG 2). */
export function warmContrastRatio(a: string, b: string): number {
  const [low, high] = [luminance(a), luminance(b)].sort((one, other) => one - other);
  return (high! + 0.05) / (low! + 0.05);
}

function readableAccent(blue: string, ink: string, onAccent: string): string {
  for (let step = 0; step < ACCENT_STEPS; step++) {
    const accent = step ? mixWarmColor(blue, ink, step / ACCENT_STEPS) : blue;
    if (warmContrastRatio(accent, onAccent) >= READABLE) return accent;
  }
  return mixWarmColor(blue, ink, 1);
}

/** Red, green and blue. Opacity doesn't count, and what is no colour is a grey blue. */
function channels(colour: string): [number, number, number] {
  const short = colour.replace('#', '');
  const hex = short.length === 3 ? short.replace(/./g, '$&$&') : short;
  if (!/^[\da-f]{6,8}$/i.test(hex)) return [80, 100, 120];
  const value = Number.parseInt(hex.slice(0, 6), 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

function luminance(colour: string): number {
  const [red, green, blue] = channels(colour).map(value => {
    const share = value / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}
