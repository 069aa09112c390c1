import { t } from '@/core/i18n/language';
import type { AnyMessage } from '../../messages/message-records';
import { readSteps, type Step, stepAuthor, stepKey } from '../chat-steps';
import { refKey, type ToolEntry } from '../packet-text';
import { type ChallengePacket, challengeKey, challengeMessage, ridesOnMedium } from './packet';
import {
  type ChallengeChat,
  type ChallengeIndex,
  type ChallengeItem,
  type ChallengeThread,
  collectChallengeSteps,
  indexChallenges,
} from './threads';

/** How a timeline shows the challenges of a group: each as the card of its start and, once finished, one for that. */
export type ChallengePresentation = {
  index: ChallengeIndex;
  /** By the key of the start. */
  roots: Map<string, ChallengeThread>;
  /** The keys of steps that aren't shown as messages. */
  hidden: Set<string>;
  /** From the key of a step to that of its start. */
  rootOf: Map<string, string>;
  /** By the key of the finish that counts. */
  completions: Map<string, ChallengeThread>;
};

export function challengePresentation(entries: readonly ToolEntry[], chat: ChallengeChat): ChallengePresentation {
  const chatSteps = collectChallengeSteps(entries);
  const index = indexChallenges(chatSteps, chat);
  const roots = new Map(index.threads);
  const rootOf = new Map(index.targets);
  const hidden = new Set<string>();
  const completions = new Map<string, ChallengeThread>();
  for (const [step, root] of index.targets) {
    const thread = roots.get(root)!;
    if (thread.completion && stepKey(thread.completion) === step) completions.set(step, thread);
    else if (step !== root) hidden.add(step);
  }
  for (const { events, contributions } of roots.values()) {
    // An answer that doesn't count, as one that crossed with the end, is seen nowhere but among the messages.
    const counted = new Set<ChallengeItem>(contributions);
    for (const step of events) if (step.packet.kind === 'entry' && !counted.has(step)) hidden.delete(stepKey(step));
  }

  for (const step of [...chatSteps.steps, ...readSteps(chatSteps.repeated, challengeMessage)]) {
    const root = 'root' in step.packet ? refKey(step.packet.root) : '';
    const thread = roots.get(root);
    if (ridesOnMedium(step.packet) && !(thread && isExampleOf(thread, step))) continue;
    // Without a photo there is nothing to see in it, also where its start isn't there, as for somebody who came later.
    if (!completions.has(stepKey(step))) hidden.add(stepKey(step));
    if (thread) rootOf.set(stepKey(step), root);
  }
  // Of what wasn't sent people see their photos: the rest is written anew without them.
  for (const step of chatSteps.refused) if (!ridesOnMedium(step.packet)) hidden.add(stepKey(step));
  return { index, roots, hidden, rootOf, completions };
}

/** Also one that never came to count. */
function isExampleOf({ root }: ChallengeThread, step: Step<ChallengePacket>): boolean {
  return step.packet.kind === 'example' && stepAuthor(step) === stepAuthor(root);
}

/**
 * The steps of a group's challenges that only keep the books: they raise no notice and don't count as unread. Launch and
 * finish are news, and what the chat shows as a message.
 */
export function quietChallengeSteps(entries: readonly ToolEntry[], groupId: string): string[] {
  const { roots, hidden } = challengePresentation(entries, { groupId });
  const launches = new Set([...roots.values()].map(({ launch }) => launch && stepKey(launch)));
  return [...roots.keys(), ...[...hidden].filter(key => !launches.has(key))];
}

export type ChallengeSummary = {
  title: string;
  total: number;
  /** How many have answered. */
  completed: number;
  finished: boolean;
  ordered: boolean;
  /** The history of the challenge can't be trusted. */
  uncertain: boolean;
  launched: boolean;
};

export function challengeSummary(thread: ChallengeThread): ChallengeSummary {
  const { title, participantCount, mode } = thread.root.packet;
  return {
    title,
    total: participantCount,
    completed: thread.contributions.length,
    finished: thread.completed,
    ordered: mode === 'ordered',
    uncertain: thread.incomplete,
    launched: thread.launch !== undefined,
  };
}

/** Names the notice of a launch or a finish; the same for every finish of one challenge. Nothing for all other steps. */
export function challengeNotificationKey(entry: ToolEntry, index: ChallengeIndex): string | undefined {
  const key = challengeKey(entry);
  const root = index.targets.get(key);
  const thread = root === undefined ? undefined : index.threads.get(root);
  if (!thread || thread.incomplete) return undefined;
  const kind = challengeMessage(entry.message)?.kind;
  const counts =
    kind === 'launch' ? thread.launch && stepKey(thread.launch) === key : kind === 'finish' && thread.completion;
  return counts ? `challenge:${kind}:${root}` : undefined;
}

/** What a list of messages shows in place of the packet. Nothing for a message without one. */
export function challengeDisplayText(message: AnyMessage): string | undefined {
  const packet = challengeMessage(message);
  switch (packet?.kind) {
    case 'start':
      return packet.title;
    case 'entry':
    case 'example':
      return packet.comment;
    case 'launch':
      return t('Челендж');
    case 'finish':
      return t('Челендж завершён');
    case undefined:
      return undefined;
    default:
      return '';
  }
}

/** Whether the step comes without a notice. */
export function isSilentChallengeMessage(message: AnyMessage): boolean {
  const kind = challengeMessage(message)?.kind;
  return kind !== undefined && kind !== 'launch' && kind !== 'finish';
}
