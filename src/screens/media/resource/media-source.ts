import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import type { ChatMessage, GroupMessage } from '@/model/messages/message-records';
import { useHub } from '@/screens/shell/messenger-context';

/** The chat that has the media of its messages: a group's own, or that with `peerKey` once it is loaded. */
export type ChatMediaSource = MediaSource & {
  /** Fetches a file again that couldn't be had. */
  retryIncomingAttachment?(id: string, author?: string): void | Promise<void>;
  /** Whether a file that isn't here can't be had any more. */
  isFileGone?(message: ChatMessage | GroupMessage): boolean;
};

/** Whether the file of a message isn't here and can't be had any more. */
export function useIsFileGone(source: ChatMediaSource | undefined, message: ChatMessage | GroupMessage): boolean {
  return useHub(() => message.mediaDownload !== undefined && !!source?.isFileGone?.(message));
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
