import { compareTexts } from '@/basics/text-order';
import type { MessageRef } from '../../messages/message-records';
import { compareSteps, groupBy, type Step, stepAuthor, stepKey } from '../chat-steps';
import { entryRef, refKey, sameRef, type ToolEntry } from '../packet-text';
import { type ChatPerson, stillThere } from '../still-there';
import { indexThreads, type ThreadIndex } from '../thread-index';
import {
  EXPERIMENT_MAX_ACTIONS,
  type ExperimentAction,
  type ExperimentStart,
  experimentDeletionReply,
  experimentMessage,
} from './packet';
import { type ActorState, applyAction, createActorState, isAddedTask, type TaskKey } from './rules';

export type ExperimentMember = ChatPerson & { name?: string };

export type ExperimentStep = {
  index: number;
  title: string;
  /** The step that added the task. */
  item?: MessageRef;
  /** Who claims it, in the order of the participants. */
  claims: string[];
  doneBy: string[];
  /** More than one claim it. */
  conflict: boolean;
};

/** All maps go by the public key of a participant. */
export type ExperimentThread = {
  /** The members of the chat, not those that the start names. */
  participants: readonly ExperimentMember[];
  /** Who began and never left since. Whoever else is in the chat only looks on. */
  present: readonly string[];
  root: Step<ExperimentStart>;
  latest: Map<string, Step<ExperimentAction>>;
  /** The accepted actions, participant by participant. */
  actions: Step<ExperimentAction>[];
  actionCounts: Map<string, number>;
  /** The history can't be trusted as a whole. */
  incomplete: boolean;
  steps: ExperimentStep[];
  volunteers: string[];
  resolved: boolean;
  contributions: Map<string, string>;
  progress: Map<string, number>;
  checked: Map<string, number[]>;
  notes: { author: string; text: string; index: number | null }[];
};

export type ExperimentIndex = ThreadIndex<ExperimentThread>;

/** The experiments of a chat, whatever the order of `entries`. */
export function buildExperimentIndex(
  entries: readonly ToolEntry[],
  members: readonly ExperimentMember[],
): ExperimentIndex {
  const activity = {
    read: experimentMessage,
    deletionReply: experimentDeletionReply,
    readCopy: experimentMessage,
    ignoresStrangers: true,
  } as const;
  return indexThreads(entries, activity, (root, related, isDamaged) => playThread(root, related, members, isDamaged));
}

function playThread(
  root: Step<ExperimentStart>,
  related: readonly Step<ExperimentAction>[],
  members: readonly ExperimentMember[],
  damaged: boolean,
): ExperimentThread {
  const start = root.packet;
  const { tool, participants, items } = start;
  const present = stillThere(participants, members, root.entry.message);
  const adding = tool === 'surprise' ? related.filter(({ packet }) => isAddedTask(packet)) : [];
  const rules = { start, author: stepAuthor(root), added: new Set(adding.map(stepKey)) };
  const thread: ExperimentThread = {
    participants: members,
    present,
    root,
    latest: new Map(),
    actions: [],
    actionCounts: new Map(),
    // Several people may have added the last task at once: there is just one more.
    incomplete: damaged || related.length > EXPERIMENT_MAX_ACTIONS * participants.length,
    steps: [],
    volunteers: [],
    resolved: false,
    contributions: new Map(),
    progress: new Map(),
    checked: new Map(),
    notes: [],
  };

  const rootRef = entryRef(root.entry);
  const byAuthor = groupBy(related, stepAuthor);
  const states = new Map<string, ActorState>();
  for (const participant of participants) {
    const state = createActorState();
    states.set(participant, state);
    // From two devices come steps that know nothing of each other: what the rules refuse then is passed over.
    const taken = inOrder(byAuthor.get(participant) ?? []).filter(
      ({ entry, packet }) => sameRef(entry.message.replyTo, rootRef) && applyAction(state, packet, participant, rules),
    );
    if (!taken.length) continue;
    // Not with `push`: it fails on more arguments than fit on the stack.
    thread.actions = [...thread.actions, ...taken];
    thread.latest.set(participant, taken.at(-1)!);
    thread.actionCounts.set(participant, taken.length);
  }

  const taken = new Set(thread.actions);
  const added = adding
    .filter(step => taken.has(step))
    .map(step => ({ key: stepKey(step), title: step.packet.text, item: entryRef(step.entry) }))
    .sort((one, other) => compareTexts(one.key, other.key));

  const tasks: { key: TaskKey; title: string; item?: MessageRef }[] = [
    ...items.map((title, key) => ({ key, title })),
    ...added,
  ];
  thread.steps = tasks.map(({ key, ...task }, index) => {
    const claims = present.filter(participant => states.get(participant)!.claims.has(key));
    const doneBy = participants.filter(participant => isDone(tool, states.get(participant)!, key));
    return { index, ...task, claims, doneBy, conflict: claims.length > 1 };
  });
  for (const [participant, state] of states) {
    if (state.volunteer) thread.volunteers.push(participant);
    if (state.contribution) thread.contributions.set(participant, state.contribution);
    thread.progress.set(participant, state.progress);
    thread.checked.set(
      participant,
      [...state.checked].sort((one, other) => one - other),
    );
  }
  for (const { entry, packet } of thread.actions) {
    if (packet.text && packet.action !== 'add') {
      thread.notes.push({ author: entry.author, text: packet.text, index: packet.index });
    }
  }
  thread.resolved = !thread.incomplete && isResolved(thread, states.get(rules.author)!);
  return thread;
}

/** The steps of one person by their time, and none before the one that it follows: a clock may have been set back. */
function inOrder(steps: readonly Step<ExperimentAction>[]): Step<ExperimentAction>[] {
  const byKey = new Map(steps.map(step => [stepKey(step), step]));
  const ordered = new Set<Step<ExperimentAction>>();
  for (const step of [...steps].sort(compareSteps)) {
    const chain = new Set<Step<ExperimentAction>>();
    let next: Step<ExperimentAction> | undefined = step;
    while (next && !ordered.has(next) && !chain.has(next)) {
      chain.add(next);
      const { previous }: ExperimentAction = next.packet;
      next = previous ? byKey.get(refKey(previous)) : undefined;
    }
    for (const each of [...chain].reverse()) ordered.add(each);
  }
  return [...ordered];
}

function isDone(tool: ExperimentStart['tool'], state: ActorState, task: TaskKey): boolean {
  if (typeof task === 'number') {
    if (tool === 'planb') return state.checked.has(task);
    if (tool === 'cook') return state.progress > task;
  }
  return state.done.has(task);
}

function isResolved({ root, steps, contributions }: ExperimentThread, author: ActorState): boolean {
  const everybody = root.packet.participants.length;
  switch (root.packet.tool) {
    case 'help':
      return author.resolved;
    case 'worlds':
      return contributions.size === everybody;
    case 'surprise':
      return steps.every(({ claims }) => claims.length === 1);
    case 'planb':
    case 'cook':
      return steps.every(({ doneBy }) => doneBy.length === everybody);
    case 'things':
      return false;
  }
}
