import { createContext, type ReactNode, useContext } from 'react';
import type { AnyMessage } from '@/model/messages/message-records';
import type { MessageAction } from '../press/context-menu';

/** What a tool of the chat makes of a message. */
export type ToolMessage = {
  /** Takes the place of what the message says or shows. */
  readonly card?: ReactNode;
  /** The same up to the edges of the bubble. It gets the time and what became of the message. */
  readonly filling?: (state: ReactNode) => ReactNode;
  /** Takes the place of what was written with a photo. It gets what became of the message. */
  readonly below?: (state: ReactNode) => ReactNode;
  /** The card itself names what it answers: no quote stands above it. */
  readonly namesQuoted?: boolean;
  /** The card is as wide as the chat. */
  readonly isWide?: boolean;
  /** Opens the tool at this message: what shows the message offers it. */
  readonly open?: (() => void) | undefined;
  /** What a short press on the message does. */
  readonly press?: (() => void) | undefined;
  /** Stand in the menu of the message. */
  readonly menuRows?: readonly MessageAction[];
};

const nothing: ToolMessage = {};

/** Whether something can be opened in the chat now: what can't be is shown faded. */
export const CanOpenTools = createContext(true);

/** Asks the tools of the chat around. */
export const ToolMessageContext = createContext<(message: AnyMessage) => ToolMessage | undefined>(() => undefined);

export function useToolMessage(message: AnyMessage): ToolMessage {
  return useContext(ToolMessageContext)(message) ?? nothing;
}
