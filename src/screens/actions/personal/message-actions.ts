/*
 * Ties the shared chat actions to a personal dialog and adds the user's own reaction and whether
 * the chosen messages can be deleted for everyone. Without a dialog the actions get an empty list
 * and count as not ready.
 */
import { useMemo } from 'react';
import type { Dialog } from '@/chat/personal/messenger/dialog';
import type { Contact } from '@/model/contacts/contact-record';
import { localChatMedia } from '@/model/messages/local/chat-loaders';
import type { ChatMessage } from '@/model/messages/message-records';
import { useChatActions } from '@/screens/actions/shared/chat-actions';

export type MessageActions = ReturnType<typeof useMessageActions>;

/**
 * One array for all renders, so a missing dialog doesn't look like a new list each time.
 */
const nothing: readonly ChatMessage[] = [];

/** What the user does with the messages of one personal chat, one thing at a time. */
export function useMessageActions(dialog: Dialog | undefined, contact: Contact, focusComposer: () => void) {
  const actions = useChatActions<ChatMessage>({
    chat: dialog?.conversation,
    messages: dialog?.messages ?? nothing,
    stored: useMemo(() => localChatMedia(contact.publicKey), [contact.publicKey]),
    isReady: !!dialog?.initialized,
    focusComposer,
    deletedForAll: 'Запрос на удаление у всех сохранён',
  });
  const { menu, work, deletion } = actions;
  // `every` is true for an empty list, so the length is checked too. One message from the other
  // side rules out deleting for all.
  return {
    ...actions,
    ownReaction: menu && work.currentOf(menu)?.reactions?.me?.emoji,
    canDeleteForAll: !!deletion.messages?.length && deletion.messages.every(({ from }) => from === 'me'),
  };
}
