import { createContext, useContext } from 'react';
import { createKeptRecord, usePart, type WatchedRecord } from '@/basics/use-part';
import { t } from '@/core/i18n/language';
import { quotableWords, quotedWords } from '@/model/activities/quotes';
import type { AnyMessage, MessageRef, ReplyReference } from '@/model/messages/message-records';

/** How a reply names what it answers. */
export function replyReference(message: AnyMessage, author: string): ReplyReference {
  return {
    id: message.id,
    author,
    text: quotableWords(message),
    ...pictured(message, message.attachment?.delivery?.preview),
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
 * What a quote shows, in a message or above the field where the answer is being written. A message that is here speaks for
 * itself: the words in the quote are those of whoever answers, who may put anything into the mouth of others. One that was
 * deleted is quoted no longer.
 */
export function useTrueQuote(reply: ReplyReference): ReplyReference {
  const quoted = usePart(useContext(QuotedChatContext), ({ messageOf }) => messageOf(reply));
  if (quoted ? quoted.deleted : reply.deleted)
    return { id: reply.id, author: reply.author, text: t('Сообщение удалено.') };
  const text = quotedWords(reply.text, quoted);
  if (!quoted) return { ...reply, text };
  return { ...pictured(quoted, reply.thumbnail), ...replyReference(quoted, reply.author), text };
}
