import { t } from '@/core/i18n/language';
import { photoPointThreadTopic } from '@/model/activities/photo-point/presentation';
import { type PhotoPointThread, photoPointKey } from '@/model/activities/photo-point/thread-record';
import type { PhotoPointCard } from './message-card';

/** What the card of a photo says about its questions. */
export function photoPointCard(
  thread: PhotoPointThread,
  unread: number,
  nameOf: (publicKey: string) => string,
): PhotoPointCard {
  const { questions, finished } = thread;
  const answers = questions.flatMap(({ responses }) => responses).filter(({ action }) => action !== 'finish');
  const chosen = questions.find(({ entry }) => photoPointKey(entry) === finished?.questionKey);
  return {
    topic: photoPointThreadTopic(thread, t('Покажи где')),
    points: questions.length,
    replies: answers.length,
    unread,
    finished: finished !== undefined,
    finalPoint: chosen && { number: chosen.number, author: nameOf(chosen.entry.author) },
  };
}
