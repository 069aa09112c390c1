import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import { useHub } from '@/screens/shell/messenger-context';

/** The chat that has the media of its messages: a group's own, or that with `peerKey` once it is loaded. */
export type ChatMediaSource = MediaSource & {
  /** Fetches a file again that couldn't be had. */
  retryIncomingAttachment?(id: string, author?: string): void | Promise<void>;
};

export function useMediaSource(
  group: ChatMediaSource | undefined,
  peerKey: string | undefined,
): ChatMediaSource | undefined {
  return useHub(hub => {
    const dialog = peerKey === undefined ? undefined : hub?.dialogs.get(peerKey);
    return group ?? (dialog?.initialized ? dialog.conversation : undefined);
  });
}
