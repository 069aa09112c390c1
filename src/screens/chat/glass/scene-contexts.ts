import { createContext, type RefObject } from 'react';
import type { View } from 'react-native';

export type BackGesture = {
  /** Shifts the whole chat to the right. */
  move: (dx: number) => void;
  /** Slides the chat away and then calls `done`, or lets it slide back. */
  finish: (commit: boolean, done: () => void) => void;
  cancel: () => void;
};

/** How a swipe on a message slides the whole chat away. */
export const ChatBackGesture = createContext<{ begin: () => BackGesture; reset: () => void } | null>(null);

/** The view that draws the backdrop of the chat. */
export const ChatGlassTarget = createContext<RefObject<View | null> | null>(null);
