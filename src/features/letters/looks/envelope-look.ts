import type { ReactNode } from 'react';
import type { ImageSourcePropType } from 'react-native';

/**
 * How letters look: those that help later, and those that two people open together. A new look is such a table in a file
 * beside this one, a line in `look-list`, and its pictures in `assets`. Names are in Russian. Drawings stand as elements,
 * and have no texts: they stay as they are in another language.
 */
export type EnvelopeLook = {
  name: string;
  dark: boolean;
  /** Its place, with an envelope: people choose by it. */
  art: ImageSourcePropType;
  /** Of the pages around the letters. */
  palette: EnvelopePalette;
  stationery: Stationery;
  /** Around photos and films. `mark` is its ornament, on 18 × 7 units. */
  mount: { corner: number; mark: ReactNode };
  button: ButtonLook;
  list: ListLook;
};

export type EnvelopePalette = {
  background: string;
  /** Cards, panels, buttons. */
  surface: string;
  ink: string;
  muted: string;
  accent: string;
  onAccent: string;
  /** Round buttons and other soft grounds. */
  soft: string;
  line: string;
};

/** Of the letters themselves: a dark page can have light ones. */
type Stationery = {
  paper: string;
  isDark?: true;
  texture: { source: ImageSourcePropType; opacity: number };
  ink: string;
  muted: string;
  edge: string;
  /** Around photos and films. */
  mat: string;
  accent: string;
  /** Ornaments on the mat. */
  foil: string;
};

/** What a button is made of. */
type ButtonFace = { source: ImageSourcePropType; label: string; edge: string; font?: 'serif' };

/** Where a button stands: in a mailbox, beside what is being written, in a letter, or on its cover. */
export type ButtonPlace = 'list' | 'compose' | 'read' | 'cover';

type ButtonLook = ButtonFace & {
  radius: number;
  shadow: string;
  height: number;
  /** All buttons are as low as those for something new. */
  isLow?: true;
  /** Over the material, so that the words stand out. */
  veil?: string;
  /** Something is drawn below the buttons, which a faded one would show through its words. */
  isAboveDrawing?: true;
  /** Where its own material would not stand out. */
  elsewhere?: { [place in ButtonPlace]?: ButtonFace };
};

/** Of what says which letters a mailbox lists. */
type ListLook = {
  chosen: Fill;
  /** Behind the tabs, from edge to edge. */
  band?: string;
  tabs?: string;
  line?: string;
  /** Of the tab that isn't chosen. */
  ink?: string;
  /** What the filter stands on. */
  ground?: string;
  corner?: number;
  hasIcons?: true;
  filter: 'flex-start' | 'center' | 'stretch';
  filterCorner?: number;
};

export type Fill = { fill: string; ink: string };
