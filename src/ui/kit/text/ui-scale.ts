import { uprightWidth } from '@/platform/window-size';

/** The width of window for which all lengths of the interface are written. */
export const ANDROID_UI_REFERENCE_WIDTH = 440;

/** What design lengths are multiplied by: less than 1 in a narrower window, never more. */
export function androidUiScale(platform: string, width: number): number {
  if (platform !== 'android' || !Number.isFinite(width) || width <= 0) return 1;
  return Math.min(1, width / ANDROID_UI_REFERENCE_WIDTH);
}

export function createUiSize(platform: string, width: number): (size: number) => number {
  const scale = androidUiScale(platform, width);
  return size => size * scale;
}

/**
 * A design length in units of the screen. The window is measured once, at start, as if the phone were held upright: constants
 * and style sheets made from it stay right for the life of the process, and turning the phone rescales nothing.
 */
export const uiSize = createUiSize('android', uprightWidth());

/** The size of a text that names none. Chats have their own, in `chat-scale`. */
export const androidDefaultTextStyle = { fontSize: uiSize(14) };
