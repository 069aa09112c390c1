import { createListeners } from '@/basics/listeners';
import type { Keyboard } from './keyboard';

// Bars of the browser come and go as well; no keyboard is lower than this.
const LOWEST_KEYBOARD = 100;

/** As of the last change: to ask the browser at any other time makes it lay out the page once more. */
let top: number | null = null;
const changes = createListeners<[number | null]>();

const seen = globalThis.visualViewport;
function follow(): void {
  const height = seen!.height * seen!.scale;
  const next = window.innerHeight - height >= LOWEST_KEYBOARD ? seen!.offsetTop + height : null;
  if (next === top) return;
  top = next;
  changes.notify(top);
}
seen?.addEventListener('resize', follow);
seen?.addEventListener('scroll', follow);

export const keyboard: Keyboard = {
  get top() {
    return top;
  },
  watch: changes.add,
  dismiss() {
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  },
};
