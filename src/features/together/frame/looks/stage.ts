import type { ChallengeLook, Head, Label, Target } from './activity-look';

const brand: Label[] = [
  { text: 'rivu', y: 41, left: 71, right: 144.7, size: 21, weight: '600' },
  { text: 'together', y: 42, left: 199.4, right: 267.4, size: 13.5, weight: '600' },
];
const back: Target = { name: 'back', x: 41.1, y: 82.5, icon: 'arrow', size: 21 };
/** A press on “Together” opens it. */
const menu: Target = { name: 'menu', x: 203.3, y: 42, icon: 'none', size: 98 };

const withNews: Partial<Head> = {
  targets: [back, { name: 'updates', x: 355.8, y: 41, icon: 'bell', size: 21 }, menu],
};

const slate = ['objects/stage-slate', 20, 20] as const;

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
  dress: {
    motto: 'Соберите общую сцену из шагов: у каждого свой кадр.',
    ink: '#fff5df',
    muted: '#c9cecc',
    paperInk: '#fbf2de',
    accent: '#f2bb6c',
    primaryInk: '#2b1c15',
    plate: { ink: '#ffedcd', holdsAll: true },
    surfaces: {
      primary: [336, 56],
      secondary: [158, 57],
      row: [351, 87],
      selected: [351, 87],
      paper: [346, 57],
      notice: [357, 236],
      retry: [374, 128],
      'photo-edge': [354, 213],
      tape: [358, 72],
      marquee: [332, 130],
    },
    heading: { plate: 'tape' },
    headings: {
      audience: { hasTitle: false },
      config: { plate: 'marquee', object: slate },
      queue: { plate: 'tape', object: slate },
      carry: { plate: 'tape', object: slate },
      empty: null,
      groups: {},
      draft: { plate: 'tape', object: slate },
      order: { plate: 'tape', object: ['objects/stage-people', 20, 20] },
      rule: null,
      roster: null,
      source: { plate: 'tape', object: slate },
      retry: null,
      finish: null,
      transfer: { plate: 'tape', object: ['objects/stage-page', 20, 20] },
    },
    notices: {
      empty: ['stage-empty', 51, 46],
      roster: ['stage-roster', 74, 55],
      retry: ['objects/stage-cloud', 27, 24],
      finish: ['objects/stage-alert', 27, 24],
    },
  },
};
