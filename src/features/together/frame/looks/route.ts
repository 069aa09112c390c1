/*
 * Describes the heads of one challenge look. Two functions make them for a given width: `titled`
 * for pages with a centred title, `branded` for those with the wordmark. Each scene of `route`
 * calls one of them with its own width, or spells out its few differences.
 */
import type { ChallengeLook, Head, Target } from './activity-look';
import { routeDress } from './route-dress';

const back: Target = { name: 'back', x: 27, y: 52, icon: 'arrow', size: 24 };

/** The title of the page; a press on it opens the menu, where that has no icon. */
const titled = (w: number, icon: 'dots' | 'none' = 'none') => ({
  w,
  labels: [{ text: 'nav', y: 52, left: 48, right: w - 48, size: 22, weight: '700', isCentred: true }] as const,
  targets: [
    back,
    icon === 'none'
      ? { name: 'menu', x: w / 2, y: 52, icon, size: 106 }
      : { name: 'menu', x: w - 27, y: 52, icon, size: 21 },
  ] satisfies Target[],
});

/** The wordmark leads back, “Together” opens the menu. */
const branded = (w: number): Partial<Head> => ({
  w,
  body: 83,
  labels: [
    { text: 'rivu', y: 52.5, left: 21, right: 128.1, size: 36, weight: '700', colour: '#29391b' },
    {
      text: 'together',
      y: 56.5,
      left: 139.1,
      right: 254.7,
      size: 18,
      weight: '700',
      isCentred: true,
      colour: '#20301a',
    },
  ],
  targets: [
    { name: 'back', x: 54, y: 56.5, icon: 'none', size: 79 },
    { name: 'updates', x: w - 34.4, y: 56.5, icon: 'bell', size: 26 },
    { name: 'menu', x: 197.6, y: 56.5, icon: 'none', size: 102 },
  ],
  logo: { left: 20, top: 37, width: 73, height: 31 },
});

/**
 * With 366 the title ends at 318, and the menu is either an area around the middle, at 183, or
 * dots at 339. Heads from `branded` bring their own `body` of 83 instead of 74, and a logo.
 * `finish` is written by hand, yet its menu at 358 keeps the same 27 from the edge of 385.
 */
export const route: ChallengeLook = {
  name: 'Маршрут',
  ground: '#f7ecd9',
  barStyle: 'dark-content',
  ink: '#191916',
  head: { ...titled(366), h: 646, body: 74 },
  scenes: {
    audience: branded(366),
    config: titled(370),
    first: titled(366, 'dots'),
    queue: titled(366, 'dots'),
    viewer: { body: 22, labels: [], targets: [] },
    carry: titled(366, 'dots'),
    empty: branded(385),
    groups: titled(402),
    draft: titled(375, 'dots'),
    rule: titled(402),
    roster: titled(375),
    source: branded(385),
    retry: titled(377),
    finish: { w: 385, labels: [], targets: [back, { name: 'menu', x: 358, y: 52, icon: 'more', size: 17 }] },
    transfer: titled(377),
  },
  dress: routeDress,
};
