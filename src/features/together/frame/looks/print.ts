/*
 * Describes the heads of one role look, with small functions that work out positions from the
 * width of the drawing, so that labels and icons keep their distance from the right edge.
 */
import type { Head, Label, RoleLook } from './activity-look';
import { printDress } from './print-dress';

const title = (w: number, isCentred: boolean): Label[] => [
  { text: 'roleTitle', y: 38, left: 48, right: w - 49, size: 19, weight: '700', isCentred },
];

/**
 * For a width of 389 the title ends at 340 and the menu stands at 359; for the 411 of `form` these
 * are 362 and 381.
 */
const titled = (w: number) => ({
  w,
  labels: title(w, true),
  targets: [
    { name: 'back', x: 27, y: 38, icon: 'arrow', size: 23 },
    { name: 'menu', x: w - 30, y: 38, icon: 'dots', size: 21 },
  ] as const,
});

/** The wordmark leads back. */
const branded = (text: Label['text']): Partial<Head> => ({
  labels: [
    { text: 'rivu', y: 47, left: 24, right: 101, size: 27, weight: '800' },
    { text, y: 48, left: 109, right: 279, size: 18, weight: '600', colour: '#485171' },
  ],
  targets: [
    { name: 'back', x: 54, y: 47, icon: 'none', size: 75 },
    { name: 'updates', x: 299.1, y: 47, icon: 'bell', size: 25 },
    { name: 'menu', x: 350.1, y: 47, icon: 'profile', size: 29 },
  ],
  logo: { left: 24, top: 36, width: 54, height: 23 },
});

/**
 * `events` and `review` replace only the labels, with the same title no longer centred.
 */
export const print: RoleLook = {
  name: 'Цветная типография',
  ground: '#f9ecdc',
  barStyle: 'dark-content',
  ink: '#112957',
  head: { ...titled(389), h: 664, body: 72 },
  scenes: {
    audience: branded('together'),
    events: { labels: title(389, false) },
    form: titled(411),
    people: branded('service'),
    review: { labels: title(389, false) },
  },
  dress: printDress,
};
