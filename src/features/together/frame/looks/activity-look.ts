import type { ChallengeDress } from './challenge-dress';
import type { RoleDress } from './role-dress';

/** Lengths in the units of the drawings, in which a screen is `w` wide. */
export type Head = {
  w: number;
  h: number;
  /** Where the head ends, and the page begins. */
  body: number;
  /** What the labels stand on as long as the drawing isn't there, where they can't be read on the ground of the pages. */
  ground?: string;
  /** How far down the drawing reaches, where it goes on behind the page; as far as `h`: over the whole screen. */
  depth?: number;
  labels: readonly Label[];
  targets: readonly Target[];
  /** How high the strip is that leads from the head into a page. */
  bridge?: number;
  /** Where the wordmark stands, in place of the label “rivu” where the app is called that. */
  logo?: { left: number; top: number; width: number; height: number };
};

export type Label = {
  text: 'rivu' | 'together' | 'rivuTogether' | 'service' | 'nav' | 'roleTitle';
  /** Its middle. */
  y: number;
  left: number;
  right: number;
  size: number;
  weight: '400' | '500' | '600' | '700' | '800';
  isCentred?: boolean;
  /** Other than `ink`. */
  colour?: string;
};

export type Target = {
  name: 'back' | 'menu' | 'updates' | 'lock';
  /** Its middle. */
  x: number;
  y: number;
  /** “none” is a place to press on something that is drawn already, `size` wide. */
  icon: 'arrow' | 'chevron' | 'more' | 'dots' | 'bell' | 'profile' | 'lock' | 'none';
  size: number;
};

/**
 * How an activity is dressed. A new look is such a table in a file beside this one, a line in `activity-looks`, and its
 * pictures: `<look>-sample` beside those of the others, and in `assets/activity-reference` a `<look>-<scene>` for each
 * scene, with `-continuation` for the bridge and `-rivu` for the wordmark.
 */
export type ActivityLook<Scene extends string = string> = {
  /** In Russian. */
  name: string;
  /** Behind the pages. */
  ground: string;
  /** Repeated over the ground. */
  grain?: string;
  /** What the status bar needs above the head. */
  barStyle: 'light-content' | 'dark-content';
  /** Of labels and icons. */
  ink: string;
  /** Its head stays above photos and films that fill the screen. */
  isAboveMedia?: boolean;
  /** Most scenes have this one. */
  head: Head;
  /** What is different in the others. */
  scenes?: { readonly [scene in Scene]?: Partial<Head> };
};

export const roleScenes = [
  'audience',
  'events',
  'form',
  'board',
  'mine',
  'complete',
  'people',
  'review',
  'example',
  'conflict',
  'release',
  'hide',
] as const;

export const challengeScenes = [
  'audience',
  'config',
  'first',
  'queue',
  'viewer',
  'carry',
  'empty',
  'groups',
  'draft',
  'order',
  'rule',
  'roster',
  'source',
  'preview',
  'retry',
  'finish',
  'select',
  'transfer',
] as const;

export type RoleFrame = (typeof roleScenes)[number];
/** “info” says how an event stands that can't go on; it looks like a review. */
export type RoleScene = RoleFrame | 'info';
export type RoleLook = ActivityLook<RoleFrame> & { dress: RoleDress<RoleFrame> };
type ChallengeFrame = (typeof challengeScenes)[number];
/** The list has the head of an empty one. */
export type ChallengeScene = ChallengeFrame | 'list';
export type ChallengeLook = ActivityLook<ChallengeFrame> & { dress: ChallengeDress<ChallengeScene> };
