type Size = readonly [width: number, height: number];
type Font = 'serif' | 'sans-serif';

/** What stretches behind the things of a page: each is a picture, `<look>-<surface>` in `assets/roles-surfaces`. */
export type RoleSurface =
  | 'panel'
  | 'tile'
  | 'row'
  | 'confirm'
  | 'chosen'
  | 'plain'
  | 'cta'
  | 'secondary'
  | 'soft'
  | 'take'
  | 'mineTag'
  | 'search'
  | 'sheet'
  | 'owner';

/** How large its picture is, and how far the ornament reaches in from each side: that isn't stretched. */
type SurfaceSize = readonly [width: number, height: number, left: number, top: number, right: number, bottom: number];

/** Where a line stands, from the upper left corner of the screen. */
export type HeadingTextBox = readonly [left: number, top: number, width: number, size: number];

export type RoleHeading = {
  /** Where the picture of the heading ends, and the page goes on. */
  end: number;
  /** Without it the head of the screen alone says what the page is called. */
  title?: HeadingTextBox;
  detail?: HeadingTextBox;
  isCentred?: true;
  /** Of the title; without it as many as it needs. */
  lines?: number;
  /** Other than that of the titles, and for both lines. */
  ink?: string;
  /** The title of the page is that of the task, and not “Моё дело”. */
  isNamedByTask?: true;
  /** When and where the event is stands above the title. */
  plan?: { top: number; height: number };
  /** Beside the lines. */
  object?: { picture: string; left: number; top: number; size: Size };
};

/** “take” and “mine” stand in the row of a task, “next” leads to the next page, “soft” adds something. */
export type RoleButton = 'main' | 'secondary' | 'soft' | 'link' | 'take' | 'mine' | 'next';

/** Parts that stand together: on the page itself or on a surface, of which “whole” is a card as high as the page. */
export type PartsTogether<Part extends string> = {
  on: 'page' | 'tile' | 'panel' | 'owner' | 'whole';
  parts: readonly (Part | 'space')[];
  isRow?: true;
  /** What stands in a lower corner. */
  corner?: { side: 'left' | 'right'; picture: string; size: Size; space: number };
};

/** What a page has, from above; what stands in brackets lies on a card. A “space” takes the room that is left. */
export type RolePage<Part extends string> = readonly (
  | Part
  | 'space'
  | readonly Part[]
  | PartsTogether<Part>
  /** It stays there while the page scrolls. */
  | { atEnd: Part }
)[];

/**
 * How the pages of an event are dressed. Lengths are in units of the head's drawing. The pictures of a look are those of
 * `assets/roles-reference` and `assets/roles-surfaces` that begin with its name.
 */
