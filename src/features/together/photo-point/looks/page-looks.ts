import type { ReactNode } from 'react';
import type { ViewStyle } from 'react-native';
import type { Size } from '@/basics/fitted-size';

/** Who is to see the photo. */
export type Audience = 'one' | 'group' | 'many';

export type PhotoLook = {
  /** What it is mounted on, made of `<look>-paper` and `<look>-edge`. */
  mount?: { ground: string; line: string };
  /** Width by height of its frame: where people ask, compare two, and talk. Without it all of the photo is seen. */
  aspects: { asked?: number; compared: number; discussed: number };
  /** Over the whole window: its corners, and how high it may be for its width. */
  whole: { corner: number; height?: number };
  /** Where it is told how a point is put exactly. */
  hint: 'strip' | 'page' | 'nowhere';
  /**
   * For small steps. Those to the sides are always there; those up and down come with them, with a long press, or by a
   * button between them.
   */
  arrows: { vertical: 'always' | 'press' | 'button'; hasWords?: true };
};

export type LobbyLook = {
  /** In place of that of the page. */
  title?: string;
  intro: string;
  /** What the title is written on. The strip stands above the card. */
  heading: 'map' | 'strip' | { folder: string } | { label: string };
  /** Hangs above all, `art` with an object on it. */
  sign?: { says: string; ink: string; art: string; object: string };
  /** At the left, where pages are bound. */
  binding: number;
  question: string;
  hints: { readonly [audience in Audience]: string };
  /** A ring at each choice says whether it is taken. */
  hasRings?: true;
  /** Above those who were chosen. */
  review?: string;
};

export type CameraLook = {
  isOnCard?: true;
  /** Around what is seen, as in a finder. */
  hasCorners?: true;
  /** Between the buttons, empty or with an icon; where there is none, the last button has that. */
  shutter: 'plain' | 'camera' | 'none';
};

/** Where people choose from where a photo comes. */
export type SourceLook = {
  /** A page as all others, one that begins low, or one that is drawn up over the lobby. */
  place: 'page' | 'low' | 'overLobby';
  /** Said above the choices, or in the strip. */
  question: { says: string; isInStrip?: true };
  /** A press only chooses: a button goes on. */
  isTwoSteps?: true;
  /** Of the page with the photos of the chat. */
  chatTitle: string;
};

/** Where people ask about a photo. */
export type DraftLook = {
  subtitle?: string;
  /** Where a point can be taken back. */
  undo: readonly ('header' | 'photo' | 'page' | 'menu')[];
  /** Where the photo can be made as large as the window. */
  enlarge: 'photo' | 'menu';
  /** What two photos are called; else they have numbers. */
  photos?: readonly [string, string];
  /** Above the field for the question, it says which point that is about. */
  question: 'comment' | 'point';
  sendIcon?: 'send';
};

/** What people say about a photo. */
export type TalkLook = {
  subtitle?: string;
  /** Icons stand beside what is written above a field. */
  hasIcons?: true;
  /** Who has agreed sees the photo, or only the points, each with its piece of it. */
  agreed: 'photo' | 'points';
  /** Then the others are called by this, and not by who asked. */
  otherPoint?: string;
};

/** What the author sees in the end. */
export type OutcomeLook = {
  title: string;
  /** `{0}` is the number of the point. */
  result: string;
  backdrop?: string;
  /** Of the card. */
  art?: string;
  /** How large the place is shown, in a window of this width. */
  picture: Size & { window: number };
  /** Above the place stands the result, unless that is beside it. */
  beside?: 'result' | 'description';
  forwardIcon: 'send' | 'gallery';
};

/** Where people send a photo to another chat. */
export type ForwardLook = {
  titleSize: number;
  /** Before the title, perhaps on a tile. */
  icon: ReactNode;
  tile?: { ground: string; corner: number };
  /** What the title stands on. */
  header: ViewStyle;
  /** Behind the title. */
  headerArt?: ReactNode;
  /** Above the button. */
  footArt?: ReactNode;
  /** Where the photo stands among the chats; without it there is none. */
  preview?: 'above' | 'below';
  rowHeight: number;
  /** How large faces are drawn, of two in a group; else a sign stands for them, which may lie on this ground. */
  people: { group: number; person: number } | { ground?: string };
  /** Of the chosen chat. */
  line: number;
  mark: 'ring' | { ground: string; corner: number };
};
