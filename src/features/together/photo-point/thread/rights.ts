import {
  isPhotoPointInitialQuestion,
  type PhotoPointQuestionRecord,
  type PhotoPointThread,
  photoPointAgreed,
  photoPointCardAuthor,
  photoPointKey,
} from '@/model/activities/photo-point/thread-record';

/** What somebody may do with a question, as far as the thread goes. */
export type QuestionStep = 'comment' | 'agree' | 'finish' | 'remove' | 'withdraw';

/** What `member` may do about a photo. */
export function photoRights(thread: PhotoPointThread, member: string) {
  const isAuthor = photoPointCardAuthor(thread) === member;
  const agreement = photoPointAgreed(thread, member);
  const isOpen = !thread.finished;
  // Who agrees has said all there is to say.
  const canAsk = isOpen && !agreement;
  // The second photo may have been deleted since.
  const canTalk = ({ point }: PhotoPointQuestionRecord) => canAsk && (!point.photo || !!thread.comparison);
  const may: { [step in QuestionStep]: (question: PhotoPointQuestionRecord) => boolean } = {
    comment: canTalk,
    agree: question => canTalk(question) && !isAuthor,
    finish: question => canTalk(question) && isAuthor,
    remove: ({ entry }) => isOpen && entry.author === member && !isPhotoPointInitialQuestion(thread, entry),
    withdraw: ({ entry }) => isOpen && agreement?.questionKey === photoPointKey(entry),
  };
  return { isAuthor, agreement, canAsk, may };
}
