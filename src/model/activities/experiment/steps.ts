/*
 * Makes the packets that a participant sends, first the start and then each action.
 * `advanceExperiment` replays the actor's accepted actions through the same rules and tries the
 * new one on the result, so a wrong action throws before anything is sent. Sending is left to the
 * caller, who needs both the packet and its options.
 */
import type { MessageRef } from '../../messages/message-records';
import { stepKey } from '../chat-steps';
import { type DeletionReply, entryRef, sameRef } from '../packet-text';
import {
  EXPERIMENT_MAX_ACTIONS,
  EXPERIMENT_MAX_SURPRISE_ITEMS,
  type ExperimentAction,
  type ExperimentActionName,
  type ExperimentStart,
  type ExperimentTool,
  encodeExperiment,
  normalizeExperiment,
} from './packet';
import { applyAction, createActorState } from './rules';
import type { ExperimentThread } from './threads';

export function createExperiment(
  tool: ExperimentTool,
  title: string,
  note: string,
  items: readonly string[],
  participants: readonly { publicKey: string }[],
  own: string,
): ExperimentStart {
  // `map` makes a new array, so sorting leaves the caller's list alone.
  const keys = participants.map(member => member.publicKey).sort();
  if (new Set(keys).size < keys.length) throw new Error('Invalid experiment participants');
  if (!keys.includes(own)) throw new Error('Invalid Together experiment');
  const packet: ExperimentStart = { v: 1, kind: 'start', tool, title, note, items: [...items], participants: keys };
  // Called for its errors: it throws if the packet is malformed or too long, and the text isn't
  // needed here.
  encodeExperiment(packet);
  return packet;
}

export type ExperimentInput = {
  action: ExperimentActionName;
  index?: number | null;
  text?: string;
  /** The step that added the task. */
  item?: MessageRef;
};

/** The actor's next action, and what to send it with. */
export function advanceExperiment(
  thread: ExperimentThread,
  actor: string,
  input: ExperimentInput,
): { packet: ExperimentAction; options: { replyTo: DeletionReply } } {
  const { root, resolved, steps } = thread;
  const { tool, title } = root.packet;
  const rootRef = entryRef(root.entry);
  // After 63 actions one more is allowed, after 64 none. The thread's `resolved` also tells a
  // helper that the author has closed the request, which their own state doesn't show.
  if (
    thread.incomplete ||
    !thread.present.includes(actor) ||
    (thread.actionCounts.get(actor) ?? 0) >= EXPERIMENT_MAX_ACTIONS ||
    (tool === 'help' && resolved)
  ) {
    throw new Error('Together experiment history changed');
  }
  const { action, index = null, text = '', item } = input;
  if (tool === 'surprise' && action === 'add') {
    const known = steps.some(task => task.title.toLowerCase() === text.toLowerCase());
    if (resolved || known || steps.length >= EXPERIMENT_MAX_SURPRISE_ITEMS) throw new Error('Cannot add this task');
  }

  const latest = thread.latest.get(actor);
  const previous = latest ? entryRef(latest.entry) : null;
  const draft: ExperimentAction = { v: 1, kind: 'action', root: rootRef, previous, action, index, text };
  // `item` is left out when there is none; as an undefined field it would count as present and be
  // checked as a reference.
  const packet = normalizeExperiment(item ? { ...draft, item } : draft);
  if (packet?.kind !== 'action') throw new Error('Invalid Together activity');

  const added = new Set(thread.actions.filter(step => step.packet.action === 'add').map(stepKey));
  const rules = { start: root.packet, author: root.entry.author, added };
  const state = createActorState();
  const own = thread.actions.filter(step => step.entry.author === actor);
  // `every` goes through the actions in order and brings `state` up to date as it does.
  if (!own.every(step => applyAction(state, step.packet, actor, rules))) {
    throw new Error('Together experiment history changed');
  }
  // The rules accept the same note twice; the second check refuses it when it directly follows
  // itself.
  if (!applyAction(state, packet, actor, rules) || (latest && isSameAction(latest.packet, packet))) {
    throw new Error('Invalid or unchanged Together activity');
  }
  encodeExperiment(packet);
  // The action quotes the start, and `isSurpriseAction` accepts it only if the quoted message and
  // `root` agree.
  return { packet, options: { replyTo: { ...rootRef, text: `🌱 ${title}` } } };
}

/**
 * `previous` is left out of the comparison, since it differs even between repeated actions.
 */
function isSameAction(one: ExperimentAction, other: ExperimentAction): boolean {
  return (
    one.action === other.action && one.index === other.index && one.text === other.text && sameRef(one.item, other.item)
  );
}
