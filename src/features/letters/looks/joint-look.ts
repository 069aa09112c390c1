import type { ComponentType, ReactNode } from 'react';
import type { ImageSourcePropType, TextStyle, ViewStyle } from 'react-native';
import type { EnvelopeLook } from './envelope-look';

/** How letters look that two people open together. */
export type JointLook = EnvelopeLook & {
  /** Texts on `paper`. */
  ink: string;
  muted: string;
  /** Heads and bars. */
  chrome: string;
  /** Texts on `chrome`, whichever of both is the lighter one. */
  light: string;
  /** Cards. */
  paper: string;
  edge: string;
  /** The font of titles. */
  display?: 'serif';
  corners: { card: number; picture: number; tool: number; letter: number };

  /** Behind whole pages: the list of letters that wait to be opened, and all others. */
  backdrops: { list: ReactNode; page: ReactNode };
  /** That list is dark, though the other pages are light. */
  isListDark?: true;
  /** The pages whose head is dark: that list, an open letter, all others. */
  darkHeads: readonly ('list' | 'letter' | 'page')[];
  /** The head of the list, with its picture. `title` says what these letters are. */
  Masthead: ComponentType<{ title: string }>;
  /** Of the app's name above it. `wordmark` takes its place where the app is called so. */
  brand?: { style: TextStyle; wordmark: ReactNode };

  cover: ImageSourcePropType;
  /** `width` is that of the card, `scale` how much the system enlarges texts. */
  card: (width: number, scale: number) => CardLook;
  preview: PreviewLook;
  /** Where the two meet. Its height is a share of its width. */
  room: { art: ImageSourcePropType; height: number };
  /** That picture stands in an empty list, too. */
  hasRoomInList?: true;
  /** The two, in place of their photos. */
  portraits?: { own: ImageSourcePropType; peer: ImageSourcePropType };
  countdown: CountdownLook;
  /** Photos lie on a film, which has this above and below them. */
  film?: ReactNode;
  /** At the end of a letter that is being written. */
  seal?: ReactNode;
};

/** A letter that waits until both are there. */
type CardLook = {
  /** Of the picture, at least. */
  height: number;
  /** Without the cover behind the title. */
  isPlain?: true;
  corner: number;
  margin?: number;
  ground: string;
  /** Below the picture: on the ground nobody could read the title before that is there. */
  under?: string;
  shadow: string;
  /** Where the title stands on the picture. */
  place: ViewStyle;
  /** What the longest word of the title has, and the size of a short one. */
  room: number;
  size: number;
  title: TextStyle;
  /** Who wrote the letter or gets it, and how it stands. */
  people: TextStyle;
  status: TextStyle;
  statusLines?: number;
  /** Both stand below the picture. */
  hasFooter?: true;
  /** Under the button with all that can be done with the letter. */
  actions: string;
};

/** A letter as the other one will find it. */
type PreviewLook = {
  /** By its width. */
  height: number;
  mode: 'cover' | 'stretch';
  /** Where the picture has room for the title. */
  place: ViewStyle;
  size: number;
  title?: TextStyle;
};

/** The last seconds before both open a letter. */
type CountdownLook = {
  ground: string;
  art: ImageSourcePropType;
  mode: 'cover' | 'repeat';
  corner: number;
  /** Of all words, where they aren't light. */
  ink?: string;
  hasGlow?: true;
  /** Below the words. */
  foot?: ReactNode;
};
