/*
 * Holds the colours, measures, Russian texts and page layouts of the theatre look, as data without
 * any logic. The parts refer to each other by name: `row.surfaces` points to an entry of
 * `surfaces`, and `pages` lists the parts of each page and the card they lie on. `RoleDress`
 * requires a heading for each scene of `RoleFrame`, so a scene added there fails the type check
 * until `headings` has it too. The keys of `pages` are a fixed set of their own, which is why
 * `events`, `review` and `hide` have headings but no entry there.
 */
import type { RoleFrame } from './activity-look';
import type { RoleDress } from './role-dress';

/**
 * In `surfaces` the last four numbers are edges that keep their size: of the panel's 393 by 437,
 * only 321 by 384 is stretched. There is no `secondary` entry, so what asks for that surface is
 * plain. By `letter`, a title of size 42 counts 27.72 for each letter, so the 237 of `board` take
 * eight in a line; a larger size or a narrower box leaves room for fewer. In `pages`, the place of
 * 'space' matters: in `mine` it pushes `release` and `add` to the lower end of the card, below the
 * words.
 */
export const theatreDress: RoleDress<RoleFrame> = {
  bg: '#211b28',
  paper: '#f0deca',
  ink: '#201916',
  muted: '#44382f',
  pageInk: '#f8ecdf',
  line: '#c4a98b',
  accent: '#ce994f',
  on: '#2b160a',
  chosen: '#885424',
  ticked: '#90571e',
  surfaces: {
    panel: [393, 437, 38, 27, 34, 26],
    tile: [355, 99, 17, 15, 17, 16],
    row: [330, 59, 14, 13, 14, 13],
    confirm: [376, 322, 24, 24, 24, 26],
    chosen: [344, 70, 17, 17, 17, 16],
    cta: [344, 72, 24, 18, 24, 17],
    take: [85, 42, 14, 10, 14, 10],
    search: [346, 59, 23, 12, 23, 13],
    sheet: [391, 534, 27, 28, 31, 25],
  },

  titles: { font: 'serif', weight: '400', letter: 0.66, ink: '#fff5e7', detailInk: '#fff5e7', setting: 'words' },
  headings: {
    audience: { end: 209, title: [38, 100, 320, 39], detail: [62, 152, 282, 17], isCentred: true },
    events: { end: 165, title: [25, 72, 270, 43], detail: [26, 128, 305, 16] },
    form: { end: 100, title: [54, 44, 288, 33], isCentred: true },
    board: { end: 211, title: [29, 72, 237, 42], detail: [36, 133, 224, 17] },
    mine: { end: 131, title: [30, 57, 250, 42] },
    complete: { end: 289, title: [73, 119, 248, 44], detail: [87, 214, 220, 21], isCentred: true, lines: 2 },
    people: { end: 165, title: [42, 99, 317, 35], isCentred: true },
    review: { end: 126, title: [24, 71, 279, 40] },
    example: { end: 112, title: [51, 54, 277, 38], isCentred: true, lines: 1 },
    conflict: { end: 200, title: [32, 65, 208, 42], lines: 2 },
    release: { end: 127, title: [30, 58, 208, 41] },
    hide: { end: 278, title: [95, 103, 208, 43], isCentred: true, lines: 3 },
  },

  page: {
    inset: 4,
    hasCurtains: true,
    hasClip: true,
    ends: { mine: { picture: 'edge', height: 65 }, release: { picture: 'edge', height: 65 } },
    foot: { side: 16, bottom: 20 },
  },
  card: { side: 15, edge: 12 },
  label: { caption: 'serif', margin: 15 },
  button: {
    font: 'sans-serif',
    weight: '700',
    size: 20,
    height: 61,
    radius: 14,
    // There are lamps in the corners.
    small: { width: 62, side: 17 },
    take: { width: 84, height: 40, isLight: true },
  },
  row: {
    font: 'sans-serif',
    gap: 3,
    isRuled: true,
    surfaces: { task: 'row' },
    audience: { height: 66, gap: 14, side: 12, size: 19, line: 23 },
  },
  search: 51,
  signs: { group: 'pair', choice: 'tick' },

  audience: {
    intro: 'Договоритесь о событии и разделите дела с близкими.',
    question: 'Выберите группу или людей, где все увидят событие',
    groups: { pictures: ['groupInk'], chosen: 'groupGold', size: [51, 51], radius: 30 },
    people: { picture: 'person', fit: 'contain' },
    picture: 'basket',
  },
  events: { plus: 'before', gap: 10, card: { side: 6, edge: 5 }, picture: { width: 76, height: 65, radius: 8 } },
  tasks: { open: { title: 'Нужны исполнители' }, holder: 'name', complete: 'Все дела разобраны', close: 'link' },
  plan: 'column',
  ownTask: {
    portrait: { pictures: ['blanket'], size: [165, 91], isOnPage: true },
    release: 'secondary',
    add: 'secondary',
  },
  question: { size: 26, height: 294 },
  hiding: { over: 'page', height: 303 },

  pages: {
    audience: [{ on: 'panel', parts: ['question', 'groups', 'people'] }, 'next'],
    people: [{ on: 'whole', parts: ['search', 'list', 'space', 'privacy', 'next'] }],
    form: [{ on: 'page', parts: ['title', 'tasks', 'roster', 'details'] }, { atEnd: 'publish' }],
    example: [{ on: 'whole', parts: ['hint', 'tasks', 'space', 'buttons'] }],
    board: [
      {
        on: 'whole',
        parts: ['tabs', 'progress', 'list', 'more', 'space', 'close'],
        corner: { side: 'left', picture: 'trunkLeft', size: [157, 88], space: 54 },
      },
    ],
    conflict: [{ on: 'whole', parts: ['hint', 'tasks', 'space', 'buttons'] }],
    complete: [
      {
        on: 'whole',
        parts: ['list', 'space', 'close'],
        corner: { side: 'right', picture: 'trunkRight', size: [167, 123], space: 85 },
      },
    ],
    mine: [{ on: 'whole', parts: ['words', 'space', 'release', 'add'] }],
    release: ['portrait', 'space'],
  },
};
