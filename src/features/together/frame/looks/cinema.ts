/*
 * Builds the heads and colours of one challenge look as plain data when the module loads. `lobby`
 * lays out the upper row, `titled` adds a second row with the page's label and an arrow, and `low`
 * does without that row. The scenes of `cinema` then pick among the three.
 */
import type { ChallengeLook, Head, Label, Target } from './activity-look';
import { cinemaDress } from './cinema-dress';

const page: Label = { text: 'nav', y: 94.5, left: 76, right: 385, size: 31, weight: '700' };
const arrow: Target = { name: 'back', x: 42.5, y: 94.5, icon: 'arrow', size: 21 };

/** Under the wordmark, or the name of the activity, which is longer. */
const lobby = (y: number, hasWordmark: boolean) => ({
  labels: [
    hasWordmark
      ? { text: 'rivu', y, left: 38, right: 82, size: 15, weight: '600' }
      : { text: 'service', y, left: 38, right: 129, size: 15, weight: '600' },
    hasWordmark
      ? { text: 'together', y, left: 109, right: 216.1, size: 15, weight: '600' }
      : { text: 'together', y, left: 151, right: 258.1, size: 15, weight: '600' },
  ] satisfies Label[],
  targets: [
    { name: 'lock', x: hasWordmark ? 95 : 137, y, icon: 'lock', size: 15 },
    { name: 'menu', x: 373.2, y, icon: 'more', size: 17 },
  ] satisfies Target[],
  logo: hasWordmark ? { left: 38, top: y - 8.5, width: 44, height: 17 } : undefined,
});

/**
 * Without the wordmark the name runs to 129 rather than 82, so what follows moves right by 42:
 * “together” from 109 to 151, the lock from 95 to 137.
 */
const titled = (hasWordmark: boolean) => {
  const { labels, targets, logo } = lobby(43, hasWordmark);
  return { labels: [...labels, page], targets: [...targets, arrow], logo };
};

/** Without a title: a press on the name leads back. */
const low = (hasWordmark: boolean): Partial<Head> => {
  const { labels, targets, logo } = lobby(47.5, hasWordmark);
  // This 47.5 repeats the height given to `lobby`: change both together, or the press area leaves
  // the row.
  return { body: 69, labels, targets: [...targets, { name: 'back', x: 61, y: 47.5, icon: 'none', size: 65 }], logo };
};

/**
 * In `first`, `targets` has to come after the spread of `lobby`, whose own list would otherwise
 * replace it and drop the arrow.
 */
export const cinema: ChallengeLook = {
  name: 'Киноклуб',
  ground: '#201713',
  barStyle: 'light-content',
  ink: '#f9ebdb',
  head: { w: 397, h: 636, body: 111, ...titled(true), bridge: 52 },
  scenes: {
    audience: titled(false),
    config: titled(false),
    first: {
      body: 108,
      ...lobby(43, false),
      targets: [...lobby(43, false).targets, { ...arrow, y: 91.5 }],
    },
    queue: { ...low(false), h: 640, bridge: 89 },
    viewer: { w: 396, h: 640, body: 22, labels: [], targets: [], bridge: undefined, logo: undefined },
    carry: low(false),
    finish: low(true),
  },
  dress: cinemaDress,
};
