import type { Keyboard } from './keyboard';

// Bars of the browser come and go as well; no keyboard is lower than this.
const LOWEST_KEYBOARD = 100;

function top(): number | null {
  const seen = window.visualViewport;
  if (!seen) return null;
  const height = seen.height * seen.scale;
  return window.innerHeight - height >= LOWEST_KEYBOARD ? seen.offsetTop + height : null;
}

export const keyboard: Keyboard = {
  get top() {
    return top();
  },
  watch(listener) {
    let last = top();
    const report = () => {
      const next = top();
      if (next === last) return;
      last = next;
      listener(next);
    };
    const seen = window.visualViewport;
    seen?.addEventListener('resize', report);
    seen?.addEventListener('scroll', report);
    return () => {
      seen?.removeEventListener('resize', report);
      seen?.removeEventListener('scroll', report);
    };
  },
  dismiss() {
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  },
};
