import type { ImageSourcePropType, TextStyle } from 'react-native';
import type { EnvelopeLook, Fill } from './envelope-look';

/** The font of titles on postal paper. */
export const bookFace = 'serif';

/** How letters look that help later. Lengths are units of a page 338 wide, where nothing else is said. */
export type SupportLook = EnvelopeLook & {
  /** Behind all pages, as a tile. */
  stock: ImageSourcePropType;
  head: HeadLook;
  mast: MastLook;
  row: RowLook;
  /** The list without letters. */
  empty: ImageSourcePropType;
  /** The button for a new letter has plain colours in place of its material. */
  plainNew?: Fill;
  writing: WritingLook;
  cover: CoverLook;
  /** In the list the first closed letter is drawn large, like this. */
  shelf?: CoverLook;
  /** Closed letters lie on a dark page, though the others are light. */
  darkPage?: { ground: string; ink: string };
  /** A letter that can't be opened for want of a connection. */
  offline: ImageSourcePropType;
  opened: OpenedLook;
};

/** Above all pages but the list. */
type HeadLook = {
  /** Under the status bar. */
  isDark: boolean;
  /** Colours, where they aren't those of the pages: of all that is around them, and of the head itself. */
  around?: string;
  ground?: string;
  icons?: string;
  title?: string;
  font?: typeof bookFace;
};

/** Above the list. */
type MastLook = {
  art: ImageSourcePropType;
  height: number;
  ink: string;
  /** The app's name, and what stands behind it. */
  brand: { size: number; weight: '500' | '700'; sign?: string };
  font?: typeof bookFace;
  title: (unit: number) => TextStyle;
  /** “Back” stands above the picture, on this ground, and the title on a plate in the picture. */
  bar?: string;
};

/** In the list: a letter that is closed, opened or half written. */
type RowLook = {
  closed: ImageSourcePropType;
  opened: ImageSourcePropType;
  draft: ImageSourcePropType;
  height: number;
  /** Of titles. */
  size: number;
  font?: typeof bookFace;
  /** Letters lie apart, on cards. */
  card?: string;
  stamp?: ImageSourcePropType;
};

type WritingLook = {
  /** They hang into the page from its head. */
  leaves?: ImageSourcePropType;
  /** Above and below all that is written. */
  upperEdge?: ImageSourcePropType;
  lowerEdge?: ImageSourcePropType;
  /** A new letter shows at once what can be attached. */
  hasOpenTools?: true;
};

/** A picture of `w` × `h` units of its own, with room for the title at `x`, `y`. */
type CoverLook = {
  art: ImageSourcePropType;
  w: number;
  h: number;
  x: number;
  y: number;
  tw: number;
  th: number;
  /** Of the largest title. */
  size: number;
  title: TextStyle;
};

/** The edges of an open letter, with lengths that are the same on all phones. */
type OpenedLook = {
  corner: number;
  head: { art: ImageSourcePropType; height: number; isInCorner?: true };
  title: TextStyle;
  /** Of the largest title. */
  size: number;
  foot: { art: ImageSourcePropType; height: number };
};
