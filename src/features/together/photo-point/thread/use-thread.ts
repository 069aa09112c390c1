import { useEffect, useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import type { PhotoPoint } from '@/core/formats/photo-point';
import { photoPointDiscussion } from '@/model/activities/photo-point/presentation';
import {
  type PhotoPointQuestionRecord,
  type PhotoPointThread,
  photoPointAgreed,
} from '@/model/activities/photo-point/thread-record';
import { keyboard } from '@/platform/keyboard';
import { useNewEntries } from '../../seen/use-seen';
import { PHOTO_GONE } from '../sending/send-reply';
import { keyOf, type Slot, slotOf } from './questions';
import { type Decision, openedThread, type ThreadState, threadView } from './thread-view';
import { useReplies } from './use-replies';

export type ThreadProps = {
  chat: OpenChat;
  thread: PhotoPointThread;
  /** The key of the question to open at. */
  initialQuestion?: string | undefined;
};

export type ThreadControl = ReturnType<typeof useThread>;

/** One photo with what people say about it, and what the user does there. */
export function useThread({ chat, thread, initialQuestion }: ThreadProps) {
  const own = chat.publicKey;
  /** The user has nothing more to say: it is finished, or they agree. */
  const settledKey = thread.finished?.questionKey ?? photoPointAgreed(thread, own)?.questionKey;
  /** What was said and not read before the end: the result doesn't show it. */
  const left = thread.finished ? photoPointDiscussion(thread) : [];
  const [missed = 0] = useNewEntries([{ activity: 'point', chat, entries: left }]);
  const [state, setState] = useState(() => openedThread(thread, settledKey ?? initialQuestion, missed > 0));
  const change = (next: Partial<ThreadState>) => setState(now => ({ ...now, ...next }));
  const view = threadView(thread, state, own, initialQuestion);
  const { leaveWords, ...replies } = useReplies({ chat, thread, state, view, change });
  useThreadNews({ thread, selected: state.selected, settledKey, hasMissed: missed > 0, leaveWords, change });

  const { selected } = view;
  return {
    ...state,
    ...view,
    ...replies,
    chat,
    thread,
    own,
    select: (next: PhotoPointQuestionRecord, isTapped = false) => {
      const key = keyOf(next);
      change({
        selected: key,
        isChosen: true,
        isEngaged: true,
        isOpen: !(isTapped && state.isOpen && key === selected && !state.mark),
        isFolded: false,
        isWriting: isTapped && view.canAsk,
        mark: undefined,
        slot: slotOf(next.point),
        asked: undefined,
        notice: '',
        error: '',
      });
    },
    /** Begins a new question: the next touch on the photo says where. */
    add: (slot: Slot) =>
      change({
        mark: { slot },
        slot,
        isChosen: false,
        selected: undefined,
        isEngaged: true,
        isWriting: false,
        hasMore: false,
        notice: '',
        error: '',
      }),
    putMark: (slot: Slot, { x, y }: PhotoPoint) =>
      change({ mark: { slot, point: slot ? { x, y, photo: 1 } : { x, y } }, slot }),
    dropMark: () => change({ mark: undefined }),
    startWriting: () => change({ isEngaged: true, isOpen: true, isFolded: false, isWriting: true, selected }),
    write: (text: string) => change({ text, notice: '', hasLeftWords: false }),
    name: (topic: string) => change({ topic }),
    fold: () => change({ isFolded: !state.isFolded }),
    toggleMore: () => change({ hasMore: !state.hasMore }),
    /** Back to both photos, beside each other. */
    compareAgain: () => change({ isChosen: false, isOpen: false, isWriting: false, hasMore: false, mark: undefined }),
    enlarge: (slot: Slot | undefined) => {
      keyboard.dismiss();
      change(slot === undefined ? { isLarge: false } : { isLarge: true, slot });
    },
    /** It stays with this question, though others may come meanwhile. */
    ask: (decision: Decision | undefined) => change({ asked: decision, selected }),
    explain: (comment: string) => change({ comment, hasLeftWords: false }),
  };
}

type ThreadNews = {
  thread: PhotoPointThread;
  selected: string | undefined;
  settledKey: string | undefined;
  hasMissed: boolean;
  leaveWords: () => void;
  change: (next: Partial<ThreadState>) => void;
};

/** Follows what others change in the thread while the user looks at it. */
function useThreadNews({ thread, selected, settledKey, hasMissed, leaveWords, change }: ThreadNews): void {
  const { questions, removedQuestions } = thread;
  const isGone = !!selected && !questions.some(each => keyOf(each) === selected);
  const wasRemoved = removedQuestions.some(each => keyOf(each) === selected);
  const settled = questions.find(each => keyOf(each) === settledKey);
  const settledSlot = settled && slotOf(settled.point);
  const remaining = settled ?? (questions.length === 1 ? questions[0] : undefined);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the question goes, what remains is looked at
  useEffect(() => {
    if (!isGone) return;
    leaveWords();
    change({
      selected: remaining && keyOf(remaining),
      ...(remaining && { slot: slotOf(remaining.point) }),
      isChosen: false,
      isWriting: false,
      asked: undefined,
      notice: wasRemoved ? 'Отметка удалена' : '',
      error: wasRemoved ? '' : PHOTO_GONE,
    });
  }, [isGone, wasRemoved, leaveWords]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what comes while the result is looked at doesn't replace it
  useEffect(() => {
    if (settledSlot === undefined) return;
    leaveWords();
    change({
      selected: settledKey,
      slot: settledSlot,
      isOpen: false,
      hasMore: hasMissed,
      isWriting: false,
      mark: undefined,
      asked: undefined,
    });
  }, [settledKey, settledSlot, leaveWords]);
}
