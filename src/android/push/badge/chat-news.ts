import { isHex } from '@/basics/record-checks';
import { findMessage } from '@/model/messages/history-merge';
import { changedMessages } from '@/model/messages/local/chat-history';
import type { ChatMessage } from '@/model/messages/message-records';
import type { UnreadHub } from './unread-sources';

/** A phone holds far fewer notices, and what is older has long been told to the server. */
const MOST_AT_FIRST = 100;

type Event = { readonly id: string; readonly isRead: boolean };

/** Gives the messages of contacts that are new, or have changed, since the last `settle`: one more costs the same in any chat. */
export function createChatNews({ dialogs }: Pick<UnreadHub, 'dialogs'>) {
  const settled = new WeakMap<object, readonly ChatMessage[]>();
  return {
    /** `settle` counts what was given as dealt with. */
    read(): { events: Event[]; settle(): void } {
      const events: Event[] = [];
      const seen: [dialog: object, messages: readonly ChatMessage[]][] = [];
      for (const [peer, dialog] of dialogs) {
        const { messages, initialized } = dialog;
        const before = settled.get(dialog);
        if (!initialized || messages === before) continue;
        seen.push([dialog, messages]);
        for (const { id, from, readAt } of before
          ? changedMessages(before, messages)
          : messages.slice(-MOST_AT_FIRST)) {
          if (from === 'peer' && isHex(id, 32)) events.push({ id: `p:${peer}:${id}`, isRead: readAt !== undefined });
        }
      }
      return {
        events,
        settle() {
          for (const [dialog, messages] of seen) settled.set(dialog, messages);
        },
      };
    },
    /** Everything is news again. */
    forget(): void {
      for (const dialog of dialogs.values()) settled.delete(dialog);
    },
  };
}

/** Whether the user has read the message of an event. */
export function isEventRead({ dialogs }: Pick<UnreadHub, 'dialogs'>, event: string): boolean {
  const [, peer = '', id = ''] = event.split(':');
  const messages = dialogs.get(peer)?.messages;
  return messages !== undefined && findMessage(messages, { id, from: 'peer' })?.readAt !== undefined;
}
