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
  const isShown = window.innerHeight - height >= LOWEST_KEYBOARD;
  // Safari pushes the whole page up to show a field, its head out of sight. The app makes room for the keyboard itself.
  if (isShown && seen!.scale === 1 && seen!.offsetTop > 0) window.scrollTo(0, 0);
  const next = isShown ? seen!.offsetTop + height : null;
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
