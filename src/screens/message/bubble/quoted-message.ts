import { createContext, useContext } from 'react';
import { attachmentLabel } from '@/core/formats/attachment';
import { parsePhotoPointQuote } from '@/core/formats/photo-point';
import { readableText } from '@/model/activities/packet-text';
import { quotableText } from '@/model/activities/photo-point/texts';
import type { AnyMessage, MessageRef, ReplyReference } from '@/model/messages/message-records';

/** How a reply names what it answers. */
export function replyReference(message: AnyMessage, author: string): ReplyReference {
  const { id, text, attachment } = message;
  const quoted = text.trim() || (attachment ? attachmentLabel(attachment) : '…');
  return {
    id,
    author,
    text: quotableText(quoted),
    ...pictured(message, attachment?.delivery?.preview),
  };
}

export function pictured({ attachment }: AnyMessage, thumbnail: string | undefined): Partial<ReplyReference> {
  const mediaKind = attachment?.kind;
  return thumbnail && (mediaKind === 'image' || mediaKind === 'video') ? { thumbnail, mediaKind } : {};
}

/** Finds a message of the chat around. */
export const QuotedMessageContext = createContext<(quoted: MessageRef) => AnyMessage | undefined>(() => undefined);

/**
 * What a quote shows. A message that is here speaks for itself: the words in the quote are those of whoever answers, who may
 * put anything into the mouth of others.
 */
export function useTrueQuote(reply: ReplyReference): ReplyReference {
  const quoted = useContext(QuotedMessageContext)(reply);
  if (!quoted || quoted.deleted) return { ...reply, text: readableText(reply.text) };
  const own = replyReference(quoted, reply.author);
  // A question about a place on a photo says where that is.
  const isAboutPlace = quoted.attachment && parsePhotoPointQuote(reply.text);
  return {
    ...pictured(quoted, reply.thumbnail),
    ...own,
    text: isAboutPlace ? reply.text : readableText(own.text),
  };
}
