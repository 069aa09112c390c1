import { useEffect, useRef, useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { ChallengeDraft } from '@/model/activities/challenge/drafts';
import { canFinishChallenge, challengeExample } from '@/model/activities/challenge/steps';
import type { ChallengeThread } from '@/model/activities/challenge/threads';
import { entryRef, refKey, sameRef, type ToolEntry } from '@/model/activities/packet-text';
import type { MessageRef } from '@/model/messages/message-records';
import { appState } from '@/platform/app-state';
import type { PickedMedia } from '@/platform/media-picker';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import { takenMeanwhile } from '@/screens/media/picking/camera-app';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { useTask } from '@/ui/kit/hooks/use-task';
import { askToDiscard } from '@/ui/kit/windows/ask-to-discard';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { type TogetherSource, useTogetherSourceGetter } from '../../recipients/sources';
import { useHeldUp } from '../../shared/use-held-up';
import { keepMedium, type Medium, type MediumSource, pickMedium } from '../media/medium';
import { CHAT_CHANGED, challengeThread, chosenPeople, findStep } from '../sending/put-steps';
import { answerChallenge, finishChallenge, hasAnswered, launchChallenge } from '../sending/send-challenge';
import { type ChallengeForm, draftOfForm, emptyForm, fileOf, formOf } from './challenge-form';
import { useChatChallenges, useReadSteps } from './use-chat-challenges';
import { useMedia } from './use-media';
import { type ChallengePageName, usePages } from './use-pages';
import { usePlayback } from './use-playback';
import { hasSavedDraft, useSavedDraft } from './use-saved-draft';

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

/** Whoever has answered last ends a challenge. The others only do so when that didn't happen, as when two answer at once. */
const END_AFTER_MS = 5000;

const DRAFT_EXISTS = 'В этом чате уже есть незавершённый челендж. Сначала продолжите его подготовку.';

export type ChallengeSession = ReturnType<typeof useChallengeSession>;

/** The rules of a challenge refuse in English what fits it no more: somebody else has moved it on, or left. */
function wordsOf(failure: unknown): string {
  const text = failureText(failure);
  return /^(?:Invalid )?challenge /i.test(text) ? CHAT_CHANGED : text;
}

/** What their group calls the author of a message. What the user has called them is nobody else's business. */
function publicNameOf({ summary }: OpenChat, { author, message }: ToolEntry): string {
  const member = summary?.members.find(({ publicKey }) => publicKey === author);
  return (member?.name || ('author' in message && message.authorName) || '').trim();
}

/** All that an open challenge window knows and does. */
export function useChallengeSession(props: ChallengePanelProps) {
  const { initialRoot, authorName, onClose } = props;
  useLanguage();
  const isShown = useShown();
  // A step that is carried on leads into another group.
  const [moved, setMoved] = useState<TogetherSource>();
  const { chat, name, participants } = moved ?? props;
  const own = chat.publicKey;
  const nameOf = (key: string) => participants.find(({ publicKey }) => publicKey === key)?.name ?? authorName(key);
  const index = useChatChallenges(chat);
  const [root, setRoot] = useState(initialRoot);
  const thread = root && index.threads.get(refKey(root));
  const playback = usePlayback(thread);
  useReadSteps(chat, thread?.events);
  const isHeldUp = useHeldUp(chat, thread?.events ?? []);
  const saved = useSavedDraft(chat, index);
  const { started } = saved;
  const media = useMedia();
  const [written, setForm] = useState(() => emptyForm(own));
  const { pages, page, show, add, leave } = usePages(initialRoot ? 'thread' : 'list');
  const [targetId, setTarget] = useState<string>();
  const sources = useTogetherSourceGetter();
  const { isBusy, run } = useTask();
  const [error, say] = useState('');
  const [progress, setProgress] = useState<string>();
  const work = useRef<AbortController>(undefined);
  useEffect(() => () => work.current?.abort(), []);

  const isCreating = pages.includes('config') || page === 'transfer';
  useBegunWork(isCreating || media.first !== undefined);
  const isLocked = isCreating ? !!started : !!thread && hasAnswered(thread, own);
  // As long as nothing of it stands in the chat, whoever leaves isn't chosen any more.
  const gone =
    isCreating && !isLocked ? written.people.filter(key => !participants.some(one => one.publicKey === key)) : [];
  const form = gone.length ? { ...written, people: written.people.filter(key => !gone.includes(key)) } : written;
  const isExampleDue =
    isCreating &&
    !!started &&
    !!saved.draft?.example &&
    !media.example &&
    !findStep(chat, challengeExample(entryRef(started.root.entry)));

  const open = (...next: readonly ChallengePageName[]) => {
    say('');
    add(...next);
  };
  const clear = () => {
    media.clear();
    setForm(emptyForm(own));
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
    const { title, description, comment } = form;
    const isWritten = !!media.first || (!saved.draft && !!(title + description + comment).trim());
    if (isLocked || !isWritten) return leaveAll();
    askToDiscard(leaveAll);
  };
  const openThread = (next: MessageRef) => {
    setRoot(next);
    playback.show(0);
    show(['list', 'thread']);
  };

  const sending = {
    chat,
    check() {
      if (!isShown.current || appState.current !== 'active') throw new Error(CHAT_CHANGED);
    },
    onProgress: (done: number, total: number) => setProgress(`${done} / ${total}`),
  };
  const perform = (task: () => Promise<void>) =>
    run(
      async () => {
        playback.setPlaying(false);
        work.current = new AbortController();
        try {
          await task();
        } finally {
          setProgress(undefined);
        }
      },
      say,
      wordsOf,
    );

  const isEndDue = !!thread?.completed && canFinishChallenge(thread, own);
  const end = useSteadyHandler(() => finishChallenge({ ...sending, onProgress() {} }, root!));
  useEffect(() => {
    if (!isEndDue) return;
    // The page has a button for what fails.
    const timer = setTimeout(() => end().catch(() => {}), END_AFTER_MS);
    return () => clearTimeout(timer);
  }, [isEndDue, end]);

  const launch = async () => {
    const place = { groupId: chat.summary!.id, own, index };
    const draft = saved.draft && started ? { ...saved.draft } : draftOfForm(form, media.first!.meta, place);
    if (media.example) draft.example = fileOf(media.example.meta);
    await saved.keep(draft);
    openThread(await launchChallenge(sending, draft, media));
  };
  const resume = (draft: ChallengeDraft) => {
    media.clear();
    setForm(formOf(draft.plan, draft.participants));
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
    perform(async () => {
      const medium = await pickMedium(source, place, work.current!.signal);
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
  const takeStep = async (step: ChallengeThread['contributions'][number]): Promise<Medium | undefined> => {
    const { meta, bytes } = await chat.attachmentData(step.entry.message, work.current!.signal);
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
    gone: gone.map(nameOf),
    edit: (more: Partial<ChallengeForm>) => setForm(known => ({ ...known, ...more })),
    page,
    open,
    leave,
    back,
    isCreating,
    isLocked,
    isExampleDue,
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
      perform(async () => {
        const first = await takeStep(root);
        if (!first) return;
        media.put('first', first);
        setForm(formOf(root.packet, chosenPeople(chat, root)));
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
          if (isCreating) await launch();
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

    /** The other groups into which a step can be carried. */
    targets: () => sources().filter(({ id, chat: each, writable }) => each.summary && writable && id !== chat.target),
    targetId,
    setTarget,
    /** Shows the selected step as the beginning of a challenge in another group. */
    carryTo: (target: TogetherSource) =>
      perform(async () => {
        const step = playback.selected!;
        if (await hasSavedDraft(target.chat)) throw new Error(DRAFT_EXISTS);
        const medium = await takeStep(step);
        if (!medium) return;
        const { title, description, source } = thread!.root.packet;
        // A step that was carried before keeps its first author.
        const credit = step === thread!.root ? source : null;
        const authorName = publicNameOf(chat, step.entry);
        media.put('first', medium);
        setForm({
          ...emptyForm(own),
          title,
          description,
          source: credit ?? (authorName ? { authorName, title } : null),
        });
        setTarget(target.id);
        open('transfer');
      }),
    /** From here on all is about the group into which the step was carried. */
    settle() {
      setMoved(sources().find(({ id }) => id === targetId));
      setRoot(undefined);
      show(['list', 'config', 'order']);
    },
  };
}
