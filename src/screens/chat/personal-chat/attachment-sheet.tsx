/*
 * Connects the sheets for attaching and for round videos to one conversation. Text cards, files
 * and streamed videos all pass through the conversation with the same reply options, and the saved
 * reply is cleared once something has been queued or a contact card saved. The sheets themselves
 * know nothing of replies.
 */
import { mediaV2Runtime } from '@/chat/media/runtime/native-runtime';
import type { Conversation } from '@/chat/personal/conversation/conversation';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { Contact } from '@/model/contacts/contact-record';
import { ChatAttachments } from '@/screens/actions/attach/attachment-sheet';
import { ReelSection } from '@/screens/actions/attach/reel-section';
import type { MessageActions } from '@/screens/actions/personal/message-actions';
import { attachmentPreview } from '@/screens/media/prepare/delivery-preview';
import type { PickedFile } from '@/screens/media/prepare/picked-file';

type ChatAttachmentSheetProps = {
  contact: Contact;
  conversation: Conversation;
  /**
   * Only these two are needed: the message being answered, and the way to forget it.
   */
  actions: Pick<MessageActions, 'reply' | 'clearSavedReply'>;
  /** A round video is recorded, in place of choosing what to attach. */
  isReel: boolean;
  onQueued: () => void;
  onClose: () => void;
};

/** What is sent from it answers the message that is being answered as it opens, however long that takes to prepare. */
export function ChatAttachmentSheet(props: ChatAttachmentSheetProps) {
  const { contact, conversation, actions, isReel, onQueued, onClose } = props;
  useLanguage();
  const { reply: replyTo, clearSavedReply } = actions;
  // Without a reply this stays empty, and spreading it below adds no fields.
  const options = replyTo && { replyTo };
  // A contact goes out as a text with the name in it, with name and key beside it as data. The
  // reply is cleared in the callback, not at the tap, so it is still there until the card has been
  // saved.
  const sendCard = ({ name, publicKey }: Contact, saved: () => void) =>
    conversation.sendText(
      t('Контакт: ') + name,
      () => {
        clearSavedReply(replyTo);
        saved();
      },
      { ...options, sharedContact: { name, publicKey } },
    );
  // Both take the same props, so only the component differs.
  const Sheet = isReel ? ReelSection : ChatAttachments;
  return (
    <Sheet
      sender={{
        scope: conversation,
        onSend: (meta, bytes, saved, place) => conversation.sendAttachment(meta, bytes, options, saved, place),
        ...(mediaV2Runtime() && {
          // This way exists only when the media runtime does; otherwise the sheet gets no
          // onSendVideo at all. The preview is handed over without waiting for it here.
          onSendVideo(source: PickedFile, hd: boolean, saved: () => void) {
            const delivery = attachmentPreview(source.uri, 'video', new AbortController().signal);
            return conversation.sendStreamingVideo({ source, hd, delivery, options, saved });
          },
        }),
      }}
      onContact={contact.service === 'support' ? undefined : sendCard}
      onQueued={() => {
        // The reply that was answered is named in the call, and the caller hears of the queueing
        // only afterwards.
        clearSavedReply(replyTo);
        onQueued();
      }}
      onClose={onClose}
    />
  );
}
