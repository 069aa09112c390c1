import type { AnyMessage } from '../../messages/message-records';
import { isRefused, mayHoldStep, stepKey } from '../chat-steps';
import { entryKey, entryRef, refKey, sameRef, type ToolEntry } from '../packet-text';
import { type ExperimentAction, experimentMessage } from './packet';
import { buildExperimentIndex, type ExperimentIndex, type ExperimentMember, type ExperimentThread } from './threads';

/** The surprises of a chat, in which people share out tasks, as its timeline shows them. */
export type SurprisePresentation = {
  index: ExperimentIndex;
  /** By the key of the start. */
  roots: Map<string, ExperimentThread>;
  /**
   * The keys of the actions that aren't shown as messages: those of the surprises, unless one is damaged, also where they come
   * from two devices and change nothing, or are still to be sent to others than they were written for; and those of whatever
   * has no beginning here, as for somebody who came later or has deleted it.
   */
  hidden: Set<string>;
};

export function surprisePresentation(
  entries: readonly ToolEntry[],
  members: readonly ExperimentMember[],
): SurprisePresentation {
  const index = buildExperimentIndex(entries, members);
  const roots = new Map<string, ExperimentThread>();
  const hidden = new Set<string>();
  for (const [key, thread] of index.threads) {
    if (thread.root.packet.tool !== 'surprise') continue;
    roots.set(key, thread);
    if (!thread.incomplete) for (const step of thread.actions) hidden.add(stepKey(step));
  }
  let all: Set<string> | undefined;
  const isHere = (key: string) => {
    all ??= new Set(entries.map(entryKey));
    return all.has(key);
  };
  for (const { message, author } of entries) {
    const packet = mayHoldStep(message) ? experimentMessage(message) : null;
    if (packet?.kind !== 'action') continue;
    const key = entryKey({ message, author });
    const root = refKey(packet.root);
    const isOfRoot = index.targets.get(key) === root || isRefused(message);
    const isPassedOver = isOfRoot && roots.get(root)?.incomplete === false;
    const saysNothing = packet.text === '' || packet.action === 'add';
    const isLoose = isPassedOver || !index.threads.has(root);
    if (isLoose && saysNothing && !isOfferElsewhere({ message, author }, packet, isHere)) hidden.add(key);
  }
  return { index, roots, hidden };
}

/**
 * Whether a contact answers a request for help that the user wrote on another device. A personal chat has it there alone, while
 * groups bring it to all; one that was deleted leaves its place.
 */
function isOfferElsewhere(
  entry: ToolEntry,
  { root, action }: ExperimentAction,
  isHere: (key: string) => boolean,
): boolean {
  const isOffer = action === 'volunteer' || action === 'withdraw';
  if (!isOffer || 'author' in entry.message || root.author === entry.author) return false;
  return !isHere(refKey(root));
}

/** The start, then the accepted actions. */
export function surpriseEntries({ root, actions }: ExperimentThread): ToolEntry[] {
  return [root.entry, ...actions.map(step => step.entry)];
}

export type SurpriseSummary = {
  total: number;
  claimed: number;
  /** Tasks that exactly one person has taken. */
  done: number;
  tasks: { title: string; claimed: boolean; conflict: boolean; mine: boolean; people: string[] }[];
  /** An action is still on its way to the server. */
  pending: boolean;
  unread: number;
  resolved: boolean;
  uncertain: boolean;
};

export function surpriseSummary(thread: ExperimentThread, unread = 0, own?: string): SurpriseSummary {
  const { steps, actions, participants, resolved, incomplete } = thread;
  const names = new Map(participants.map(member => [member.publicKey, member.name]));
  return {
    total: steps.length,
    claimed: steps.filter(({ claims }) => claims.length > 0).length,
    done: steps.filter(({ claims }) => claims.length === 1).length,
    tasks: steps.map(({ title, claims, conflict }) => ({
      title,
      claimed: claims.length > 0,
      conflict,
      mine: own !== undefined && claims.includes(own),
      people: claims.map(claimant => names.get(claimant) || '—'),
    })),
    pending: actions.some(({ entry: { message } }) => message.status === 'pending' || message.status === 'queued'),
    unread,
    resolved,
    uncertain: incomplete || steps.some(({ conflict }) => conflict),
  };
}

/** Whether the message is an action in the surprise that `root` starts. With `member` they must take part in it. */
export function isSurpriseAction(message: AnyMessage, root: ToolEntry, member?: string): boolean {
  const action = experimentMessage(message);
  const start = experimentMessage(root.message);
  return (
    action?.kind === 'action' &&
    start?.kind === 'start' &&
    start.tool === 'surprise' &&
    start.participants.includes(root.author) &&
    (member === undefined || start.participants.includes(member)) &&
    sameRef(action.root, entryRef(root)) &&
    sameRef(message.replyTo, action.root)
  );
}
