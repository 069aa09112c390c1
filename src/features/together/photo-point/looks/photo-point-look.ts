import type { ReactNode } from 'react';
import type { Size } from '@/basics/fitted-size';
import type { PhotoPointIconName } from '../look/icon';
import type { LoupeLook, PinLook, ThumbnailLook } from './marker-looks';
import type {
  CameraLook,
  DraftLook,
  ForwardLook,
  LobbyLook,
  OutcomeLook,
  PhotoLook,
  SourceLook,
  TalkLook,
} from './page-looks';

/** What people are doing on a page about a photo. */
export type PhotoPointStage = 'lobby' | 'source' | 'editor' | 'comparison' | 'discussion' | 'finished' | 'forward';

/** A picture of `assets/photo-point-reference`, and its size. */
type Picture = Size & { name: string };

/**
 * How questions about photos look. A new look is such a table in a file beside this one, a line in `look-list`,
 * and its pictures in `assets/photo-point-reference`: `<look>-sample`, and `<look>-header`, `-paper` and `-accent`, which
 * are stretched over all that is made of them.
 *
 * Texts are in Russian, and numbers are design lengths, where nothing else is said. Drawings stand as elements, and have
 * no texts: they stay as they are in another language.
 */
export type PhotoPointLook = Colours & {
  name: string;
  /** What the status bar needs above the header. */
  barStyle: 'light-content' | 'dark-content';
  /** Of titles and names, where it isn't that of all other texts. */
  titleFont?: 'serif';
  /** Of cards. */
  corner: number;

  header: HeaderLook;
  /** Says below the header what the page is about. Without it the header says that. */
  strip?: StripLook;
  /** `line` is around the main one. */
  button: { corner: number; line: string; weight: '600' | '700' };
  choice: ChoiceLook;
  pin: PinLook;
  thumbnail: ThumbnailLook;
  /** Without it the magnifier is a plain glass, which keeps out of the way. */
  loupe?: LoupeLook;
  photo: PhotoLook;
  /** Stands where a photo should. */
  unavailable: Picture;

  /** Behind the first page, behind those about a photo, behind a photo over the whole window, and where one is forwarded. */
  backdrops: { lobby: ReactNode; page: ReactNode; photo: ReactNode; forward: ReactNode };
  /** Pages are written on a sheet, `<look>-stationery`: what else is on the first one, and below short lists. */
  sheet?: { lobby?: ReactNode; list?: ReactNode };

  lobby: LobbyLook;
  camera: CameraLook;
  source: SourceLook;
  draft: DraftLook;
  talk: TalkLook;
  outcome: OutcomeLook;
  forward: ForwardLook;
};

type Colours = {
  ink: string;
  muted: string;
  accent: string;
  /** Of the main button. */
  primary: string;
  /** On `accent` and `primary`. */
  onAccent: string;
  /** Of what went wrong. */
  alarm: string;
  /** Of cards, fields and buttons. */
  paper: string;
  background: string;
  line: string;
  /** Behind what is chosen. */
  selected: string;
  shadow: string;
};

type HeaderLook = {
  ground: string;
  ink: string;
  /** Stretched over its row. */
  art?: string;
  /** Of the app's name. */
  size: number;
  /** Beside that name. */
  before?: ReactNode;
  after?: ReactNode;
};

export type StripLook = {
  ground: string;
  art: ReactNode;
  size: number;
  height: number;
  /** Where it begins a page. */
  largeHeight: number;
  /** Above and below the words, and at their right, where the art has something to show. */
  space: { vertical: number; right: number };
  /** Before the words, unless there is “back”. */
  icon?: { name: PhotoPointIconName; colour: string };
  /** In place of the icon, if the page is about one point. */
  hasNumber?: true;
  /** At its end. */
  tag?: { says: string; icon: { name: PhotoPointIconName; colour: string }; ground: string; line: string; ink: string };
  /** Where people choose a photo it is large. */
  isLargeAtSource?: true;
  /** On the pages of a photo it is the tab of a folder: that has “back” and the menu, too. */
  isFolder?: true;
};

type ChoiceLook = {
  height: number;
  corner: number;
  /** Around the chosen one. */
  line: string;
  /** What it lies on, in place of a card. */
  art?: { usual: string; chosen: string };
};
