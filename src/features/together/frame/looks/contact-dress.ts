/*
 * Supplies the colours, measures, pictures and wording that the contact look carries as its
 * `dress`. It is data only: the small pieces at the top are put together into `headings`, while
 * `surfaces`, `places`, `rows` and `notices` hold measures keyed by name. Several headings share
 * the same pieces, so a change to one piece shows in each heading that uses it.
 */
import type { ChallengeScene } from './activity-look';
import type { ChallengeDress, HeadingPart } from './challenge-dress';

/**
 * Stands in three headings, at size 8 or 7.4, and is the `motto` of the dress too, so a longer
 * text has to fit all of these.
 */
const motto = 'Фотоэстафета: по очереди делимся снимками одной и той же вещи.';
/**
 * `as const` keeps 'title' and `true` as literal types; without it they would widen to `string`
 * and `boolean`, and might no longer fit the type of a heading part.
 */
const title = { says: 'title', size: 12, isBold: true } as const;
const subtitle = { says: 'subtitle', size: 8 } as const;
const film: HeadingPart = { strip: ['objects/contact-film', 186, 83] };
const pair: HeadingPart = { strip: ['objects/contact-pair', 186, 91] };
const service = { says: 'Челендж', size: 12, isBold: true } as const;
/**
 * The heading of `config` spreads this into a new object with size 9.5, so the 10.3 stays as it is
 * for `audience` and `source`.
 */
const sheet = { says: 'Контактный лист', size: 10.3, isBold: true } as const;

/**
 * Every entry of `places` has `top` and `side`, but the rest varies: `queue` has `actions` and no
 * `button`, `source` and `finish` have neither, and only six entries have a `photo`. In
 * `headings`, `queue`, `retry` and `finish` are deliberately present but empty objects, which is
 * not the same as a missing key. Scenes such as `groups` and `draft` have a place but no heading
 * under their own name.
 */
export const contactDress: ChallengeDress<ChallengeScene> = {
  motto,
  ink: '#1a1719',
  muted: '#5e595f',
  paperInk: '#241e20',
  accent: '#c85316',
  alarm: '#913f27',
  line: '#d8d2d4',
  primaryInk: '#ffffff',
  primaryGround: '#c25213',
  face: '#ead7cc',
  group: { face: 25 },
  surfaces: {
    primary: [360, 53],
    secondary: [184, 51],
    row: [380, 91],
    selected: [382, 84],
    paper: [358, 59],
    paperSelected: [360, 65],
    notice: [389, 296],
    retry: [381, 129],
    'photo-edge': [388, 289],
    'config-file': [364, 57],
    'config-members': [364, 118],
    'config-ordered': [362, 63],
    'config-free': [362, 61],
  },
  icons: {
    file: [13, 14],
    members: [15, 14],
    ordered: [13, 13],
    free: [13, 14],
    yes: [15, 17],
    no: [15, 16],
  },
  names: { other: 'Челендж' },
  headings: {
    audience: { parts: [service, film, sheet, { says: motto, size: 8 }] },
    source: { parts: [service, film, sheet, { says: motto, size: 8 }] },
    config: {
      parts: [
        { ...sheet, size: 9.5 },
        { says: motto, size: 7.4 },
      ],
      object: { picture: ['objects/contact-config', 69, 55], isFirst: true },
    },
    first: { parts: [title] },
    carry: { parts: [pair, { ...title, size: 11 }, subtitle] },
    empty: { parts: [service, film] },
    roster: { parts: [title, pair] },
    queue: {},
    retry: {},
    finish: {},
    other: { parts: [title, subtitle] },
  },
  places: {
    audience: { top: 37, side: 6.5, actions: 293, button: 22 },
    config: { top: 36, side: 6, actions: 291, button: 22 },
    first: { top: 37, side: 7.5, actions: 269, button: 20, photo: [173, 127] },
    queue: { top: 39, side: 5.5, actions: 254 },
    carry: { top: 36, side: 6.5, actions: 254, button: 20 },
    empty: { top: 39, side: 6, actions: 262, button: 20 },
    groups: { top: 41, side: 6.5, actions: 256, button: 21 },
    draft: { top: 41, side: 6.5, actions: 260, button: 21, photo: [177, 116] },
    order: { top: 42, side: 6, actions: 256, button: 22 },
    rule: { top: 41, side: 6.5, actions: 253, button: 22 },
    roster: { top: 42, side: 6.5, actions: 256, button: 21 },
    source: { top: 42, side: 6 },
    preview: { top: 44, side: 6.5, actions: 253, button: 24, photo: [175, 129] },
    retry: { top: 63, side: 6.5, actions: 256, button: 23, photo: [47, 47] },
    finish: { top: 100, side: 6 },
    select: { top: 43, side: 6, actions: 243, button: 25, photo: [82, 82] },
    transfer: { top: 43, side: 6.5, actions: 247, button: 23, photo: [177, 120] },
  },
  rows: { file: 27, members: 55, ordered: 31, free: 29, queue: 29, audience: 33, groups: 40, carry: 33 },
  label: 9,
  notices: {
    empty: { picture: ['objects/contact-empty', 65, 41], title: 10.5, caption: 8.2 },
    roster: { picture: ['objects/contact-people', 35, 29], title: 0, caption: 9 },
    retry: { picture: ['objects/contact-retry', 55, 43], title: 13, caption: 8.6 },
    finish: { title: 13, caption: 9, plate: 'notice', height: 132 },
  },
  setup: { rules: 'Добавьте фото или видео', hasFaces: true },
  sources: { sheet: 'notice' },
  step: { isReplacedBelow: true, savedHeight: 60 },
  relay: { rail: 'faces', face: 24, still: [43, 33], hasTabs: true },
  player: { ground: '#faf8f8', bar: '#161617', barEnd: 110, height: 0.8125, hasStrip: true },
  finish: { hasButtonsOnCard: true, hasBackdrop: true },
  onward: 'group',
};
