import { useMemo } from 'react';
import type { Conversation } from '@/chat/personal/conversation/conversation';
import type { Dialog } from '@/chat/personal/messenger/dialog';
import type { Contact } from '@/model/contacts/contact-record';
import { localChatMedia } from '@/model/messages/local/chat-loaders';
import { type ChatMessage, historyKey } from '@/model/messages/message-records';
import { useChatActions } from '@/screens/actions/shared/chat-actions';

export type MessageActions = ReturnType<typeof useMessageActions>;

const nothing: readonly ChatMessage[] = [];

/** What the user does with the messages of one personal chat, one thing at a time. */
export function useMessageActions(dialog: Dialog | undefined, contact: Contact, focusComposer: () => void) {
  const conversation = dialog?.conversation;
  const messages = dialog?.messages ?? nothing;
  const stored = useMemo(() => localChatMedia(contact.publicKey), [contact.publicKey]);
  const actions = useChatActions<ChatMessage>(
    {
      messages,
      keyOf: historyKey,
      authorOf: ({ from }) => (from === 'peer' ? contact.publicKey : conversation?.identity.publicKey),
      source: conversation,
      stored,
      isReady: !!dialog?.initialized,
      react: async (message, emoji) => there(conversation).react(message, emoji),
      deleteMessages: async (deleted, scope) => there(conversation).deleteMessages(deleted, scope),
      deletedForAll: 'Запрос на удаление у всех сохранён',
    },
    focusComposer,
  );
  const { menu, deleting } = actions;
  return {
    ...actions,
    ownReaction: menu && actions.currentOf(menu)?.reactions?.me?.emoji,
    canDeleteForAll: !!deleting?.length && deleting.every(isWithdrawable),
  };
}

function there(conversation: Conversation | undefined): Conversation {
  if (!conversation) throw new Error('Диалог не готов.');
  return conversation;
}

const isWithdrawable = ({ from, statusStory, profileCover }: ChatMessage) =>
  from === 'me' && !statusStory && !profileCover;
