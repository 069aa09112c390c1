import { openSocial } from '@/chat/envelopes/social-runtime';
import { t } from '@/core/i18n/language';
import type { ChatTool } from '@/screens/chat/tools/chat-tool';

/** Leads from the chat with a contact to letters, and to all else that two people do together. */
export const useTogetherRow: ChatTool = ({ chat }) => ({
  composerRows: chat?.peer ? [{ title: t('Вместе'), icon: 'sparkle', run: () => openSocial(chat.peer) }] : [],
});
