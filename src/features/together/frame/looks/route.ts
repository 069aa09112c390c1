import type { ChallengeLook, Head, Target } from './activity-look';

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
  dress: {
    motto: 'Фотоэстафета: по очереди делимся снимками одной и той же вещи.',
    ink: '#26251a',
    muted: '#5b5744',
    paperInk: '#201f16',
    accent: '#4d602a',
    primaryInk: '#fffae9',
    plate: { ink: '#fff5da', type: { fontFamily: 'serif' } },
    hasRoad: true,
    surfaces: {
      primary: [348, 55],
      secondary: [158, 56],
      row: [374, 91],
      selected: [378, 91],
      paper: [342, 68],
      notice: [379, 329],
      retry: [365, 148],
      'photo-edge': [343, 208],
      tape: [282, 63],
      summary: [341, 97],
    },
    heading: {},
    headings: {
      audience: {
        panorama: { size: [366, 109], sign: [8.93, 28.72, 34.54, 20.23] },
        plate: 'summary',
        object: ['objects/route-bus', 35, 35],
      },
      config: { panorama: { size: [370, 127], sign: [11.94, 33, 33.36, 21] } },
      first: { plate: 'tape' },
      carry: { plate: 'tape' },
      empty: { panorama: { size: [385, 128], sign: [28.7, 21.62, 34.69, 33.73] } },
      groups: { panorama: { size: [402, 109], sign: [11.85, 35.16, 13.09, 13.6] } },
      draft: { panorama: { size: [375, 109], sign: [9.92, 42.53, 6.75, 12.88] } },
      order: null,
      rule: { panorama: { size: [402, 70] } },
      roster: { panorama: { size: [375, 112] } },
      source: {
        panorama: { size: [385, 163], sign: [20.67, 45.34, 19.28, 17.89] },
        plate: 'summary',
        object: ['objects/route-bus', 35, 35],
      },
      preview: null,
      retry: { panorama: { size: [377, 217], sign: [16.95, 66.49, 16.22, 8.38] } },
      finish: { panorama: { size: [385, 111] } },
      select: { plate: 'tape' },
      transfer: { panorama: { size: [377, 76] } },
    },
    notices: { empty: ['route-hero', 174, 90], finish: ['objects/route-flag', 34, 32] },
  },
};
