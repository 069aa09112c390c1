import { createContext, useContext } from 'react';
import type { View } from 'react-native';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import type { GroupMessage, MessageRef } from '@/model/messages/message-records';
import type { ReactionValue } from '@/model/messages/reactions';
import type { ChatDayLabels } from '@/screens/message/days/day-labels';
import type { NameOf, ShownPeople } from './people';

/** What rows do when they are pressed. All functions stay the same for the life of the chat. */
export type GroupRowActions = {
  open: (message: GroupMessage, preview?: () => void) => void;
  answer: (message: GroupMessage) => void;
  exit: () => void;
  openQuote: (reply: MessageRef) => void;
  /** Forwards a copy of a photo on which something is covered. */
  cleanCopy: (message: GroupMessage) => void;
  retry: (message: GroupMessage) => Promise<void>;
  measure: (key: string) => (view: View | null) => void;
  showReactionPeople: (message: GroupMessage, emoji: ReactionValue) => void;
  /** Shows who somebody is. */
  openMember: (publicKey: string) => void;
};

/** What all rows of a group have in common; another value draws them all again. */
export type GroupRows = {
  readonly chat: GroupConversation | undefined;
  /** The own key. */
  readonly own: string;
  readonly people: ShownPeople;
  readonly nameOf: NameOf;
  readonly labels: ChatDayLabels;
  readonly actions: GroupRowActions;
  readonly canWrite: boolean;
  readonly isSelecting: boolean;
};

const Rows = createContext<GroupRows | undefined>(undefined);

export const GroupRowsProvider = Rows.Provider;

/** For what stands in a row. */
export const useRowContext = (): GroupRows => useContext(Rows)!;
