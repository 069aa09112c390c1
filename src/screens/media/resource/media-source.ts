import type { OpenChat } from '@/chat/open-chat';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import type { AnyMessage } from '@/model/messages/message-records';
import { useHub } from '@/screens/shell/messenger-context';
import { useChatPart } from '@/screens/shell/use-chat-part';

/** The chat that has the media of its messages: a group's own, or that with `peerKey` once it is loaded. */
export type ChatMediaSource = MediaSource & Partial<Pick<OpenChat, 'incomingFiles'>>;

/** Whether the file of a message isn't here and can't be had any more. */
export function useIsFileGone(source: ChatMediaSource | undefined, message: AnyMessage): boolean {
  return useChatPart(() => message.mediaDownload !== undefined && !!source?.incomingFiles?.isGone(message));
}

export function useMediaSource(
  group: ChatMediaSource | undefined,
  peerKey: string | undefined,
): ChatMediaSource | undefined {
  return useHub(hub => {
    const dialog = peerKey === undefined ? undefined : hub?.dialogs.get(peerKey);
    return group ?? (dialog?.initialized ? dialog.conversation : undefined);
  });
}
