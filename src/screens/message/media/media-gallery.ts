import { createContext } from 'react';
import { compareTexts } from '@/basics/text-order';
import type { AnyMessage } from '@/model/messages/message-records';

/** Shows a photo or video of the chat full screen. Where no chat is around, nothing opens. */
export const ChatMediaGalleryContext = createContext<((message: AnyMessage) => void) | null>(null);

export function galleryMessageKey(message: AnyMessage): string {
  return `${'author' in message ? message.author : ''}:${message.from}:${message.id}`;
}

/** What can be looked at full screen, oldest first. */
export function galleryMessages(messages: readonly AnyMessage[]): AnyMessage[] {
  return messages
    .filter(message => {
      const { deleted, mediaDownload, attachment } = message;
      const isUnfinished = 'mediaV2' in message && message.mediaV2?.state === 'open';
      return (
        !deleted && !mediaDownload && !isUnfinished && (attachment?.kind === 'image' || attachment?.kind === 'video')
      );
    })
    .sort((a, b) => a.time - b.time || compareTexts(galleryMessageKey(a), galleryMessageKey(b)));
}
