import { compareTexts } from '@/basics/text-order';
import type { MessageRef } from '../../messages/message-records';
import { groupBy, linkToPrevious, type Step, stepAuthor, stepKey } from '../chat-steps';
import { entryRef, followChain, membersDiffer, sameRef, type ToolEntry } from '../packet-text';
import { indexThreads, type ThreadIndex } from '../thread-index';
import {
  EXPERIMENT_MAX_ACTIONS,
  EXPERIMENT_MAX_SURPRISE_ITEMS,
  type ExperimentAction,
  type ExperimentStart,
  experimentDeletionReply,
  experimentMessage,
} from './packet';
import { type ActorState, applyAction, createActorState, isAddedTask, type TaskKey } from './rules';

export type ExperimentMember = { publicKey: string; name?: string };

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
  root: Step<ExperimentStart>;
  latest: Map<string, Step<ExperimentAction>>;
  /** The accepted actions, participant by participant. */
  actions: Step<ExperimentAction>[];
  actionCounts: Map<string, number>;
  /** Two actions claim the same place. */
  conflict: boolean;
  /** The history can't be trusted as a whole. */
  incomplete: boolean;
  /** The chat has other members than the participants. Who leaves a surprise frees their tasks, and it goes on without them. */
  membersChanged: boolean;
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
  const isMember = (participant: string) => members.some(({ publicKey }) => publicKey === participant);
  const adding = tool === 'surprise' ? related.filter(({ packet }) => isAddedTask(packet)) : [];
  const rules = { start, author: stepAuthor(root), added: new Set(adding.map(stepKey)) };
  const thread: ExperimentThread = {
    participants: members,
    root,
    latest: new Map(),
    actions: [],
    actionCounts: new Map(),
    conflict: false,
    incomplete:
      damaged ||
      related.length > EXPERIMENT_MAX_ACTIONS * participants.length ||
      items.length + adding.length > EXPERIMENT_MAX_SURPRISE_ITEMS,
    membersChanged: membersDiffer(members, tool === 'surprise' ? participants.filter(isMember) : participants),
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
    const { taken, forked } = followChain(
      byAuthor.get(participant) ?? [],
      linkToPrevious,
      ({ entry, packet }) => sameRef(entry.message.replyTo, rootRef) && applyAction(state, packet, participant, rules),
      EXPERIMENT_MAX_ACTIONS,
    );
    if (forked) thread.conflict = true;
    if (!taken.length) continue;
    thread.actions.push(...taken);
    thread.latest.set(participant, taken.at(-1)!);
    thread.actionCounts.set(participant, taken.length);
  }

  const taken = new Set(thread.actions);
  const added = adding
    .filter(step => taken.has(step))
    .map(step => ({ key: stepKey(step), title: step.packet.text, item: entryRef(step.entry) }))
    .sort((one, other) => compareTexts(one.key, other.key));
  const isThere = (item: MessageRef) => added.some(task => sameRef(task.item, item));
  const isOnMissingTask = ({ packet: { item } }: Step<ExperimentAction>) => item && !isThere(item);
  if (taken.size < related.length || thread.actions.some(isOnMissingTask)) thread.incomplete = true;

  const tasks: { key: TaskKey; title: string; item?: MessageRef }[] = [
    ...items.map((title, key) => ({ key, title })),
    ...added,
  ];
  thread.steps = tasks.map(({ key, ...task }, index) => {
    const claims = participants.filter(each => isMember(each) && states.get(each)!.claims.has(key));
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
  thread.resolved =
    !thread.conflict && !thread.incomplete && !thread.membersChanged && isResolved(thread, states.get(rules.author)!);
  return thread;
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
