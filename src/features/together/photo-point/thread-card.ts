/*
 * Sums up a thread for its card in the chat: the subject, the counts and, once finished, the
 * chosen point. Both functions derive everything from the thread they are given and keep nothing,
 * so a changed thread needs a new call.
 */
import { t } from '@/core/i18n/language';
import { photoPointEntryQuestion } from '@/model/activities/photo-point/message-roles';
import { photoPointThreadTopic } from '@/model/activities/photo-point/presentation';
import { type PhotoPointThread, photoPointKey } from '@/model/activities/photo-point/thread-record';
import type { PhotoPointCard } from './message-card';

/** What people talk about there: without a topic, what was asked first. */
export function photoPointSubject(thread: PhotoPointThread): string {
  // The initial question is preferred; failing that, the first one still in the list. With
  // neither, a general phrase serves as the fallback topic.
  const first = thread.initialQuestion ?? thread.questions[0]?.entry;
  return photoPointThreadTopic(thread, first ? photoPointEntryQuestion(first).text : t('Покажи где'));
}

/** What the card of a photo says about its questions. */
export function photoPointCard(
  thread: PhotoPointThread,
  unread: number,
  nameOf: (publicKey: string) => string,
): PhotoPointCard {
  const { questions, finished } = thread;
  // Finishing is stored among the responses but isn't an answer: two comments and a finish count
  // as 2.
  const answers = questions.flatMap(({ responses }) => responses).filter(({ action }) => action !== 'finish');
  // Stays undefined when the chosen question isn't in the list. The card then still says finished,
  // just without a final point.
  const chosen = questions.find(({ entry }) => photoPointKey(entry) === finished?.questionKey);
  return {
    topic: photoPointSubject(thread),
    points: questions.length,
    replies: answers.length,
    unread,
    finished: finished !== undefined,
    finalPoint: chosen && { number: chosen.number, author: nameOf(chosen.entry.author) },
  };
}
