import { uiSize } from './ui-scale';

const CHAT_FACTOR = 1.06;

/** A design length inside a chat, where everything is a little larger. `asOutside` leaves it as in the rest of the app. */
export function chatUiSize(size: number, asOutside = false): number {
  return uiSize(asOutside ? size : size * CHAT_FACTOR);
}

/** The size of a chat text that names none. */
export const androidDefaultTextStyle = { fontSize: chatUiSize(14) };
