/*
 * Keeps the measures of the stretchable pictures behind elements and makes nine-slice art of them.
 * `surfaceArt` uses the look and the kind twice: to find the measures in the table and to build
 * the name of the picture. An entry and its picture therefore have to be added, renamed or removed
 * together.
 */
import { artwork } from '@/platform/artwork';
import type { RoleStyle } from '../../frame/looks/activity-looks';
import type { ActivityNineSliceArt } from '../../frame/nine-slice';

/** What stretches behind an element. */
export type SurfaceKind =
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

/**
 * `surfaceArt` takes these apart by position, and the edges begin at the left, not at the top. The
 * `row` of the workshop is 340 wide with 18 at both sides, which leaves 304 in the middle to
 * stretch.
 */
type Sizes = readonly [width: number, height: number, left: number, top: number, right: number, bottom: number];

/**
 * Each look must be here or the types don't fit, but a kind may be left out without any complaint:
 * `plain`, `soft` and `owner` exist in the garden alone.
 */
const surfaces: { readonly [look in RoleStyle]: { readonly [kind in SurfaceKind]?: Sizes } } = {
  workshop: {
    panel: [372, 356, 31, 26, 28, 30],
    tile: [366, 197, 28, 26, 30, 31],
    row: [340, 66, 18, 15, 18, 16],
    confirm: [390, 308, 31, 26, 31, 20],
    chosen: [332, 78, 17, 15, 17, 14],
    cta: [306, 77, 30, 18, 30, 22],
    secondary: [314, 77, 30, 17, 30, 23],
    take: [99, 46, 15, 12, 15, 12],
    mineTag: [100, 33, 14, 8, 14, 8],
    search: [359, 63, 26, 12, 26, 13],
  },
  theatre: {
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
  garden: {
    panel: [364, 432, 29, 27, 29, 25],
    tile: [368, 126, 14, 13, 14, 15],
    row: [370, 73, 14, 12, 14, 15],
    confirm: [381, 292, 24, 26, 24, 20],
    chosen: [342, 68, 16, 16, 16, 16],
    plain: [342, 71, 16, 16, 16, 16],
    cta: [346, 51, 24, 15, 24, 15],
    soft: [359, 58, 18, 15, 18, 15],
    take: [90, 43, 15, 10, 15, 10],
    search: [347, 52, 12, 12, 12, 13],
    owner: [357, 95, 20, 19, 20, 19],
  },
  print: {
    panel: [367, 46, 15, 12, 15, 12],
    tile: [367, 46, 15, 12, 15, 12],
    row: [387, 68, 14, 12, 14, 12],
    confirm: [360, 94, 18, 15, 18, 15],
    chosen: [367, 47, 14, 12, 14, 12],
    cta: [372, 48, 17, 12, 17, 12],
    take: [77, 40, 12, 9, 12, 9],
    mineTag: [90, 35, 15, 8, 15, 8],
    search: [368, 51, 13, 12, 13, 13],
  },
};

/** Nothing where the look leaves such an element plain. */
export function surfaceArt(look: RoleStyle, kind: SurfaceKind): ActivityNineSliceArt | undefined {
  const sizes = surfaces[look][kind];
  // Has to come before the measures are taken apart, which would throw on undefined.
  if (!sizes) return undefined;
  const [width, height, left, top, right, bottom] = sizes;
  return { source: artwork(`roles-surfaces/${look}-${kind}`), width, height, left, top, right, bottom };
}
