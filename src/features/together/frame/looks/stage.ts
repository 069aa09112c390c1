/*
 * Describes the heads of one challenge look, in which the default head and the scenes are put
 * together from the same few labels and targets.
 */
import type { ChallengeLook, Head, Label, Target } from './activity-look';
import { stageDress } from './stage-dress';

const brand: Label[] = [
  { text: 'rivu', y: 41, left: 71, right: 144.7, size: 21, weight: '600' },
  { text: 'together', y: 42, left: 199.4, right: 267.4, size: 13.5, weight: '600' },
];
const back: Target = { name: 'back', x: 41.1, y: 82.5, icon: 'arrow', size: 21 };
/** A press on “Together” opens it. */
const menu: Target = { name: 'menu', x: 203.3, y: 42, icon: 'none', size: 98 };

/**
 * A list of targets is given whole, so `back` and `menu` are repeated here around the bell; with
 * the bell alone they would be lost.
 */
const withNews: Partial<Head> = {
  targets: [back, { name: 'updates', x: 355.8, y: 41, icon: 'bell', size: 21 }, menu],
};

/**
 * `viewer` uses `brand` by itself, which leaves out the line of the activity at 82.5, and has
 * nothing to press.
 */
export const stage: ChallengeLook = {
  name: 'Вечерняя сцена',
  ground: '#0b2327',
  barStyle: 'light-content',
  ink: '#fff8ed',
  isAboveMedia: true,
  head: {
    w: 391,
    h: 635,
    body: 100,
    labels: [...brand, { text: 'service', y: 82.5, left: 52, right: 339, size: 22, weight: '600', isCentred: true }],
    targets: [back, menu],
    bridge: 52,
    logo: { left: 70, top: 32, width: 46, height: 18 },
  },
  scenes: {
    audience: withNews,
    first: { body: 98 },
    viewer: { body: 63, labels: brand, targets: [], bridge: undefined },
    empty: withNews,
    source: withNews,
  },
  dress: stageDress,
};
