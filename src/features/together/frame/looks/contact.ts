/*
 * Describes the heads of one challenge look: a default one with the wordmark, and `titled`, which
 * puts the page's label in its place for most of the listed scenes.
 */
import type { ChallengeLook, Head, Target } from './activity-look';
import { contactDress } from './contact-dress';

const back: Target = { name: 'back', x: 22, y: 41, icon: 'chevron', size: 20 };

/**
 * Eight scenes hold this same object, so it must not be changed in place. `logo` is named as
 * undefined so that spreading this over the default head clears the logo; leaving the key out
 * would keep it.
 */
const titled: Partial<Head> = {
  labels: [{ text: 'nav', y: 41, left: 44, right: 340, size: 20, weight: '700', isCentred: true }],
  targets: [back, { name: 'menu', x: 360, y: 41, icon: 'dots', size: 21 }],
  logo: undefined,
};

export const contact: ChallengeLook = {
  name: 'Контактный лист',
  ground: '#f4f2f4',
  barStyle: 'dark-content',
  ink: '#17151e',
  head: {
    w: 384,
    h: 656,
    body: 67,
    labels: [
      { text: 'rivu', y: 41, left: 54.1, right: 142.1, size: 22, weight: '800' },
      { text: 'together', y: 41, left: 175, right: 329, size: 19, weight: '600' },
    ],
    // A press on “Together” opens the menu.
    targets: [back, { name: 'menu', x: 211.2, y: 41, icon: 'none', size: 90 }],
    logo: { left: 53, top: 32, width: 46, height: 19 },
  },
  scenes: {
    first: titled,
    viewer: { body: 22, labels: [], targets: [], logo: undefined },
    groups: titled,
    draft: titled,
    order: titled,
    rule: titled,
    preview: titled,
    select: titled,
    transfer: titled,
  },
  dress: contactDress,
};
