import { useEffect, useRef, useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { isRefused, stepKey } from '@/model/activities/chat-steps';
import {
  EXPERIMENT_MAX_ACTIONS,
  EXPERIMENT_MAX_ITEMS,
  EXPERIMENT_MAX_PARTICIPANTS,
  type ExperimentActionName,
  encodeExperiment,
} from '@/model/activities/experiment/packet';
import { advanceExperiment, createExperiment, type ExperimentInput } from '@/model/activities/experiment/steps';
import { surpriseEntries } from '@/model/activities/experiment/surprise';
import {
  buildExperimentIndex,
  type ExperimentIndex,
  type ExperimentStep,
  type ExperimentThread,
} from '@/model/activities/experiment/threads';
import { refKey, sameRef } from '@/model/activities/packet-text';
import { groupMessageRef, type MessageRef } from '@/model/messages/message-records';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import type { RunTask } from '@/ui/kit/hooks/use-task';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { useBegunWords, useUnsentWords } from '@/ui/kit/windows/unsent-words';
import { showEntries } from '../seen/use-seen';
import { SAVED, useHeldUp } from '../shared/use-held-up';
import type { TogetherExperiment } from '../tools/catalogue';
import type { SendStep } from '../tools/tool-sender';
import { clean, type ExperimentDraft, useExperimentDraft } from './use-experiment-draft';

export type ExperimentOptions = {
  tool: TogetherExperiment;
  chat: OpenChat;
  /** What the chat is called. */
  room: string;
  people: readonly ToolPerson[];
  /** All that people of the chat have begun. */
  index: ExperimentIndex;
  /** What to open first; without it something new begins. */
  root: MessageRef | undefined;
  send: SendStep;
  /** Something is being sent: nobody leaves meanwhile. */
  isBusy: boolean;
  run: RunTask;
};

export type Experiment = ReturnType<typeof useExperiment>;

/** Why nothing can be done in a chat with too many people, or too few. */
export const WRONG_NUMBER = 'Тест рассчитан на 2–12 участников. Включаем всех нынешних участников чата.';
/** Why somebody can only look on. */
export const BEGAN_BEFORE_YOU = 'Участвуют те, кто был в чате с самого начала.';
const CHANGED = 'Эта история или ваше действие изменились. Откройте её ещё раз.';

/** What somebody begins or has open, and all that they can do there. */
export function useExperiment(options: ExperimentOptions) {
  const { tool, chat, room, people, index, root, send, isBusy, run } = options;
  const own = chat.publicKey;
  const [selected, setSelected] = useState(root ? refKey(root) : '');
  const [input, setInput] = useState('');
  const [error, setError] = useState('');
  const [notice, setNotice] = useState('');
  /** By the key of a thread: the own latest message there, which it may not know yet. */
  const sent = useRef(new Map<string, string>());
  /** Two presses can come before anything is drawn again. */
  const published = useRef<ExperimentDraft>(undefined);

  const say = (text: string) => {
    setError(text);
    setNotice('');
  };
  const writing = useExperimentDraft(tool, () => say(''));
  const { draft, isWritten } = writing;
  useBegunWork(isWritten);
  useBegunWork(input !== '', 'app');
  const { title, note, comments, comment, items } = draft;
  useBegunWords(isBusy ? '' : [title, note, ...comments, comment, ...items].filter(Boolean).join('\n'));

  const members = people
    .map(({ publicKey }) => publicKey)
    .sort()
    .join();
  const [writtenFor, setWrittenFor] = useState(members);
  if (writtenFor !== members) {
    setWrittenFor(members);
    if (!selected) setError('Состав чата изменился');
  }

  const found = index.threads.get(selected);
  const thread = found?.root.packet.tool === tool ? found : undefined;
  const isHeldUp = useHeldUp(chat, thread ? [thread.root, ...thread.actions] : []);
  const isVisible = useAppVisible();
  useEffect(() => {
    if (thread && isVisible && tool === 'surprise') {
      showEntries({ activity: 'surprise', chat, entries: surpriseEntries(thread) });
    }
  }, [thread, isVisible, tool, chat]);

  const isWaiting = () => {
    const id = sent.current.get(selected);
    if (id === undefined || index.targets.has(refKey({ author: own, id }))) return false;
    // What somebody's arrival has kept from leaving never comes.
    const message = chat.messageOf({ author: own, id });
    return !message || !isRefused(message);
  };
  // What has begun goes on, however many come or leave.
  const isPossible =
    !!thread ||
    (people.length >= 2 &&
      people.length <= EXPERIMENT_MAX_PARTICIPANTS &&
      people.some(({ publicKey }) => publicKey === own));
  const isFree = isPossible && !isBusy;
  const isStopped = !!thread && (thread.incomplete || !thread.present.includes(own));
  const isFull = (thread?.actionCounts.get(own) ?? 0) >= EXPERIMENT_MAX_ACTIONS;

  const isMissing = selected !== '' && !thread;
  const isDeleted = isMissing && !!chat.messageOf(groupMessageRef(selected))?.deleted;
  const isOver = isMissing || isStopped || !!thread?.resolved;
  const leaveInput = useUnsentWords(input, () => {
    setInput('');
    say('Ваши слова ждут в поле сообщения чата.');
  });
  // Nobody adds a task any more, also not one that is just being written.
  useEffect(() => {
    if (isOver) leaveInput();
  }, [isOver, leaveInput]);
  const select = (key: string) => {
    say('');
    setSelected(key);
    writing.reset();
    leaveInput();
  };
  /** A thread as the chat has it now, and not as it was drawn. */
  const freshThread = (key: string) => {
    const entries = chat.messages.map(message => ({ message, author: chat.authorOf(message) }));
    return buildExperimentIndex(entries, people).threads.get(key);
  };
  const deliver = (work: () => Promise<void>) =>
    run(async () => {
      await work();
      setNotice(SAVED);
    }, say);
  const sendStep = async (fresh: ExperimentThread | undefined, step: ExperimentInput) => {
    if (!fresh) throw new Error(CHANGED);
    const { packet, options } = orChanged(() => advanceExperiment(fresh, own, step));
    sent.current.set(stepKey(fresh.root), await send(encodeExperiment(packet), options));
  };

  return {
    /** Of the thread that is open, also before its first message is here. */
    key: selected,
    own,
    room,
    people,
    thread,
    /** It was begun just now, or its history isn't here yet. */
    isMissing,
    /** Its author has taken it back. */
    isDeleted,
    isPossible,
    isFree,
    /** The user can only read it. */
    isStopped,
    isBlocked: !isFree || isStopped || isFull || isWaiting(),
    isBusy,
    isWaiting: isWaiting(),
    isHeldUp,
    error: error || writing.obstacle,
    notice,
    nameOf: (key: string) => people.find(({ publicKey }) => publicKey === key)?.name ?? '—',

    draft,
    isWritten,
    edit: writing.edit,
    addTasks: writing.addTasks,
    /** The key of what publishes: a press that began before the people changed doesn't count. */
    audience: members,
    canPublish: isFree && writing.isComplete,
    publish() {
      if (published.current === draft) return;
      const { title, note, tasks } = writing;
      void deliver(async () => {
        const first = tasks.slice(0, EXPERIMENT_MAX_ITEMS);
        const packet = orChanged(() => createExperiment(tool, title, note, first, people, own));
        const id = await send(encodeExperiment(packet));
        published.current = draft;
        const key = refKey({ author: own, id });
        select(key);
        // Whoever starts anew may have more than one message holds.
        for (const text of tasks.slice(EXPERIMENT_MAX_ITEMS)) await sendStep(freshThread(key), { action: 'add', text });
      });
    },

    input,
    setInput(text: string) {
      say('');
      setInput(text);
    },
    act(action: ExperimentActionName, step?: ExperimentStep) {
      // Of two presses the second comes from before the first was drawn.
      if (isWaiting()) return;
      const fresh = thread && freshThread(selected);
      void deliver(async () => {
        if (step) checkStep(fresh, step, action, own);
        const text = action === 'add' ? clean(input) : '';
        const target = step && (step.item ? { item: step.item } : { index: step.index });
        await sendStep(fresh, { action, text, ...target });
        if (action === 'add') setInput('');
      });
    },
    open: (next: ExperimentThread) =>
      select(refKey({ author: next.root.entry.author, id: next.root.entry.message.id })),
    /** What `former` had is written down already. */
    beginNew(former?: ExperimentThread) {
      select('');
      writing.reset(former);
    },
  };
}

/** Somebody else may have been faster. */
function checkStep(
  thread: ExperimentThread | undefined,
  step: ExperimentStep,
  action: ExperimentActionName,
  own: string,
): void {
  const now = thread?.steps.find(({ index, item }) =>
    step.item ? sameRef(item, step.item) : !item && index === step.index,
  );
  if (action === 'claim' && now?.claims.length) throw new Error('Дело уже занято');
  if (!now || (action === 'release' && !now.claims.includes(own))) throw new Error(CHANGED);
}

function orChanged<Made>(make: () => Made): Made {
  try {
    return make();
  } catch {
    throw new Error(CHANGED);
  }
}
