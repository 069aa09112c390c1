import { createContext, useContext } from 'react';
import { createKeptRecord, usePart, type WatchedRecord } from '@/basics/use-part';
import { attachmentLabel } from '@/core/formats/attachment';
import { parsePhotoPointQuote, photoPointQuestionContent } from '@/core/formats/photo-point';
import { parseVoiceDiscussionQuote } from '@/core/formats/voice-discussion.words';
import { t } from '@/core/i18n/language';
import { challengeMessage } from '@/model/activities/challenge/packet';
import { challengeDisplayText } from '@/model/activities/challenge/presentation';
import { previewText } from '@/model/activities/packet-text';
import { parsePhotoPointAction, quotableText } from '@/model/activities/photo-point/texts';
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

/** What a message asks about a place on the photo that it answers, and what that is about; nothing for all others. */
export function photoQuestion({ replyTo, text }: AnyMessage): { topic?: string; text: string } | undefined {
  return parsePhotoPointQuote(replyTo?.text)?.kind === 'question' ? photoPointQuestionContent(text) : undefined;
}

/**
 * What a quote shows, in a message or above the field where the answer is being written. A message that is here speaks for
 * itself: the words in the quote are those of whoever answers, who may put anything into the mouth of others. One that was
 * deleted is quoted no longer.
 */
export function useTrueQuote(reply: ReplyReference, answer?: AnyMessage): ReplyReference {
  const quoted = usePart(useContext(QuotedChatContext), ({ messageOf }) => messageOf(reply));
  if (quoted ? quoted.deleted : reply.deleted)
    return { id: reply.id, author: reply.author, text: t('Сообщение удалено.') };
  // Where it is on the photo is written for the app.
  const isPlace = !!(parsePhotoPointQuote(reply.text) ?? parsePhotoPointAction(reply.text));
  const topic = answer && photoQuestion(answer)?.topic;
  const part = isPlace ? `📍 ${topic ?? t('Покажи где')}` : previewText(reply.text);
  if (!quoted) return { ...reply, text: part };
  // Of a long text, a reply has only the beginning: what the app reads in it may be missing there.
  const own = replyReference({ ...quoted, text: previewText(quoted.text) }, reply.author);
  const isAboutPart = (quoted.attachment && isPlace) || parseVoiceDiscussionQuote(reply.text) !== undefined;
  return {
    ...pictured(quoted, reply.thumbnail),
    ...own,
    text: isAboutPart ? part : (stepText(quoted) ?? own.text),
  };
}

/** What people wrote with a step of a challenge, without what it is called in two languages. */
function stepText(message: AnyMessage): string | undefined {
  return challengeDisplayText(message) || (challengeMessage(message) ? t('Челендж') : undefined);
}
