import { useEffect, useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import type { ChallengeDraft } from '@/model/activities/challenge/drafts';
import type { ChallengeThread } from '@/model/activities/challenge/threads';
import { entryRef, refKey, sameRef } from '@/model/activities/packet-text';
import type { MessageRef } from '@/model/messages/message-records';
import type { PickedMedia } from '@/platform/media-picker';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import { takenMeanwhile } from '@/screens/media/picking/camera-app';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { askToDiscard } from '@/ui/kit/windows/ask-to-discard';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import type { TogetherSource } from '../../recipients/sources';
import { useHeldUp } from '../../shared/use-held-up';
import { keepMedium, type Medium, type MediumSource, pickMedium } from '../media/medium';
import { challengeThread, chosenPeople } from '../sending/put-steps';
import { answerChallenge, finishChallenge, hasAnswered, launchChallenge } from '../sending/send-challenge';
import { carriedForm, formOf } from './challenge-form';
import { useChallengeDraft } from './use-challenge-draft';
import { useChallengeWork } from './use-challenge-work';
import { useChatChallenges, useReadSteps } from './use-chat-challenges';
import { useDestination } from './use-destination';
import { useOverdueEnd } from './use-overdue-end';
import { type ChallengePageName, usePages } from './use-pages';
import { usePlayback } from './use-playback';
import { hasSavedDraft } from './use-saved-draft';

export type ChallengePanelProps = {
  /** Of a group. */
  chat: OpenChat;
  /** Of the group. */
  name: string;
  participants: readonly ToolPerson[];
  /** What to open first; without it the challenges of the group are listed. */
  initialRoot?: MessageRef | undefined;
  /** Also of somebody who has left. */
  authorName: (publicKey: string) => string;
  onClose: () => void;
};

const DRAFT_EXISTS = 'В этом чате уже есть незавершённый челендж. Сначала продолжите его подготовку.';

export type ChallengeSession = ReturnType<typeof useChallengeSession>;

/** All that an open challenge window knows and does. */
export function useChallengeSession(props: ChallengePanelProps) {
  const { initialRoot, authorName, onClose } = props;
  // A step that is carried on leads into another group.
  const destination = useDestination();
  const { chat, name, participants } = destination.moved ?? props;
  const own = chat.publicKey;
  const nameOf = (key: string) => participants.find(({ publicKey }) => publicKey === key)?.name ?? authorName(key);
  const index = useChatChallenges(chat);
  const [root, setRoot] = useState(initialRoot);
  const thread = root && index.threads.get(refKey(root));
  const playback = usePlayback(thread);
  useReadSteps(chat, thread?.events);
  const isHeldUp = useHeldUp(chat, thread?.events ?? []);
  const { pages, page, show, add, leave } = usePages(initialRoot ? 'thread' : 'list');
  const { isShown, isBusy, error, say, progress, sending, perform } = useChallengeWork(chat, () =>
    playback.setPlaying(false),
  );

  const isCreating = pages.includes('config') || page === 'transfer';
  const draft = useChallengeDraft({ chat, index, participants, isCreating });
  const { saved, media, form, clear } = draft;
  const { started } = saved;
  useBegunWork(draft.isTouched || isBusy);
  const isLocked = isCreating ? !!started : !!thread && hasAnswered(thread, own);
  const open = (...next: readonly ChallengePageName[]) => {
    say('');
    add(...next);
  };
  const back = () => {
    say('');
    playback.setPlaying(false);
    if (pages.length === 1) return onClose();
    const below = () => show(pages.slice(0, -1));
    if (page !== 'config' && page !== 'transfer' && (page !== 'first' || isCreating)) return below();
    const leaveAll = () => {
      clear();
      below();
    };
    if (isLocked || !draft.isTouched) return leaveAll();
    askToDiscard(leaveAll);
  };
  const openThread = (next: MessageRef) => {
    setRoot(next);
    playback.show(0);
    show(['list', 'thread']);
  };

  useOverdueEnd(thread, own, () => finishChallenge({ ...sending, onProgress() {} }, root!));

  const resume = ({ plan, participants }: ChallengeDraft) => {
    media.clear();
    draft.begin(formOf(plan, participants));
    show(['list', 'config', 'first']);
  };

  const isInitialStart = !!started && sameRef(entryRef(started.root.entry), initialRoot);
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked when a draft is found, and while nothing is being sent
  useEffect(() => {
    if (isInitialStart && !isBusy && pages.length === 1) resume(saved.draft!);
  }, [isInitialStart]);

  /** What the camera is opened for. */
  const place = `${own}:${chat.contextKey}:${isCreating || !root ? 'challenge' : refKey(root)}`;
  const pick = (source: MediumSource | PickedMedia[], slot: 'first' | 'example' = 'first') =>
    perform(async signal => {
      const medium = await pickMedium(source, place, signal);
      if (!medium) return;
      if (!isShown.current) return medium.dispose();
      media.put(slot, medium);
      if (slot === 'example') return;
      leave('source', 'preview', 'retry');
      open('preview');
    });
  const takeUpPhoto = useSteadyHandler(async () => {
    const taken = await takenMeanwhile(place);
    if (taken.length) await pick(taken);
  });
  useEffect(() => {
    if (page === 'source') takeUpPhoto().catch(() => {});
  }, [page, takeUpPhoto]);

  /** Gives the step as the beginning of another challenge. */
  const takeStep = async (
    { entry }: ChallengeThread['contributions'][number],
    signal: AbortSignal,
  ): Promise<Medium | undefined> => {
    const { meta, bytes } = await chat.attachmentData(entry.message, signal);
    const medium = await keepMedium({ meta: { ...meta, caption: undefined }, bytes });
    if (isShown.current) return medium;
    medium.dispose();
    return undefined;
  };

  return {
    chat,
    own,
    name,
    participants,
    nameOf,
    photoOf: (key: string) => participants.find(({ publicKey }) => publicKey === key)?.photo,
    index,
    thread,
    openThread,
    playback,
    saved,
    started,
    media,
    form,
    /** The names of those who were chosen, and have left the group since. */
    gone: draft.gone.map(nameOf),
    edit: draft.edit,
    page,
    open,
    leave,
    back,
    isCreating,
    isLocked,
    isExampleDue: draft.isExampleDue,
    isBusy,
    error,
    /** What is being done, translated. */
    work: saved.isLoading
      ? t('Восстанавливаем сохранённый шаг…')
      : isBusy && (progress ? `${t('Отправляем')} · ${progress}` : t('Готовим медиа…')),
    isHeldUp,

    begin() {
      clear();
      show(['list', 'config']);
    },
    resume,
    discard: () => perform(saved.remove),
    /** Goes on with an own challenge that was never launched, and of which there is no draft any more. */
    takeUp: ({ root }: ChallengeThread) =>
      perform(async signal => {
        const first = await takeStep(root, signal);
        if (!first) return;
        media.put('first', first);
        draft.begin(formOf(root.packet, chosenPeople(chat, root)));
        show(['list', 'config']);
      }),
    answer() {
      clear();
      open('first', 'source');
    },
    pick,
    send: () =>
      perform(async () => {
        leave('retry');
        try {
          if (isCreating) openThread(await launchChallenge(sending, await draft.keep(), media));
          else {
            await answerChallenge(sending, root!, media.first, form.comment.trim());
            leave('first', 'source', 'preview');
          }
          clear();
        } catch (failure) {
          // The page itself says that it is over.
          if (!isCreating && challengeThread(chat, root!).completed) return;
          open('retry');
          throw failure;
        }
      }),
    finish: () =>
      perform(async () => {
        await finishChallenge(sending, root!);
        leave('finish', 'details');
      }),

    targets: () => destination.targetsFrom(chat),
    targetId: destination.targetId,
    setTarget: destination.setTarget,
    /** Shows the selected step as the beginning of a challenge in another group. */
    carryTo: (target: TogetherSource) =>
      perform(async signal => {
        const step = playback.selected!;
        if (await hasSavedDraft(target.chat)) throw new Error(DRAFT_EXISTS);
        const medium = await takeStep(step, signal);
        if (!medium) return;
        media.put('first', medium);
        draft.begin(carriedForm(chat, thread!, step));
        destination.setTarget(target.id);
        open('transfer');
      }),
    /** From here on all is about the group into which the step was carried. */
    settle() {
      destination.move();
      setRoot(undefined);
      show(['list', 'config', 'order']);
    },
  };
}
