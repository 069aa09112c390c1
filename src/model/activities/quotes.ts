import { attachmentLabel } from '@/core/formats/attachment';
import { parsePhotoPointQuote } from '@/core/formats/photo-point';
import { parseVoiceDiscussionQuote } from '@/core/formats/voice-discussion.words';
import { t } from '@/core/i18n/language';
import type { AnyMessage } from '../messages/message-records';
import { challengeMessage } from './challenge/packet';
import { challengeDisplayText } from './challenge/presentation';
import { previewText } from './packet-text';
import { parsePhotoPointAction, photoPointActionWords, quotableText } from './photo-point/texts';

/** Whether a message asks about a place on the photo that it answers. */
export const isPhotoQuestion = ({ replyTo }: AnyMessage): boolean =>
  parsePhotoPointQuote(replyTo?.text)?.kind === 'question';

/** The text of a message as its reader would write it: what the app itself says there comes in the language of whoever sent it. */
export function textForReader({ text, sharedContact, replyTo }: AnyMessage): string {
  if (sharedContact) return t('Контакт: ') + sharedContact.name;
  const decision = parsePhotoPointAction(replyTo?.text);
  if (!decision) return text;
  const [, ...comment] = text.split('\n');
  return [t(photoPointActionWords[decision.kind]), ...comment].join('\n');
}

/** What a reply says of the message that it answers. */
export function quotableWords({ text, attachment }: Pick<AnyMessage, 'text' | 'attachment'>): string {
  return quotableText(text.trim() || (attachment ? attachmentLabel(attachment) : '…'));
}

/**
 * What people read of that. `reply` is what the answer says, and `quoted` the message itself, if it is here: then its own
 * words count, unless the answer is about a part of it.
 */
export function quotedWords(reply: string, quoted?: AnyMessage): string {
  // Where it is on the photo is written for the app.
  const isPlace = !!(parsePhotoPointQuote(reply) ?? parsePhotoPointAction(reply));
  const isAboutPart = (quoted?.attachment && isPlace) || parseVoiceDiscussionQuote(reply) !== undefined;
  if (!quoted || isAboutPart) return isPlace ? `📍 ${t('Покажи где')}` : previewText(reply);
  // What people wrote with a step of a challenge, without what it is called in two languages.
  const step = challengeDisplayText(quoted) || (challengeMessage(quoted) && t('Челендж'));
  // Of a long text, a reply has only the beginning: what the app reads in it may be missing there.
  return step || quotableWords({ ...quoted, text: previewText(textForReader(quoted)) });
}
