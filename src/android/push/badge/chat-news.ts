import { isHex } from '@/basics/record-checks';
import { groupNotificationId } from '@/chat/groups/conversation/notification-id';
import type { SocialLetter } from '@/model/letters/social-letter';
import { findMessage } from '@/model/messages/history-merge';
import { changedMessages } from '@/model/messages/local/chat-history';
import type { AnyMessage, GroupMessage } from '@/model/messages/message-records';
import { isUnseenLetter, type UnreadGroups, type UnreadHub } from './unread-sources';

/** A phone holds far fewer notices, and what is older a server that knows this device has long been told. */
const MOST_AT_FIRST = 100;

export type ChatEvent = { readonly id: string; readonly isRead: boolean };

export type BadgeChats = Pick<UnreadHub, 'dialogs'> & {
  blocked(): ReadonlySet<string>;
  groups(): UnreadGroups | undefined;
  letters(): readonly SocialLetter[];
};

/** Whether nothing is left to look at: one that its author has deleted is gone, too. */
const isDone = ({ readAt, deleted }: AnyMessage) => readAt !== undefined || deleted === true;

/** Gives the messages of others that are new, or have changed, since the last `settle`: one more costs the same in any chat. */
export function createChatNews(chats: BadgeChats) {
  let settled = new WeakMap<object, readonly unknown[]>();
  const mailbox = {};
  return {
    /** `settle` counts what was given as dealt with. Of a chat that is looked at for the first time, the newest `most`. */
    read(most = MOST_AT_FIRST): { events: ChatEvent[]; settle(): void } {
      const events: ChatEvent[] = [];
      const seen: [chat: object, messages: readonly unknown[]][] = [];
      const look = <Message extends AnyMessage | SocialLetter>(
        chat: object,
        messages: readonly Message[],
        eventOf: (message: Message) => ChatEvent | undefined,
      ) => {
        const before = settled.get(chat) as readonly Message[] | undefined;
        // An empty one may not have been read from the disk yet.
        if (messages === before || messages.length === 0) return;
        seen.push([chat, messages]);
        for (const message of before ? changedMessages(before, messages) : messages.slice(-most)) {
          const event = message.from === 'peer' && isHex(message.id, 32) && eventOf(message);
          if (event) events.push(event);
        }
      };
      for (const [peer, dialog] of chats.dialogs) {
        if (!dialog.initialized) continue;
        look(dialog, dialog.conversation.messages, message => {
          const isSaid = !message.statusStory && !message.profileCover;
          return isSaid ? { id: `p:${peer}:${message.id}`, isRead: isDone(message) } : undefined;
        });
      }
      for (const [id, chat] of chats.groups()?.conversations ?? []) {
        look(chat, chat.messages, message => ({ id: groupNotificationId(id, message), isRead: isDone(message) }));
      }
      look(mailbox, chats.letters(), letter => {
        const { id, peer, mode } = letter;
        const isRead = !isUnseenLetter(letter, chats.blocked());
        return mode === 'together' ? { id: `p:${peer}:${id}`, isRead } : undefined;
      });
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

/** Whether the user has read the message or the letter of an event. */
export function isEventRead({ dialogs, blocked, groups, letters }: BadgeChats, event: string): boolean {
  const [kind, chat = '', name = ''] = event.split(':');
  if (kind === 'g') {
    const isMeant = (message: GroupMessage) => message.author === name && groupNotificationId(chat, message) === event;
    const message = groups()?.conversations.get(chat)?.messages.findLast(isMeant);
    return message !== undefined && isDone(message);
  }
  const letter = letters().find(({ id, peer, from }) => id === name && peer === chat && from === 'peer');
  if (letter) return !isUnseenLetter(letter, blocked());
  const message = findMessage(dialogs.get(chat)?.conversation.messages ?? [], { id: name, from: 'peer' });
  return message !== undefined && isDone(message);
}

/** Whether nothing is left to look at: the user has read it, or its chat is gone, as that of somebody who was blocked. */
export function isEventOver(chats: BadgeChats, event: string): boolean {
  const [kind, chat = ''] = event.split(':');
  const isChatThere = kind === 'g' ? chats.groups()?.conversations.has(chat) : chats.dialogs.has(chat);
  return !isChatThere || isEventRead(chats, event);
}
