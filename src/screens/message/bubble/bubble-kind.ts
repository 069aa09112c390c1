import { attachmentCaption } from '@/core/formats/attachment';
import type { AnyMessage } from '@/model/messages/message-records';
import { isEmojiOnlyMessage, isSingleEmojiMessage } from '../text/emoji-only';
import type { MessageBubbleProps } from './bubble-props';
import type { ToolMessage } from './tool-message';

const MOST_PHOTOS = 10;

/** What a bubble is, as far as its shape depends on it. */
export type BubbleKind = {
  own: boolean;
  authorShown: boolean;
  album: boolean;
  /** A photo or video, or several. */
  visualMedia: boolean;
  /** One photo or video by itself. */
  singleVisualMedia: boolean;
  roundVideo: boolean;
  /** Something was written with the photo, video or file. */
  hasWords: boolean;
  /** The content reaches to the edges. */
  filled: boolean;
  /** Neither a place nor anything attached. */
  textual: boolean;
  storyReply: boolean;
  /** A few words of a group, which keep a least width. */
  shortCompactText: boolean;
  /** One emoji, large and without a bubble. */
  singleEmoji: boolean;
  emojiScale: 1 | 2;
  /** The time lies on the picture. */
  mediaOverlay: boolean;
  /** Left and right of the content, in design units. */
  sideInset: number;
};

export function bubbleKind({
  message,
  imageAlbum,
  authorName,
  compact = false,
  previewContent,
  filling,
}: Pick<MessageBubbleProps, 'message' | 'imageAlbum' | 'authorName' | 'compact' | 'previewContent'> &
  Pick<ToolMessage, 'filling'>): BubbleKind {
  const { attachment, text, replyTo } = message;
  const own = message.from === 'me';
  const authorShown = !!authorName && !own;
  const album = isAlbum(imageAlbum);
  const visualMedia = attachment?.kind === 'image' || attachment?.kind === 'video';
  const fills = !!(message.location || filling);
  const filled = fills && !previewContent;
  const textual = !(fills || attachment || message.voice || message.sharedContact);
  const storyReply = textual && !!replyTo?.story;
  const shortCompactText =
    compact &&
    textual &&
    !replyTo &&
    !message.forwarded &&
    text.length <= 24 &&
    !text.includes('\n') &&
    (!authorShown || authorName.length < 24);
  const singleEmoji = textual && !storyReply && !message.deleted && !previewContent && isSingleEmojiMessage(text);
  return {
    own,
    authorShown,
    album,
    visualMedia,
    singleVisualMedia: visualMedia && !album,
    roundVideo: attachment?.kind === 'video' && !!attachment.roundVideo,
    hasWords: !album && !!attachment && !!attachmentCaption(attachment),
    filled,
    textual,
    storyReply,
    shortCompactText,
    singleEmoji,
    emojiScale: textual && isEmojiOnlyMessage(text) ? 2 : 1,
    mediaOverlay: visualMedia && !album,
    sideInset: filled || visualMedia ? 0 : message.sharedContact ? 10 : compact ? 11 : 16,
  };
}

function isAlbum(messages: readonly AnyMessage[] = []): boolean {
  const areImages = messages.every(({ deleted, attachment }) => !deleted && attachment?.kind === 'image');
  return messages.length >= 1 && messages.length <= MOST_PHOTOS && areImages;
}
