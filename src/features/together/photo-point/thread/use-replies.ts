/*
 * Sends what the user says in a photo thread, and rescues what they typed but didn't send.
 * Comments, questions, withdrawals and decisions all go through `reply`, which clears the fields
 * only after the send has succeeded. A photo for comparison is picked and sent through the same
 * `run`, so `isBusy` covers both. `useThread` spreads these actions into its control but keeps
 * `leaveWords` to itself, for when a question goes or the talk is settled.
 */
import { useEffect, useRef } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { photoPointQuestionText } from '@/core/formats/photo-point';
import type { PhotoPointThread } from '@/model/activities/photo-point/thread-record';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { useTask } from '@/ui/kit/hooks/use-task';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { useUnsentWords } from '@/ui/kit/windows/unsent-words';
import { SAVED } from '../../shared/use-held-up';
import { pickPhoto } from '../photo/prepared-photo';
import { sendComparison } from '../sending/send-card';
import { type PhotoPointReply, sendPhotoReply } from '../sending/send-reply';
import type { ThreadState, ThreadView } from './thread-view';

type RepliesProps = {
  chat: OpenChat;
  thread: PhotoPointThread;
  state: ThreadState;
  view: ThreadView;
  change: (next: Partial<ThreadState>) => void;
};

/** What the user says about a photo, and what is left of it when they don't send it. */
export function useReplies({ chat, thread, state, view, change }: RepliesProps) {
  const { text, comment, topic, mark, asked } = state;
  const { question } = view;
  const { isBusy, run } = useTask();
  const isShown = useShown();
  const say = (error: string) => change({ error });

  useBegunWork(text !== '' || comment !== '', 'app');
  // What is being sent has arrived with the agreement that ends the talk.
  const unsent = [text.trim(), !isBusy && comment.trim()].filter(Boolean).join('\n');
  const leaveWords = useUnsentWords(unsent, () => change({ text: '', comment: '', hasLeftWords: true }));

  // If the send fails, the last line isn't reached: the typed text and an open confirmation stay
  // for another try.
  const reply = (what: PhotoPointReply, then: Partial<ThreadState> = {}) =>
    run(async () => {
      change({ notice: '' });
      await sendPhotoReply(chat, thread.root, what);
      if (isShown.current) change({ ...then, asked: undefined, notice: SAVED });
    }, say);

  const picking = useRef<AbortController>(undefined);
  useEffect(() => () => picking.current?.abort(), []);
  const addComparison = () =>
    run(async () => {
      const leaving = new AbortController();
      picking.current = leaving;
      // Leaving the sheet aborts the picking. A rejection after that is swallowed and `photo` is
      // undefined; any other failure is thrown on.
      const photo = await pickPhoto(leaving.signal).catch((failure: Error) => {
        if (!leaving.signal.aborted) throw failure;
      });
      try {
        if (photo && !leaving.signal.aborted) await sendComparison(chat, thread, photo);
      } finally {
        // Runs also when the sheet was left after picking or the send failed, so the picked photo
        // is released either way.
        photo?.dispose();
      }
    }, say);

  return {
    isBusy,
    leaveWords,
    addComparison,
    send: () => {
      if (question) {
        return reply({ step: 'comment', question: question.entry, point: question.point, text }, { text: '' });
      }
      if (!mark?.point) return;
      const isFirst = !thread.questions.length && !thread.initialQuestion;
      const named = isFirst ? photoPointQuestionText(text, topic) : text;
      return reply({ step: 'ask', point: mark.point, text: named }, { text: '', mark: undefined });
    },
    withdraw: () => question && reply({ step: 'withdraw', question: question.entry, point: question.point, text: '' }),
    decide: () => {
      if (!question || !asked) return;
      const isAgreement = asked === 'agree';
      // A comment typed for an agreement isn't sent with `finish` or `remove`, and isn't cleared
      // by them either.
      const about = { question: question.entry, point: question.point, text: isAgreement ? comment : '' };
      return reply({ step: asked, ...about }, isAgreement ? { comment: '' } : {});
    },
  };
}
