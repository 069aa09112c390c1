/*
 * Describes one role look with a single head, joined to `workshopDress`.
 */
import type { RoleLook } from './activity-look';
import { workshopDress } from './workshop-dress';

/**
 * The label keeps 52 free at both sides, as 390 - 338 is 52, so its text is centred on the screen.
 */
export const workshop: RoleLook = {
  name: 'Доска мастерской',
  ground: '#ead6bd',
  barStyle: 'dark-content',
  ink: '#30231b',
  head: {
    w: 390,
    h: 646,
    body: 60,
    labels: [{ text: 'rivuTogether', y: 35, left: 52, right: 338, size: 13.8, weight: '600', isCentred: true }],
    targets: [
      { name: 'back', x: 25, y: 46, icon: 'arrow', size: 19 },
      { name: 'menu', x: 364, y: 46, icon: 'more', size: 19 },
    ],
  },
  dress: workshopDress,
};
