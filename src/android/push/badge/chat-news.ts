import { isHex } from '@/basics/record-checks';
import { groupNotificationId } from '@/chat/groups/conversation/notification-id';
import { findMessage } from '@/model/messages/history-merge';
import { changedMessages } from '@/model/messages/local/chat-history';
import type { AnyMessage, GroupMessage } from '@/model/messages/message-records';
import type { UnreadGroups, UnreadHub } from './unread-sources';

/** A phone holds far fewer notices, and what is older a server that knows this device has long been told. */
const MOST_AT_FIRST = 100;

type Event = { readonly id: string; readonly isRead: boolean };

export type BadgeChats = Pick<UnreadHub, 'dialogs'> & { groups(): UnreadGroups | undefined };

/** Gives the messages of others that are new, or have changed, since the last `settle`: one more costs the same in any chat. */
export function createChatNews(chats: BadgeChats) {
  let settled = new WeakMap<object, readonly unknown[]>();
  return {
    /** `settle` counts what was given as dealt with. Of a chat that is looked at for the first time, the newest `most`. */
    read(most = MOST_AT_FIRST): { events: Event[]; settle(): void } {
      const events: Event[] = [];
      const seen: [chat: object, messages: readonly unknown[]][] = [];
      const look = <Message extends AnyMessage>(
        chat: { readonly messages: readonly Message[] },
        eventOf: (message: Message) => string,
      ) => {
        const { messages } = chat;
        const before = settled.get(chat) as readonly Message[] | undefined;
        // An empty one may not have been read from the disk yet.
        if (messages === before || messages.length === 0) return;
        seen.push([chat, messages]);
        for (const message of before ? changedMessages(before, messages) : messages.slice(-most)) {
          const { id, from, readAt } = message;
          if (from === 'peer' && isHex(id, 32)) events.push({ id: eventOf(message), isRead: readAt !== undefined });
        }
      };
      for (const [peer, dialog] of chats.dialogs) {
        if (dialog.initialized) look(dialog, ({ id }) => `p:${peer}:${id}`);
      }
      for (const [id, chat] of chats.groups()?.conversations ?? []) {
        look(chat, message => groupNotificationId(id, message));
      }
      return {
        events,
        settle() {
          for (const [chat, messages] of seen) settled.set(chat, messages);
        },
      };
    },
    /** Everything is news again. */
    forget(): void {
      settled = new WeakMap();
    },
  };
}

/** Whether the user has read the message of an event. */
export function isEventRead({ dialogs, groups }: BadgeChats, event: string): boolean {
  const [kind, chat = '', name = ''] = event.split(':');
  if (kind === 'g') {
    const isMeant = (message: GroupMessage) => message.author === name && groupNotificationId(chat, message) === event;
    return groups()?.conversations.get(chat)?.messages.findLast(isMeant)?.readAt !== undefined;
  }
  const messages = dialogs.get(chat)?.messages;
  return messages !== undefined && findMessage(messages, { id: name, from: 'peer' })?.readAt !== undefined;
}
