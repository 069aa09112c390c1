import { useEffect, useRef, useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import type { PhotoPoint } from '@/core/formats/photo-point';
import { photoPointQuestionText } from '@/core/formats/photo-point';
import { entryKey } from '@/model/activities/packet-text';
import { photoPointDiscussion } from '@/model/activities/photo-point/presentation';
import {
  type PhotoPointQuestionRecord,
  type PhotoPointResponse,
  type PhotoPointThread,
  photoPointNextNumber,
} from '@/model/activities/photo-point/thread-record';
import { keyboard } from '@/platform/keyboard';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { useTask } from '@/ui/kit/hooks/use-task';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { useUnsentWords } from '@/ui/kit/windows/unsent-words';
import { useNewEntries } from '../../seen/use-seen';
import { SAVED } from '../../shared/use-held-up';
import { pickPhoto } from '../photo/prepared-photo';
import { sendComparison } from '../sending/send-card';
import { PHOTO_GONE, type PhotoPointReply, sendPhotoReply } from '../sending/send-reply';
import { photoRights } from './rights';

/** Which of the two photos. */
export type Slot = 0 | 1;

/** What somebody is asked once more before it is said. */
export type Decision = 'agree' | 'finish' | 'remove';

type ThreadState = {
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
  /** What the user was writing is in the message field of the chat now. */
  hasLeftWords: boolean;
};

export type ThreadProps = {
  chat: OpenChat;
  thread: PhotoPointThread;
  /** The key of the question to open at. */
  initialQuestion?: string | undefined;
};

export type ThreadControl = ReturnType<typeof useThread>;

export const keyOf = ({ entry }: Pick<PhotoPointQuestionRecord, 'entry'>) => entryKey(entry);
export const slotOf = ({ photo }: PhotoPoint): Slot => photo ?? 0;

/** The photo that a point is on; nothing when it was deleted. */
export const photoAt = ({ root, comparison }: PhotoPointThread, point: PhotoPoint) => (point.photo ? comparison : root);

/** What was said besides the decisions; who agrees may say something with that. */
export const commentsOf = ({ responses }: PhotoPointQuestionRecord) =>
  responses.filter(({ action, entry }) => !action || (action === 'agree' && entry.message.text.includes('\n')));

/** The words of a comment, without what only says that somebody agrees. */
export const commentText = ({ action, entry: { message } }: PhotoPointResponse) =>
  action ? message.text.slice(message.text.indexOf('\n') + 1) : message.text;

/** One photo with what people say about it, and what the user does there. */
export function useThread({ chat, thread, initialQuestion }: ThreadProps) {
  const { questions, removedQuestions, comparison } = thread;
  const own = chat.publicKey;
  const rights = photoRights(thread, own);
  /** The user has nothing more to say: it is finished, or they agree. */
  const settledKey = thread.finished?.questionKey ?? rights.agreement?.questionKey;
  /** What was said and not read before the end: the result doesn't show it. */
  const left = thread.finished ? photoPointDiscussion(thread) : [];
  const [missed = 0] = useNewEntries([{ activity: 'point', chat, entries: left }]);
  const [state, setState] = useState<ThreadState>(() => {
    const selected = settledKey ?? initialQuestion;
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
      hasMore: missed > 0,
      isLarge: false,
      notice: '',
      hasLeftWords: false,
    };
  });
  const [error, setError] = useState('');
  const change = (next: Partial<ThreadState>) => setState(now => ({ ...now, ...next }));
  const { isBusy, run } = useTask();
  const isShown = useShown();
  const picking = useRef<AbortController>(undefined);
  useEffect(() => () => picking.current?.abort(), []);

  const { isChosen, isOpen, isFolded, isEngaged, mark, text, comment, topic, hasMore, asked } = state;
  useBegunWork(text !== '' || comment !== '', 'app');
  const selected = state.selected ?? (questions.length === 1 ? keyOf(questions[0]!) : undefined);
  const question = mark ? undefined : questions.find(each => keyOf(each) === selected);
  const isFinished = !!thread.finished;
  const hasAgreed = !isFinished && questions.some(each => keyOf(each) === rights.agreement?.questionKey);
  /** Of several questions people decide only about the one that they have chosen. */
  const hasChoice = !!question && (questions.length === 1 || isChosen);
  const isComparing = !!comparison && !isFinished && !hasAgreed && !mark && !isChosen;
  /** Somebody who is the first to look: they are shown the photo, and what they can do. Later ones see what was answered. */
  const isInvited =
    !rights.isAuthor &&
    !initialQuestion &&
    !isEngaged &&
    !hasAgreed &&
    !isFinished &&
    !mark &&
    !comparison &&
    questions.length > 0 &&
    !questions.some(each => commentsOf(each).length);

  // What is being sent has arrived with the agreement that ends the talk.
  const unsent = [text.trim(), !isBusy && comment.trim()].filter(Boolean).join('\n');
  const leaveWords = useUnsentWords(unsent, () => change({ text: '', comment: '', hasLeftWords: true }));

  // What changes in the thread while the user looks at it.
  const isGone = !!state.selected && !questions.some(each => keyOf(each) === state.selected);
  const wasRemoved = removedQuestions.some(each => keyOf(each) === state.selected);
  const settled = questions.find(each => keyOf(each) === settledKey);
  const settledSlot = settled && slotOf(settled.point);
  const remaining = settled ?? (questions.length === 1 ? questions[0] : undefined);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the question goes, what remains is looked at
  useEffect(() => {
    if (!isGone) return;
    leaveWords();
    setState(now => ({
      ...now,
      selected: remaining && keyOf(remaining),
      slot: remaining ? slotOf(remaining.point) : now.slot,
      isChosen: false,
      isWriting: false,
      asked: undefined,
      notice: wasRemoved ? 'Отметка удалена' : '',
    }));
    setError(wasRemoved ? '' : PHOTO_GONE);
  }, [isGone, wasRemoved, leaveWords]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what comes while the result is looked at doesn't replace it
  useEffect(() => {
    if (settledSlot === undefined) return;
    leaveWords();
    setState(now => ({
      ...now,
      selected: settledKey,
      slot: settledSlot,
      isOpen: false,
      hasMore: missed > 0,
      isWriting: false,
      mark: undefined,
      asked: undefined,
    }));
  }, [settledKey, settledSlot, leaveWords]);

  const isLookedAt = (each: PhotoPointQuestionRecord) => !mark && keyOf(each) === selected;
  /** As long as nobody opens it, the question that is looked at shows the last word about it in place of its own. */
  const lastWordOf = (each: PhotoPointQuestionRecord) =>
    isLookedAt(each) && !isFinished && !hasAgreed && !isOpen && !isComparing ? commentsOf(each).at(-1) : undefined;

  const select = (next: PhotoPointQuestionRecord, isTapped = false) => {
    const key = keyOf(next);
    setError('');
    change({
      selected: key,
      isChosen: true,
      isEngaged: true,
      isOpen: !(isTapped && isOpen && key === selected && !mark),
      isFolded: false,
      isWriting: isTapped && rights.canAsk,
      mark: undefined,
      slot: slotOf(next.point),
      asked: undefined,
      notice: '',
    });
  };

  const say = (reply: PhotoPointReply, then: Partial<ThreadState> = {}) =>
    run(async () => {
      change({ notice: '' });
      await sendPhotoReply(chat, thread.root, reply);
      if (isShown.current) {
        change({ ...then, asked: undefined, notice: SAVED });
      }
    }, setError);

  return {
    ...state,
    ...rights,
    slot: comparison ? state.slot : 0,
    chat,
    thread,
    own,
    selected,
    question,
    number: question?.number ?? photoPointNextNumber(thread),
    error,
    isBusy,
    isFinished,
    hasAgreed,
    hasChoice,
    isComparing,
    isInvited,
    select,
    isLookedAt,
    lastWordOf,
    /** Begins a new question: the next touch on the photo says where. */
    add: (slot: Slot) => {
      setError('');
      change({
        mark: { slot },
        slot,
        isChosen: false,
        selected: undefined,
        isEngaged: true,
        isWriting: false,
        hasMore: false,
        notice: '',
      });
    },
    putMark: (slot: Slot, { x, y }: PhotoPoint) =>
      change({ mark: { slot, point: slot ? { x, y, photo: 1 } : { x, y } }, slot }),
    dropMark: () => change({ mark: undefined }),
    startWriting: () => change({ isEngaged: true, isOpen: true, isFolded: false, isWriting: true, selected }),
    write: (next: string) => change({ text: next, notice: '', hasLeftWords: false }),
    name: (next: string) => change({ topic: next }),
    fold: () => change({ isFolded: !isFolded }),
    toggleMore: () => change({ hasMore: !hasMore }),
    /** Back to both photos, beside each other. */
    compareAgain: () => change({ isChosen: false, isOpen: false, isWriting: false, hasMore: false, mark: undefined }),
    enlarge: (slot: Slot | undefined) => {
      keyboard.dismiss();
      change(slot === undefined ? { isLarge: false } : { isLarge: true, slot });
    },
    /** It stays with this question, though others may come meanwhile. */
    ask: (decision: Decision | undefined) => change({ asked: decision, selected }),
    explain: (next: string) => change({ comment: next, hasLeftWords: false }),
    send: () => {
      if (question)
        return say({ step: 'comment', question: question.entry, point: question.point, text }, { text: '' });
      if (!mark?.point) return;
      const isFirst = !questions.length && !thread.initialQuestion;
      const named = isFirst ? photoPointQuestionText(text, topic) : text;
      return say({ step: 'ask', point: mark.point, text: named }, { text: '', mark: undefined });
    },
    withdraw: () => question && say({ step: 'withdraw', question: question.entry, point: question.point, text: '' }),
    decide: () => {
      if (!question || !asked) return;
      const isAgreement = asked === 'agree';
      const reply = { question: question.entry, point: question.point, text: isAgreement ? comment : '' };
      return say({ step: asked, ...reply }, isAgreement ? { comment: '' } : {});
    },
    addComparison: () =>
      run(async () => {
        const leaving = new AbortController();
        picking.current = leaving;
        const photo = await pickPhoto(leaving.signal).catch((failure: Error) => {
          if (!leaving.signal.aborted) throw failure;
        });
        try {
          if (photo && !leaving.signal.aborted) await sendComparison(chat, thread, photo);
        } finally {
          photo?.dispose();
        }
      }, setError),
  };
}
