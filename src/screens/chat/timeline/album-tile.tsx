/*
 * Gives each photo of an album its own handlers, so that it can be opened, answered, copied or
 * sent again apart from the others. The handlers are bound to the photo's message, and the view is
 * measured under that message's key. For an own photo that is still pending there is also a retry
 * notice, which reads its state from the open chat.
 */
import { StyleSheet, type View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { type AnyMessage, keyInChat } from '@/model/messages/message-records';
import { canMakeCleanCopies } from '@/native/clean-copy';
import type { AlbumTileBindings } from '@/screens/message/bubble/bubble-props';
import { useChatPart } from '@/screens/shell/use-chat-part';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { MessageSendRetry } from '../notices/send-retry';

type TileOptions<Message> = {
  chat: OpenChat | undefined;
  actions: {
    open: (message: Message, preview?: () => void) => void;
    answer: (message: Message) => void;
    exit: () => void;
    cleanCopy: (message: Message) => void;
    retry: (message: Message) => Promise<void>;
    measure: (key: string) => (view: View | null) => void;
  };
  canWrite: boolean;
};

/** What can be done with one photo of an album: it is a message of its own. */
export function tileBindings<Message extends AnyMessage>(
  photo: Message,
  { chat, actions, canWrite }: TileOptions<Message>,
): AlbumTileBindings {
  const isWaiting = photo.from === 'me' && photo.status === 'pending';
  // Without the right to write, the keys for reply, clean copy and retry are left out altogether,
  // not set to undefined.
  return {
    measureRef: actions.measure(keyInChat(photo)),
    onOpen: preview => actions.open(photo, preview),
    onExit: actions.exit,
    ...(canWrite && { onReply: () => actions.answer(photo) }),
    ...(canWrite && canMakeCleanCopies() && { onCleanCopy: () => actions.cleanCopy(photo) }),
    ...(canWrite &&
      isWaiting && { retryContent: <PhotoRetry chat={chat} photo={photo} retry={() => actions.retry(photo)} /> }),
  };
}

type PhotoRetryProps = { chat: OpenChat | undefined; photo: AnyMessage; retry: () => Promise<void> };

/**
 * A component of its own so that the hook runs per waiting photo; `tileBindings` is a plain
 * function and can't call one. Without a chat, both values are undefined.
 */
function PhotoRetry({ chat, photo, retry }: PhotoRetryProps) {
  const { sending, error } = useChatPart(() => ({
    sending: chat?.outgoingSending(photo.id),
    error: chat?.outgoingError(photo.id),
  }));
  const filename = photo.attachment?.name;
  return <MessageSendRetry retry={retry} error={error} sending={sending} filename={filename} style={styles.retry} />;
}

const styles = StyleSheet.create({ retry: { paddingTop: chatUiSize(7), paddingHorizontal: chatUiSize(9) } });
