/*
 * Describes one role look with a single head and no scenes of its own, and joins it to
 * `theatreDress`.
 */
import type { RoleLook } from './activity-look';
import { theatreDress } from './theatre-dress';

/**
 * With a `body` of 43, the lowest label or icon centre, at 27, still lies within the head.
 */
export const theatre: RoleLook = {
  name: 'Театральная кулиса',
  ground: '#1d1720',
  barStyle: 'light-content',
  ink: '#fff8ef',
  head: {
    w: 396,
    h: 646,
    body: 43,
    labels: [
      { text: 'rivu', y: 20, left: 140, right: 205.3, size: 22, weight: '700' },
      { text: 'together', y: 21, left: 217, right: 348.5, size: 19, weight: '400' },
    ],
    targets: [
      { name: 'back', x: 30, y: 27, icon: 'arrow', size: 22 },
      { name: 'menu', x: 370, y: 27, icon: 'more', size: 20 },
    ],
    logo: { left: 142, top: 10, width: 53, height: 21 },
  },
  dress: theatreDress,
};
