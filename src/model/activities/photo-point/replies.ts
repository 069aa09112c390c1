/*
 * Builds the reply references for messages that ask about a point of a photo, call a question done
 * or decide about it. A reference joins the `entryRef` of the answered message with a quoted line,
 * from which the thread index later reads the meaning back. The builders check the photo or
 * question first and throw when it can't be answered, so that no reference is made for it.
 */
import {
  normalizePhotoPoint,
  type PhotoPoint,
  type PhotoPointLanguage,
  photoPointQuote,
} from '@/core/formats/photo-point';
import type { ReplyReference } from '../../messages/message-records';
import { entryRef, type ToolEntry } from '../packet-text';
import { isPhotoPointRoot, messageRole } from './message-roles';
import { isPhotoPointLanguage, type PhotoPointAction, photoPointActionQuote } from './texts';
import { isPhotoPointInitialQuestion, type PhotoPointQuestionRecord, type PhotoPointThread } from './thread-record';

/** What a message quotes that asks about a point of the photo. */
export function photoPointQuestionReply(
  root: ToolEntry,
  point: PhotoPoint,
  language: PhotoPointLanguage = 'ru',
): ReplyReference {
  if (!isPhotoPointLanguage(language) || !isPhotoPointRoot(root)) {
    throw new Error('The original photo is unavailable.');
  }
  // The point is normalized before it is written, because the index later compares points by exact
  // equality.
  return { ...entryRef(root), text: photoPointQuote('question', normalizePhotoPoint(point), language) };
}

/** What a message quotes that calls a question done, without deciding anything. */
export function photoPointDoneReply(question: ToolEntry, language: PhotoPointLanguage = 'ru'): ReplyReference {
  const point = isPhotoPointLanguage(language) ? askedPoint(question) : undefined;
  if (!point) throw new Error('The photo question is unavailable.');
  return { ...entryRef(question), text: photoPointQuote('done', point, language) };
}

/** What a message quotes that decides about a question of the thread. */
export function photoPointActionReply(
  thread: PhotoPointThread,
  question: PhotoPointQuestionRecord,
  action: PhotoPointAction,
  language: PhotoPointLanguage = 'ru',
  previousAgreementId?: string,
): ReplyReference {
  // `includes` compares by identity: the record must come from this very thread object, not from
  // an index built earlier or later. A question that was taken back sits in `removedQuestions` and
  // so fails here too.
  if (
    !thread.questions.includes(question) ||
    !isPhotoPointRoot(thread.root) ||
    (action === 'remove' && isPhotoPointInitialQuestion(thread, question.entry))
  ) {
    throw new Error('The photo question is unavailable.');
  }
  // The text names the photo, while the reference names the question. `readResponse` drops a
  // decision whose photo isn't that of the question's thread.
  const text = photoPointActionQuote(action, question.point, entryRef(thread.root), language, previousAgreementId);
  return { ...entryRef(question.entry), text };
}

/**
 * A photo yields the point asked with it, a reply the point that it quotes as a question. Comments
 * and decisions yield nothing.
 */
function askedPoint(entry: ToolEntry): PhotoPoint | undefined {
  const role = messageRole(entry);
  if (role?.kind === 'photo') return isPhotoPointRoot(entry) ? role.asked : undefined;
  return role?.quoted.kind === 'question' ? role.quoted.point : undefined;
}
