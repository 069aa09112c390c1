import { createContext, type RefObject } from 'react';

/** How long a finger must rest on a message to open its menu. */
export const LONG_PRESS_MS = 500;

/** What the controls inside a message need of the wrapper that takes its presses. */
export type MessageMediaActions = {
  /** Opens the menu of the message, or selects it while messages are being selected. */
  open: () => void;
  /** Shows the message's medium full screen: a view that can do so leaves its way here. */
  preview: RefObject<(() => void) | null>;
  selecting: boolean;
  /** To be called by an inner control when a finger lands on it. */
  beginPress: () => void;
  /** The press has already opened the menu: its end must not count as a tap. */
  suppressShort: () => boolean;
};

export const MessageMediaActionContext = createContext<MessageMediaActions | null>(null);
