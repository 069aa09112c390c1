import type { OpenChat } from '@/chat/open-chat';
import { pickedMediaSender } from '@/chat/send-picked';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { ChatAttachments } from '@/screens/actions/attach/attachment-sheet';
import { ReelSection } from '@/screens/actions/attach/reel-section';
import type { AttachmentRow } from '@/screens/actions/attach/use-attachments';
import type { useReplyDraft } from '@/screens/actions/shared/reply-draft';
import { WordsChat } from '@/ui/kit/windows/unsent-words';

type ChatAttachmentSheetProps = {
  chat: OpenChat;
  /** Cards of contacts can be sent. */
  hasContacts: boolean;
  /** What else can be done in the chat. */
  more: readonly AttachmentRow[];
  replies: Pick<ReturnType<typeof useReplyDraft>, 'reply' | 'clearSavedReply'>;
  /** A round video is recorded, in place of choosing what to attach. */
  isReel: boolean;
  onQueued: () => void;
  onClose: () => void;
};

/** What is sent from it answers the message that is being answered as it opens, however long that takes to prepare. */
export function ChatAttachmentSheet(props: ChatAttachmentSheetProps) {
  const { chat, hasContacts, more, replies, isReel, onQueued, onClose } = props;
  const { reply: replyTo, clearSavedReply } = replies;
  const options = replyTo && { replyTo };
  const sendCard = ({ name, publicKey }: Contact, saved: () => void) =>
    chat.sendText(
      t('Контакт: ') + name,
      () => {
        clearSavedReply(replyTo);
        saved();
      },
      { ...options, sharedContact: { name, publicKey } },
    );
  const Sheet = isReel ? ReelSection : ChatAttachments;
  return (
    <WordsChat.Provider value={chat}>
      <Sheet
        sender={pickedMediaSender(chat, options)}
        onContact={hasContacts ? sendCard : undefined}
        more={more}
        onQueued={() => {
          clearSavedReply(replyTo);
          onQueued();
        }}
        onClose={onClose}
      />
    </WordsChat.Provider>
  );
}
