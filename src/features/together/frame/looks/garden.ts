import type { Label, RoleLook, Target } from './activity-look';
import { gardenDress } from './garden-dress';

const name = (text: Label['text'], y: number): Label[] => [{ text, y, left: 56, right: 332, size: 18, weight: '500' }];

/** A press on the name opens the menu, where that has no icon. */
const targets = (y: number, menu: Omit<Target, 'name' | 'y'> = { x: 105, icon: 'none', size: 96 }): Target[] => [
  { name: 'back', x: 29, y, icon: 'arrow', size: 21 },
  { name: 'menu', y, ...menu },
];

/** Its table goes on behind the pages, as far as each of them needs it. */
export const garden: RoleLook = {
  name: 'Садовый стол',
  ground: '#f6eee3',
  grain: 'activity-reference/garden-grain',
  barStyle: 'light-content',
  ink: '#fff9ec',
  head: { w: 379, h: 646, body: 70, ground: '#33472e', labels: name('service', 51.5), targets: targets(51.5) },
  scenes: {
    audience: { depth: 646, labels: name('together', 48.5), targets: targets(48.5) },
    events: { depth: 155 },
    form: { depth: 153 },
    board: { h: 650, depth: 215, targets: targets(51.5, { x: 354, icon: 'dots', size: 20 }) },
    mine: { depth: 338, labels: [], targets: targets(51.5, { x: 354, icon: 'more', size: 17 }) },
    complete: { w: 402, depth: 291 },
    people: { depth: 226 },
    review: { depth: 159 },
    example: { depth: 194 },
    conflict: { depth: 246 },
    release: { depth: 241 },
    hide: { depth: 98 },
  },
  dress: gardenDress,
};
