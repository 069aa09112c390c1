type Size = readonly [width: number, height: number];
/** A picture of `assets/challenge-reference`. */
export type Picture = readonly [name: string, width: number, height: number];

/** What lies under the things of a page: each is a picture that is stretched, `surfaces/<look>-<surface>`. */
export type Surface =
  | 'primary'
  | 'secondary'
  | 'row'
  | 'selected'
  | 'paper'
  | 'paperSelected'
  | 'notice'
  | 'retry'
  | 'sheet'
  | 'photo-edge'
  | 'tape'
  | 'marquee'
  | 'summary'
  | SetupSurface;

type SetupSurface = `config-${SetupPart}`;
/** The rows of a new challenge. */
export type SetupPart = 'file' | 'members' | 'ordered' | 'free';

/** Where the things of a page are. */
export type Place = {
  /** Where its content begins, from the top of the screen. */
  top: number;
  /** Free at both sides. */
  side: number;
  /** Where its buttons begin at least; without it they follow the content. */
  actions?: number;
  /** How high a button is. */
  button?: number;
  /** The step that the page is about. */
  photo?: Size;
};

export type Line = {
  /** `title` and `subtitle` are those of the page. Every other text is the look's own, in Russian. */
  says: string;
  size: number;
  isBold?: true;
  ink?: string;
  type?: { fontFamily?: 'serif'; fontStyle?: 'italic' };
};

export type HeadingPart =
  | Line
  /** Reaches over the margins of the page. */
  | { strip: Picture }
  | { plate: Surface; height: number; lines: readonly Line[]; object?: Picture };

/** How a page says what it is about. */
export type ChallengeHeading = {
  /** A picture across the whole page, `<look>-heading-<scene>`, with a sign for a text if it has one. */
  panorama?: {
    size: Size;
    /** From the edges of the picture, in percent of its size. */
    sign?: readonly [left: number, top: number, right: number, bottom: number];
    says?: string;
  };
  /** One below the other. */
  parts?: readonly HeadingPart[];
  /** Beside all parts. */
  object?: { picture: Picture; isFirst?: true };
  /** What is drawn at both sides of the words leaves them less room. */
  inset?: number;
  height?: number;
};

/** News in the middle of a page. */
export type NoticeDress = {
  picture?: Picture;
  /** Of the title; 0: it isn't said here. */
  title: number;
  /** Of the text below it; 0: there is none. */
  caption: number;
  /** Under the title, or under all. */
  plate?: 'tape' | 'summary' | 'notice';
  height?: number;
};

/** How the pages of a challenge are dressed. Lengths are in units of which a page has 190 across. */
export type ChallengeDress<Scene extends string> = {
  /** In Russian: what a challenge is, in the words of this look. */
  motto: string;
  ink: string;
  muted: string;
  /** On paper and notices. */
  paperInk: string;
  accent: string;
  /** Of what went wrong. */
  alarm: string;
  line: string;
  /** On the main button. */
  primaryInk: string;
  /** What that stands on as long as the drawing of the button isn't there. */
  primaryGround: string;
  /** Behind initials. */
  face: string;
  /** How large the picture of a group is. A photo may have a shape of its own. */
  group: { face: number; photo?: Size };
  surfaces: { readonly [surface in Surface]?: Size };
  /** Beside the rows of a new challenge, and for a way to go on that is chosen or isn't. */
  icons: { readonly [icon in SetupPart | 'yes' | 'no']: Size };
  /** What the head of the screen calls a page, as `says` of a line does; `{0}` is the subtitle. */
  names: { readonly [scene in Scene]?: string } & { readonly other: string };
  /** Pages that aren't listed have the last one. */
  headings: { readonly [scene in Scene]?: ChallengeHeading } & { readonly other: ChallengeHeading };
  places: { readonly [scene in Scene]?: Place } & { readonly empty: Place };
  /** The least height of rows: of those of a new challenge, and of all on some pages. */
  rows: { readonly [part in SetupPart]: number } & { readonly [scene in Scene]?: number };
  label: number;
  /** Beside the words of a button, by its name. */
  marks?: { readonly [action: string]: { icon: 'clipboard' | 'play' | 'arrow'; isFirst?: true } };
  notices: { readonly [scene in 'empty' | 'roster' | 'retry' | 'finish']: NoticeDress };

  setup: {
    /** Leads to the rules; in Russian. */
    rules: string;
    /** The rows explain themselves. */
    hasHints?: true;
    /** The group stands for its people. */
    isGroupNamed?: true;
    hasFaces?: true;
  };
  /** Where people choose from where a step comes. */
  sources: { sheet: Surface; isWide?: true; isCompact?: true };
  /** A step that hasn't left yet. */
  step: {
    isCommentLast?: true;
    isReplacedBelow?: true;
    /** The heading names the group into which a step is carried. */
    isTargetInHeading?: true;
    /** No tick on one that is saved. */
    isUnmarked?: true;
    savedHeight: number;
  };
  /** Who has answered, and whose turn it is. */
  relay: {
    /** What hangs on the line that joins the rows. */
    rail: 'dots' | 'faces';
    face: number;
    still: Size;
    /** How the own row asks for a step; without it the page has a button for that. */
    turn?: 'below' | 'beside' | 'badge';
    /** The rules lie beside the people, and not on a page of their own. */
    hasTabs?: true;
    /** The steps are stops of a road. */
    hasRoad?: true;
  };
  player: {
    ground: string;
    bar: string;
    /** Where the bar ends, in units of the head's drawing. */
    barEnd: number;
    /** By its width. */
    height: number;
    /** The author stands in the bar, and the words lie on paper. */
    isAuthorInBar?: true;
    /** A strip at the left says which step it is. */
    hasStrip?: true;
  };
  finish: { hasButtonsOnCard?: true; hasBackdrop?: true };
  /** What a challenge that has ended offers for going on: all groups, the chosen one, or its steps. */
  onward: 'groups' | 'group' | 'steps';
};
