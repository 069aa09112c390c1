import { createContext, useContext } from 'react';
import type { View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import type { Contact } from '@/model/contacts/contact-record';
import type { ChatMessage, ReplyReference } from '@/model/messages/message-records';
import type { ChatDayLabels } from '@/screens/message/days/day-labels';

/** What rows do when they are pressed. All functions stay the same for the life of the chat. */
export type RowActions = {
  open: (message: ChatMessage, preview?: () => void) => void;
  answer: (message: ChatMessage) => void;
  exit: () => void;
  openQuote: (reply: ReplyReference) => void;
  /** Forwards a copy of a photo on which something is covered. */
  cleanCopy: (message: ChatMessage) => void;
  retry: (message: ChatMessage) => Promise<void>;
  measure: (key: string) => (view: View | null) => void;
};

/** What all rows of a personal chat have in common; another value draws them all again. */
export type ChatRows = {
  readonly chat: OpenChat | undefined;
  /** No more than rows show of them: the rest changes with every message. */
  readonly contact: Pick<Contact, 'publicKey' | 'name' | 'service' | 'testSlot'>;
  readonly labels: ChatDayLabels;
  readonly actions: RowActions;
  /** The live chat is there: messages can be sent. */
  readonly canMessage: boolean;
  readonly isSelecting: boolean;
};

const Rows = createContext<ChatRows | undefined>(undefined);

export const ChatRowsProvider = Rows.Provider;

/** For what stands in a row. */
export const useRowContext = (): ChatRows => useContext(Rows)!;