export type RoleDress<Scene extends string> = {
  /** Of a page, as long as its drawing isn't there. */
  bg: string;
  /** Of framed buttons, and of the plate under them. */
  paper: string;
  ink: string;
  muted: string;
  /** Of words that stand on the page itself, where that is dark. */
  pageInk?: string;
  line: string;
  accent: string;
  /** On main buttons. */
  on: string;
  /** What is chosen, and a ticked box. */
  chosen: string;
  ticked: string;
  /** What has none is plain. */
  surfaces: { readonly [surface in RoleSurface]?: SurfaceSize };

  titles: {
    font: Font;
    weight: '400' | '800';
    /** How wide a letter is, for its size: by the widest fonts that phones and browsers have. */
    letter: number;
    ink: string;
    /** Of the line below, other than `ink` of the pages. */
    detailInk?: string;
    /** In wooden letters, as far as these were cut; or word by word, where they have several lines. */
    setting?: 'wooden' | 'words';
  };
  headings: { readonly [scene in Scene]: RoleHeading };

  page: {
    /** Free at both sides. */
    inset: number;
    /** What the head shows goes on under it: it has no ground, and no pictures in its headings. */
    isClear?: true;
    hasCurtains?: true;
    /** All below the heading of a new event is one sheet, under a clip. */
    hasClip?: true;
    /** They grow into its lower corner. */
    leaves?: { readonly [scene in Scene]?: Size };
    /** What lies at its lower end. */
    ends?: { readonly [scene in Scene]?: { picture: string; height: number } };
    /** Free around a button that stays below what scrolls. */
    foot: { side: number; bottom: number };
  };
  card: { side: number; edge: number };
  /** `margin` is free beside words that stand on the page itself. */
  label: { caption: Font; margin: number };
  button: {
    font: Font;
    weight: '500' | '700';
    size: number;
    height: number;
    /** Without it as wide as the page. */
    width?: `${number}%`;
    radius: number;
    /** Around one without a surface, other than `line`. */
    frame?: string;
    small: { width: number; side: number };
    /** Takes a task. Light words stand on the colour of what is chosen. */
    take: { width: number; height: number; isLight?: true };
    /** Has an arrow, and is a signpost on the first page; without it that is a main button. */
    next?: { height: number; width: `${number}%`; right: number; first: { width: number; right: number } };
  };
  row: {
    font: Font;
    /** Between its lines. */
    gap: number;
    /** A line below each that has no surface. */
    isRuled?: true;
    surfaces: { readonly [row in 'audience' | 'task' | 'contact']?: RoleSurface };
    /** Of the first page. Words may have more room before them. */
    audience: {
      height: number;
      gap: number;
      side: number;
      size: number;
      line: number;
      indent?: number;
      chosenInk?: string;
    };
  };
  /** How high the field is. */
  search: number;
  signs: {
    group: 'pair' | 'outline' | 'crowd';
    /** Which one of several is chosen. */
    choice: 'tick' | 'ring' | 'picture';
  };

  /** Who will see an event. Texts are in Russian. */
  audience: {
    intro: string;
    question?: string;
    note?: string;
    /** Groups without a photo have these pictures in turn, or a sign. */
    groups: {
      pictures: readonly string[];
      chosen?: string;
      size: Size;
      radius: number;
      isCountInTitle?: true;
    };
    /** The row that leads to the contacts. It may also show that some are chosen. */
    people: { picture?: string; fit?: 'contain'; detail?: string; isChoice?: true };
    /** Of all that are chosen. */
    picture: string;
  };
  /** What people have planned. */
  events: {
    /** Beside the words of the button for a new one; without it that is small, and stands in the heading. */
    plus?: 'before' | 'after';
    /** The heading names the group, and not the activity. */
    isOfGroup?: true;
    /** Those that still need people come first. */
    isGrouped?: true;
    gap: number;
    card: { side: number; edge: number };
    picture: { width: number; height: number; radius: number };
  };
  tasks: {
    picture?: { width: number; height: number };
    /** A task of the example is moved by its picture. */
    isHandle?: true;
    /** What is still to be done stands apart, in Russian; with the own tasks, or without. */
    open?: { title: string; hasOwn?: true };
    /** Who has a task: a line below its title, a part of that, or what stands at the end of the row. */
    holder: 'line' | 'title' | 'name' | 'face';
    /** All are taken; in Russian. */
    complete: string;
    /** Leads from there to the other events. */
    close: RoleButton;
  };
  ownTask: {
    portrait?: { pictures: readonly string[]; size: Size; isOnPage?: true };
    /** Below its title. */
    detail?: 'event' | 'holder';
    release: RoleButton;
    add: RoleButton;
  };
  /** When and where an event is: said in the heading, or shown with signs. */
  plan: 'words' | 'row' | 'column';
  /** The chosen list of two; without it that is underlined. */
  tab?: { ground: string; ink: string };
  /** Asks once more. `height` is that of the card on which all stands; without it the buttons stand below. */
  question: { size: number; height?: number };
  /** The question before an event leaves the list is a page, or lies over the list, or over what is known of the event. */
  hiding: { over: 'page'; height?: number } | { over: 'list' | 'event'; picture: { width: number; height: number } };

  pages: {
    audience: RolePage<'question' | 'group' | 'groups' | 'people' | 'next'>;
    people: RolePage<'search' | 'list' | 'tools' | 'privacy' | 'next'>;
    /** What isn't asked on the page is a line of its heading. */
    form: RolePage<FormPart>;
    example: RolePage<'hint' | 'tasks' | 'buttons'>;
    board: RolePage<'tabs' | 'plan' | 'caption' | 'list' | 'progress' | 'more' | 'close'>;
    conflict: RolePage<'hint' | 'tasks' | 'buttons'>;
    complete: RolePage<'praise' | 'list' | 'close'>;
    mine: RolePage<'portrait' | 'words' | 'taken' | 'plan' | 'release' | 'add'>;
    /** Behind the question whether to give it back. */
    release: RolePage<'portrait' | 'taken'>;
  };
};

type FormPart = 'title' | 'note' | 'tasks' | 'members' | 'roster' | 'details' | 'comments' | 'publish';
