import { createListeners } from '@/basics/listeners';
import type { Keyboard } from './keyboard';

let top: number | null = null;
const listeners = createListeners<[number | null]>();

/** A keyboard that a test raises and lowers with `change`. */
export const keyboard: Keyboard & { change(top: number | null): void } = {
  get top() {
    return top;
  },
  watch: listener => listeners.add(listener),
  dismiss: () => keyboard.change(null),
  change(next) {
    if (next === top) return;
    top = next;
    listeners.notify(next);
  },
};
