type Size = readonly [width: number, height: number];
/** A picture of `assets/challenge-reference`. */
type Picture = readonly [name: string, width: number, height: number];

/** What lies under the things of a page: each is a picture that is stretched, `surfaces/<look>-<surface>`. */
export type Surface =
  | 'primary'
  | 'secondary'
  | 'row'
  | 'selected'
  | 'paper'
  | 'notice'
  | 'retry'
  | 'photo-edge'
  | 'tape'
  | 'marquee'
  | 'summary';

/** How a page says its title and what stands below that. */
export type ChallengeHeading = {
  /** A picture across the whole page, `<look>-heading-<scene>`. The title stands on its sign, if it has one. */
  panorama?: {
    size: Size;
    /** From the edges of the picture, in percent of its size. */
    sign?: readonly [left: number, top: number, right: number, bottom: number];
  };
  /** Above the words. */
  strip?: Picture;
  /** Under the title, or under what follows a panorama. */
  plate?: Surface;
  /** Beside the words. */
  object?: Picture;
  /** What lies at both sides of the words leaves them less room. */
  inset?: number;
  hasTitle?: false;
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
  /** On the main button. */
  primaryInk: string;
  plate: {
    ink: string;
    type?: { fontFamily?: 'serif'; fontStyle?: 'italic' };
    /** Not the title alone lies on it. */
    holdsAll?: true;
  };
  /** The head of the screen says what the page is called. */
  isPageInHead?: true;
  /** Shows the steps of a challenge as stops of a road. */
  hasRoad?: true;
  surfaces: { readonly [surface in Surface]?: Size };
  /** Null: the page has none. */
  headings: { readonly [scene in Scene]?: ChallengeHeading | null };
  /** Of all other pages. */
  heading: ChallengeHeading | null;
  /** What illustrates the news of a page. */
  notices: { readonly [scene in 'empty' | 'roster' | 'retry' | 'finish']?: Picture };
};
