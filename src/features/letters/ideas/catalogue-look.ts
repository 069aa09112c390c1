/*
 * Holds the colours and pictures of the ideas catalogue as fixed tables, and picks the
 * illustration that belongs to a motif.
 */
import { artwork } from '@/platform/artwork';
import type { IdeaMotif, IdeaTheme } from './catalogue';

const drawn = (name: string) => artwork(`ideas/${name}`);

/** Always dark, whatever the theme of the app. */
export const cataloguePalette = {
  page: '#100c15',
  surface: '#251b28',
  line: '#4d3c4c',
  soft: '#2b202c',
  ink: '#fff2df',
  muted: '#e1d4ce',
  accent: '#fa9e69',
  onAccent: '#231520',
};

export const cataloguePictures = {
  hero: drawn('hero'),
  night: drawn('night'),
  card: drawn('card'),
  button: drawn('button'),
};

/** Around what is highlighted. */
export const catalogueAccent: Readonly<Record<IdeaTheme, string>> = {
  ink: '#a8c9f3',
  peach: '#ffae79',
  forest: '#b1d5aa',
  lilac: '#e1b5f2',
};

/**
 * Motifs and drawings don't share names: the motif "letter" shows "book", while the drawing
 * "letter" belongs to "gift".
 */
const illustrations: Readonly<Record<IdeaMotif, ReturnType<typeof artwork>>> = {
  gift: drawn('letter'),
  heart: drawn('cups'),
  journey: drawn('journey'),
  letter: drawn('book'),
  spark: drawn('lamp'),
};
const ceramics = drawn('ceramics');

/**
 * Only "heart" has a separate large picture: "ceramics" instead of "cups". The other motifs look
 * the same in both sizes.
 */
export const catalogueIllustration = (motif: IdeaMotif, isLarge = false) =>
  isLarge && motif === 'heart' ? ceramics : illustrations[motif];
