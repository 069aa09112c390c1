import { within } from '@/basics/within';
import { useInsets, useWindowSize } from '@/platform/window-frame';

/** Pages of letters are no wider. */
export const PAGE_WIDTH = 440;
export const PAGE_MARGIN = 16;

/** Free below what ends a page. */
export function usePageEnd(): number {
  return Math.max(useInsets().bottom, 20);
}

export function usePageWidth(): number {
  return Math.min(useWindowSize().width, PAGE_WIDTH);
}

/** `s` gives lengths that are smaller on narrow phones. */
export function useSupportMailboxMetrics() {
  const contentWidth = usePageWidth() - 2 * PAGE_MARGIN;
  const scale = within(contentWidth / 396, 0.8, 1);
  return { contentWidth, scale, s: (length: number) => Math.round(length * scale * 10) / 10 };
}
