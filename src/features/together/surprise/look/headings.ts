/*
 * Holds, for each look and scene, where the heading's picture ends and where its title and detail
 * stand. The table is plain data in unconverted units, and `headingLayout` is the way to read it
 * from outside. That function first maps `info` to `review`, so the table needs no row for it.
 * Imports are types only, so loading this module pulls in neither of the two look modules.
 */
import type { roleScenes } from '../../frame/looks/activity-look';
import type { RoleStyle } from '../../frame/looks/activity-looks';

/** Where a line stands, from the upper left corner of the screen. */
export type HeadingTextBox = readonly [left: number, top: number, width: number, size: number];

/**
 * `title` and `detail` are optional, and a reader must cope with neither being there. In the table
 * a detail comes only together with a title, and its top is then the lower of the two on the
 * screen.
 */
export type HeadingLayout = {
  /** Where the picture of the heading ends, and the page goes on. */
  end: number;
  title?: HeadingTextBox;
  detail?: HeadingTextBox;
  isCentred?: boolean;
};

type Scene = (typeof roleScenes)[number];

/**
 * Without a third argument the result still has a `detail` key, holding undefined. Test the value,
 * not whether the key exists.
 */
const centred = (end: number, title: HeadingTextBox, detail?: HeadingTextBox): HeadingLayout => ({
  end,
  title,
  detail,
  isCentred: true,
});

/**
 * The mapped type demands a row for every look and an entry for every scene, so a new member in
 * either union fails type checking until its layout is added. To read an entry, take `audience` of
 * `theatre`: the title starts 38 from the left and 100 from the top, is 320 wide, thus reaching to
 * 358, and has size 39; the detail starts 52 further down, and the picture ends at 209. Entries
 * written without `centred` leave `isCentred` unset.
 */
const headings: { readonly [look in RoleStyle]: { readonly [scene in Scene]: HeadingLayout } } = {
  workshop: {
    audience: centred(167, [27, 62, 336, 38], [68, 111, 254, 17]),
    events: centred(151, [43, 60, 305, 38], [35, 111, 320, 16]),
    form: centred(163, [46, 62, 295, 36], [38, 110, 241, 16]),
    board: { end: 153, title: [27, 63, 220, 37], detail: [25, 114, 236, 16] },
    mine: centred(155, [35, 65, 320, 38], [54, 113, 280, 16]),
    complete: centred(149, [17, 66, 355, 33], [40, 116, 309, 16]),
    people: centred(127, [42, 64, 306, 35]),
    review: centred(122, [43, 64, 306, 36]),
    example: centred(195, [48, 65, 228, 35], [30, 161, 336, 16]),
    conflict: centred(179, [45, 69, 301, 35], [43, 134, 303, 17]),
    release: centred(126, [36, 67, 315, 38]),
    hide: centred(124, [35, 67, 319, 38]),
  },
  theatre: {
    audience: centred(209, [38, 100, 320, 39], [62, 152, 282, 17]),
    events: { end: 165, title: [25, 72, 270, 43], detail: [26, 128, 305, 16] },
    form: centred(100, [54, 44, 288, 33]),
    board: { end: 211, title: [29, 72, 237, 42], detail: [36, 133, 224, 17] },
    mine: { end: 131, title: [30, 57, 250, 42] },
    complete: centred(289, [73, 119, 248, 44], [87, 214, 220, 21]),
    people: centred(165, [42, 99, 317, 35]),
    review: { end: 126, title: [24, 71, 279, 40] },
    example: centred(112, [51, 54, 277, 38]),
    conflict: { end: 200, title: [32, 65, 208, 42] },
    release: { end: 127, title: [30, 58, 208, 41] },
    hide: centred(278, [95, 103, 208, 43]),
  },
  garden: {
    audience: { end: 205, title: [96, 84, 219, 28], detail: [97, 124, 221, 17] },
    events: { end: 153, title: [20, 93, 158, 31] },
    form: { end: 151, title: [30, 76, 320, 31], detail: [32, 118, 335, 16] },
    board: { end: 213, title: [22, 99, 220, 32], detail: [25, 143, 269, 16] },
    mine: { end: 336, title: [24, 252, 333, 32], detail: [24, 296, 344, 16] },
    complete: { end: 289, title: [94, 207, 302, 24], detail: [96, 243, 294, 15] },
    people: { end: 224, title: [25, 169, 326, 31] },
    review: { end: 157, title: [22, 98, 333, 32] },
    example: { end: 192, title: [30, 103, 336, 32], detail: [30, 154, 345, 16] },
    conflict: { end: 244, title: [24, 142, 334, 32], detail: [25, 188, 334, 17] },
    release: { end: 239, title: [23, 187, 334, 31] },
    hide: { end: 138, title: [23, 81, 343, 30] },
  },
  print: {
    audience: { end: 292, title: [15, 78, 359, 53], detail: [24, 151, 216, 17] },
    events: { end: 236, title: [10, 80, 224, 55], detail: [18, 154, 206, 16] },
    // The head of the screen says what these are called.
    form: { end: 215 },
    board: { end: 219 },
    mine: { end: 353, title: [18, 251, 349, 45], detail: [23, 311, 334, 17] },
    complete: { end: 359, title: [17, 273, 379, 35], detail: [22, 324, 362, 17] },
    people: { end: 285, title: [20, 78, 362, 47] },
    review: { end: 168, title: [12, 81, 286, 48] },
    example: { end: 289, title: [18, 71, 350, 47] },
    conflict: { end: 355, title: [18, 246, 365, 44], detail: [24, 306, 348, 18] },
    release: { end: 353, title: [18, 252, 346, 45], detail: [22, 312, 340, 17] },
    hide: { end: 448, title: [20, 244, 369, 44], detail: [22, 370, 357, 19] },
  },
};

/** “info” says how an event stands that can't go on; it looks like a review. */
export type RolesScene = Scene | 'info';

/**
 * Narrows the scene to one the table has, which is what lets the lookup below go without a
 * fallback.
 */
export const pictureScene = (scene: RolesScene): Scene => (scene === 'info' ? 'review' : scene);

/**
 * For `print` and `info` this gives the `review` entry: an end of 168 and a title at [12, 81, 286,
 * 48], with no detail.
 */
export const headingLayout = (look: RoleStyle, scene: RolesScene): HeadingLayout => headings[look][pictureScene(scene)];
