import type { OpenChat } from '@/chat/open-chat';
import type { AnyMessage } from '@/model/messages/message-records';
import { useNativeMediaResource } from '@/screens/media/resource/media-resource';
import { useIsFileGone } from '@/screens/media/resource/media-source';

/** The file of a photo or video; another `attempt` loads it again. As long as it still comes from its sender, nothing has failed. */
export function useMessageFile(chat: OpenChat, message: AnyMessage, attempt = 0) {
  const { mediaDownload } = message;
  // Once it has come it is asked for again.
  const { resource, error } = useNativeMediaResource(chat, message, undefined, 2 * attempt + (mediaDownload ? 0 : 1));
  const isComing = !useIsFileGone(chat, message) && mediaDownload === 'pending';
  return { resource, error: isComing ? undefined : error };
}

/** Has the chat fetch a file again that couldn't be had. How that ends is seen in its message. */
export function fetchFileAgain(chat: OpenChat, message: AnyMessage): void {
  if (message.mediaDownload !== 'failed') return;
  const author = 'author' in message ? message.author : undefined;
  chat.incomingFiles.retryIncomingAttachment(message.id, author).catch(() => {});
}
