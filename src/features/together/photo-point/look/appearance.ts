import { isOneOf } from '@/basics/record-checks';
import { artwork } from '@/platform/artwork';
import { deviceStylePreference, useDeviceStyle } from '@/ui/theme/device-style';
import { useThemePreference } from '@/ui/theme/theme-preference';

const palettes = {
  workshop: {
    ink: '#172534',
    muted: '#4d5761',
    blue: '#a0440b',
    button: '#b94c00',
    white: '#ffffff',
    paper: '#fbf1e3',
    background: '#f3e8d7',
    line: '#cbbda8',
    selected: '#ffe3bc',
    shadow: '#48301b44',
    header: '#172e4a',
    headerInk: '#f5f7fc',
    pin: '#df6b00',
    pinInk: '#fff',
    radius: 10,
  },
  lightbox: {
    ink: '#f5f9f8',
    muted: '#bacaca',
    blue: '#63e0e2',
    button: '#20c7c7',
    white: '#07191a',
    paper: '#263234',
    background: '#172124',
    line: '#566669',
    selected: '#1c4144',
    shadow: '#00000080',
    header: '#1c272a',
    headerInk: '#f3f8f9',
    pin: '#63e0e2',
    pinInk: '#63e0e2',
    radius: 10,
  },
  tracing: {
    ink: '#2e203d',
    muted: '#5f526a',
    blue: '#604885',
    button: '#6e5794',
    white: '#fff',
    paper: '#f5eff7',
    background: '#e7deed',
    line: '#c7bbd3',
    selected: '#e1d4ee',
    shadow: '#40305641',
    header: '#dcd1e6',
    headerInk: '#322143',
    pin: '#c03720',
    pinInk: '#25192c',
    radius: 17,
  },
  field: {
    ink: '#342a1b',
    muted: '#5f5743',
    blue: '#535729',
    button: '#535927',
    white: '#fff',
    paper: '#f4ead6',
    background: '#ecdfc9',
    line: '#c6b999',
    selected: '#e6e5c6',
    shadow: '#36281448',
    header: '#50502e',
    headerInk: '#fff8e7',
    pin: '#efb728',
    pinInk: '#20170c',
    radius: 14,
  },
};

export type PhotoPointTheme = keyof typeof palettes;
/** `blue` is the accent, whatever its hue; `white` stands on `button`. */
export type PhotoPointStyle = (typeof palettes)[PhotoPointTheme] & { id: PhotoPointTheme };

/** In the order in which people choose among them. */
export const photoPointThemes = Object.keys(palettes) as readonly PhotoPointTheme[];

export const photoPointPreference = deviceStylePreference<PhotoPointTheme | 'auto'>(
  'rivu.photo-point-style.v1',
  stored => (isOneOf(stored, photoPointThemes) ? stored : 'auto'),
);

/** The look in which people ask about photos, and what was chosen for it: “auto” goes with the theme of the app. */
export function usePhotoPointAppearance(): { choice: PhotoPointTheme | 'auto'; id: PhotoPointTheme } {
  const choice = useDeviceStyle(photoPointPreference);
  const theme = useThemePreference();
  if (choice !== 'auto') return { choice, id: choice };
  return { choice, id: theme === 'dark' ? 'lightbox' : theme === 'lilac' ? 'tracing' : 'workshop' };
}

export function usePhotoPointStyle(): PhotoPointStyle {
  const { id } = usePhotoPointAppearance();
  return { ...palettes[id], id };
}

/** A picture that the look has: `photoPointArt('field-paper')`. */
export const photoPointArt = (name: string) => artwork(`photo-point-reference/${name}`);

/** Two looks are written on paper: their pages lie on a sheet, and much of them is arranged in another way. */
export const isPaperLook = (theme: PhotoPointTheme) => theme === 'field' || theme === 'tracing';

/** The face of titles and names; nothing for the usual one. */
export const photoPointSerif = (theme: PhotoPointTheme) => (theme === 'field' ? 'serif' : undefined);
