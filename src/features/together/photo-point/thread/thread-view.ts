import type { PhotoPoint } from '@/core/formats/photo-point';
import {
  type PhotoPointQuestionRecord,
  type PhotoPointThread,
  photoPointNextNumber,
} from '@/model/activities/photo-point/thread-record';
import { commentsOf, keyOf, type Slot, slotOf } from './questions';
import { photoRights } from './rights';

/** What somebody is asked once more before it is said. */
export type Decision = 'agree' | 'finish' | 'remove';

/** What the user has done on the page of a photo. */
export type ThreadState = {
  /** The key of the question that is looked at. */
  selected?: string | undefined;
  /** The user chose it here: it isn't just the one at which the thread opened. */
  isChosen: boolean;
  /** All that was said about it is shown. */
  isOpen: boolean;
  isFolded: boolean;
  isWriting: boolean;
  /** The user has begun to do something. */
  isEngaged: boolean;
  /** A new question is being asked there; nothing as long as no finger has put it anywhere. */
  mark?: { slot: Slot; point?: PhotoPoint } | undefined;
  slot: Slot;
  text: string;
  topic: string;
  /** More can be done than is usually shown; in the end, all that was said is shown again. */
  hasMore: boolean;
  isLarge: boolean;
  asked?: Decision | undefined;
  /** What the user says with their agreement. */
  comment: string;
  notice: string;
  error: string;
  /** What the user was writing is in the message field of the chat now. */
  hasLeftWords: boolean;
};

/** `selected` is the key of the question to open at. */
export function openedThread(
  { questions }: PhotoPointThread,
  selected: string | undefined,
  hasMore: boolean,
): ThreadState {
  const first = questions.find(each => keyOf(each) === selected) ?? questions[0];
  return {
    selected,
    isChosen: false,
    isOpen: false,
    isFolded: false,
    isWriting: false,
    isEngaged: false,
    slot: first ? slotOf(first.point) : 0,
    text: '',
    comment: '',
    topic: '',
    hasMore,
    isLarge: false,
    notice: '',
    error: '',
    hasLeftWords: false,
  };
}

/** What `member` sees of a thread, and may do there. `initialQuestion` was what they opened it for. */
export function threadView(
  thread: PhotoPointThread,
  state: ThreadState,
  member: string,
  initialQuestion: string | undefined,
) {
  const { questions, comparison } = thread;
  const { mark, isChosen, isOpen } = state;
  const rights = photoRights(thread, member);
  const selected = state.selected ?? (questions.length === 1 ? keyOf(questions[0]!) : undefined);
  const question = mark ? undefined : questions.find(each => keyOf(each) === selected);
  const isFinished = !!thread.finished;
  const hasAgreed = !isFinished && questions.some(each => keyOf(each) === rights.agreement?.questionKey);
  const isComparing = !!comparison && !isFinished && !hasAgreed && !mark && !isChosen;
  const isLookedAt = (each: PhotoPointQuestionRecord) => !mark && keyOf(each) === selected;
  return {
    ...rights,
    selected,
    question,
    number: question?.number ?? photoPointNextNumber(thread),
    slot: comparison ? state.slot : 0,
    isFinished,
    hasAgreed,
    /** Of several questions people decide only about the one that they have chosen. */
    hasChoice: !!question && (questions.length === 1 || isChosen),
    isComparing,
    /** Somebody who is the first to look: they are shown the photo, and what they can do. Later ones see what was answered. */
    isInvited:
      !rights.isAuthor &&
      !initialQuestion &&
      !state.isEngaged &&
      !hasAgreed &&
      !isFinished &&
      !mark &&
      !comparison &&
      questions.length > 0 &&
      !questions.some(each => commentsOf(each).length),
    isLookedAt,
    /** As long as nobody opens it, the question that is looked at shows the last word about it in place of its own. */
    lastWordOf: (each: PhotoPointQuestionRecord) =>
      isLookedAt(each) && !isFinished && !hasAgreed && !isOpen && !isComparing ? commentsOf(each).at(-1) : undefined,
  };
}

export type ThreadView = ReturnType<typeof threadView>;
