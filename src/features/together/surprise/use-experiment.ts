import { useEffect, useRef, useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import {
  EXPERIMENT_MAX_ACTIONS,
  EXPERIMENT_MAX_ITEMS,
  EXPERIMENT_MAX_PARTICIPANTS,
  type ExperimentActionName,
  encodeExperiment,
} from '@/model/activities/experiment/packet';
import { createExperiment } from '@/model/activities/experiment/steps';
import { surpriseEntries } from '@/model/activities/experiment/surprise';
import type { ExperimentIndex, ExperimentStep, ExperimentThread } from '@/model/activities/experiment/threads';
import { refKey } from '@/model/activities/packet-text';
import { groupMessageRef, type MessageRef } from '@/model/messages/message-records';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import type { RunTask } from '@/ui/kit/hooks/use-task';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { showEntries } from '../seen/use-seen';
import { SAVED, useHeldUp } from '../shared/use-held-up';
import type { TogetherExperiment } from '../tools/catalogue';
import type { SendStep } from '../tools/tool-sender';
import { useAddedTask } from './use-added-task';
import { clean, type ExperimentDraft, useExperimentDraft } from './use-experiment-draft';
import { orChanged, useOwnSteps } from './use-own-steps';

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

/** What somebody begins or has open, and all that they can do there. */
export function useExperiment(options: ExperimentOptions) {
  const { tool, chat, room, people, index, root, send, isBusy, run } = options;
  const own = chat.publicKey;
  const [selected, setSelected] = useState(root ? refKey(root) : '');
  const [error, setError] = useState('');
  const [notice, setNotice] = useState('');
  /** Two presses can come before anything is drawn again. */
  const published = useRef<ExperimentDraft>(undefined);

  const say = (text: string) => {
    setError(text);
    setNotice('');
  };
  const writing = useExperimentDraft(tool, isBusy, () => say(''));
  const { draft } = writing;
  const steps = useOwnSteps(options);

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

  // What has begun goes on, however many come or leave.
  const isPossible = !!thread || canBegin(people, own);
  const isFree = isPossible && !isBusy;
  const isStopped = !!thread && (thread.incomplete || !thread.present.includes(own));
  const isFull = (thread?.actionCounts.get(own) ?? 0) >= EXPERIMENT_MAX_ACTIONS;
  const isMissing = selected !== '' && !thread;
  const isDeleted = isMissing && !!chat.messageOf(groupMessageRef(selected))?.deleted;
  const isOver = isMissing || isStopped || !!thread?.resolved;
  const added = useAddedTask(isOver, () => say('Ваши слова ждут в поле сообщения чата.'));
  const isWaiting = steps.isWaiting(selected);

  const select = (key: string) => {
    say('');
    setSelected(key);
    writing.reset();
    added.leave();
  };
  const deliver = (work: () => Promise<void>) =>
    run(async () => {
      await work();
      setNotice(SAVED);
    }, say);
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
    isBlocked: !isFree || isStopped || isFull || isWaiting,
    isBusy,
    isWaiting,
    isHeldUp,
    error: error || writing.obstacle,
    notice,
    nameOf: (key: string) => people.find(({ publicKey }) => publicKey === key)?.name ?? '—',

    draft,
    isWritten: writing.isWritten,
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
        for (const text of tasks.slice(EXPERIMENT_MAX_ITEMS)) await steps.send(steps.threadNow(key), 'add', { text });
      });
    },

    /** A task that somebody adds to those that there are. */
    input: added.input,
    setInput(text: string) {
      say('');
      added.setInput(text);
    },
    act(action: ExperimentActionName, step?: ExperimentStep) {
      // Of two presses the second comes from before the first was drawn.
      if (steps.isWaiting(selected)) return;
      const now = thread && steps.threadNow(selected);
      void deliver(async () => {
        await steps.send(now, action, { step, text: action === 'add' ? clean(added.input) : '' });
        if (action === 'add') added.setInput('');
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

const canBegin = (people: readonly ToolPerson[], own: string): boolean =>
  people.length >= 2 &&
  people.length <= EXPERIMENT_MAX_PARTICIPANTS &&
  people.some(({ publicKey }) => publicKey === own);
