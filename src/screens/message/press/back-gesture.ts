import { createContext } from 'react';

export type BackGesture = {
  /** Shifts the whole chat to the right. */
  move: (dx: number) => void;
  /** Slides the chat away and then calls `done`, or lets it slide back. */
  finish: (commit: boolean, done: () => void) => void;
  cancel: () => void;
};

/** How a swipe on a message slides the whole chat away. */
export const ChatBackGesture = createContext<{ begin: () => BackGesture; reset: () => void } | null>(null);
