import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { canStreamGroupVideos } from '@/chat/groups/video/picked-source';
import { attachmentPreview } from '@/chat/media/prepare/delivery-preview';
import type { PickedFile } from '@/chat/media/prepare/picked-file';
import { mediaV2Runtime } from '@/chat/media/runtime/native-runtime';
import type { Conversation } from '@/chat/personal/conversation/conversation';
import type { WrittenChat } from '@/chat/written-chat';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { Contact } from '@/model/contacts/contact-record';
import { ChatAttachments } from '@/screens/actions/attach/attachment-sheet';
import { ReelSection } from '@/screens/actions/attach/reel-section';
import type { MessageActions } from '@/screens/actions/personal/message-actions';

type ChatAttachmentSheetProps = {
  conversation: WrittenChat;
  /** Sends a video while it is being encoded. */
  streamVideo?: (video: Parameters<Conversation['sendStreamingVideo']>[0]) => Promise<void>;
  /** The same in a group. */
  streamGroupVideo?: (...video: Parameters<GroupConversation['sendStreamingGroupVideo']>) => Promise<void>;
  /** Cards of contacts can be sent. */
  hasContacts: boolean;
  actions: Pick<MessageActions, 'reply' | 'clearSavedReply'>;
  /** A round video is recorded, in place of choosing what to attach. */
  isReel: boolean;
  onQueued: () => void;
  onClose: () => void;
};

/** What is sent from it answers the message that is being answered as it opens, however long that takes to prepare. */
export function ChatAttachmentSheet(props: ChatAttachmentSheetProps) {
  const { conversation, streamVideo, streamGroupVideo, hasContacts, actions, isReel, onQueued, onClose } = props;
  useLanguage();
  const { reply: replyTo, clearSavedReply } = actions;
  const options = replyTo && { replyTo };
  const sendCard = ({ name, publicKey }: Contact, saved: () => void) =>
    conversation.sendText(
      t('Контакт: ') + name,
      () => {
        clearSavedReply(replyTo);
        saved();
      },
      { ...options, sharedContact: { name, publicKey } },
    );
  const Sheet = isReel ? ReelSection : ChatAttachments;
  return (
    <Sheet
      sender={{
        scope: conversation,
        onSend: (meta, bytes, saved, place) => conversation.sendAttachment(meta, bytes, options, saved, place),
        ...(streamVideo &&
          mediaV2Runtime() && {
            onSendVideo(source: PickedFile, hd: boolean, saved: () => void) {
              const delivery = attachmentPreview(source.uri, 'video', new AbortController().signal);
              return streamVideo({ source, hd, delivery, options, saved });
            },
          }),
        ...(streamGroupVideo &&
          canStreamGroupVideos() && {
            onGroupVideo: (open, caption, saved, place, signal) =>
              streamGroupVideo(open, caption, options ?? {}, saved, place, signal),
          }),
      }}
      onContact={hasContacts ? sendCard : undefined}
      onQueued={() => {
        clearSavedReply(replyTo);
        onQueued();
      }}
      onClose={onClose}
    />
  );
}
