import { createContext, useContext } from 'react';
import { createKeptRecord, usePart, type WatchedRecord } from '@/basics/use-part';
import { attachmentLabel } from '@/core/formats/attachment';
import { parsePhotoPointQuote } from '@/core/formats/photo-point';
import { parseVoiceDiscussionQuote } from '@/core/formats/voice-discussion.words';
import { t } from '@/core/i18n/language';
import { challengeMessage } from '@/model/activities/challenge/packet';
import { challengeDisplayText } from '@/model/activities/challenge/presentation';
import { previewText, readableText } from '@/model/activities/packet-text';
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

/** The chat around, as its quotes see it. */
export type QuotedChat = {
  readonly messageOf: (quoted: MessageRef) => AnyMessage | undefined;
  readonly nameOf: (publicKey: string) => string;
};

/** Always the same record in one chat: a new message draws no quote again. */
export const QuotedChatContext = createContext<WatchedRecord<QuotedChat>>(
  createKeptRecord<QuotedChat>({ messageOf: () => undefined, nameOf: () => t('Вы') }),
);

/**
 * What a quote shows. A message that is here speaks for itself: the words in the quote are those of whoever answers, who may
 * put anything into the mouth of others.
 */
export function useTrueQuote(reply: ReplyReference): ReplyReference {
  const quoted = usePart(useContext(QuotedChatContext), ({ messageOf }) => messageOf(reply));
  if (!quoted || quoted.deleted) return { ...reply, text: readableText(reply.text) };
  const own = replyReference(quoted, reply.author);
  // A question about a place on a photo says where that is, and one about a moment of a voice message when.
  const isAboutPart =
    (quoted.attachment && parsePhotoPointQuote(reply.text)) || parseVoiceDiscussionQuote(reply.text) !== undefined;
  return {
    ...pictured(quoted, reply.thumbnail),
    ...own,
    text: isAboutPart ? readableText(reply.text) : (stepText(quoted) ?? previewText(own.text)),
  };
}

/** What people wrote with a step of a challenge, without what it is called in two languages. */
function stepText(message: AnyMessage): string | undefined {
  return challengeDisplayText(message) || (challengeMessage(message) ? t('Челендж') : undefined);
}
