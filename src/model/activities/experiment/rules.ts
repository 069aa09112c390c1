/*
 * Holds the rules of each tool and plays them on the state of one participant. The caller begins
 * with `createActorState` and applies that person's actions in their order, since many are valid
 * only after an earlier one, as `done` is after `claim`. The state knows nothing of other people,
 * so what depends on them must be checked elsewhere.
 */
import { isCleanText, refKey } from '../packet-text';
import { EXPERIMENT_ITEM_LIMIT, type ExperimentAction, type ExperimentStart } from './packet';

/** The place of an item in the start, or the key of the step that added the task. */
export type TaskKey = number | string;

/** What one participant's actions have come to. */
export type ActorState = {
  /**
   * Contains all that is in `done`: a task must be claimed before it can be done, and a release
   * removes it from both.
   */
  claims: Set<TaskKey>;
  done: Set<TaskKey>;
  checked: Set<number>;
  volunteer: boolean;
  resolved: boolean;
  contribution: string;
  /**
   * How many items are done, from 0 to their number. It may also go down.
   */
  progress: number;
};

export function createActorState(): ActorState {
  return {
    claims: new Set(),
    done: new Set(),
    checked: new Set(),
    volunteer: false,
    resolved: false,
    contribution: '',
    progress: 0,
  };
}

export type ActionRules = {
  start: ExperimentStart;
  /** Who sent the start. */
  author: string;
  /** The keys of the steps that added tasks. */
  added: ReadonlySet<string>;
};

/** Plays the actor's next action on their state. Gives false, and leaves the state alone, when the rules refuse it. */
export function applyAction(state: ActorState, action: ExperimentAction, actor: string, rules: ActionRules): boolean {
  const { index, text, item } = action;
  const { tool, items } = rules.start;
  // Only a surprise has added tasks, and an action names its task either by `item` or by `index`,
  // not by both.
  if (item && (tool !== 'surprise' || index !== null)) return false;
  const isItem = index !== null && index < items.length;

  // Tool and action are matched as a pair, so an action of another tool, such as `cook claim`,
  // ends in the default and is refused.
  switch (`${tool} ${action.action}`) {
    case 'things note':
      return index === null && text !== '';
    case 'surprise add':
      return isAddedTask(action);
    case 'surprise claim':
    case 'surprise done':
    case 'surprise release':
      return text === '' && applyToTask(state, action, rules);
    case 'help volunteer':
      // `resolved` is set only in the author's own state. That somebody else's request is closed
      // must be checked on the thread.
      if (index !== null || state.resolved || state.volunteer) return false;
      state.volunteer = true;
      return true;
    case 'help withdraw':
      if (index !== null || state.resolved || !state.volunteer || text) return false;
      state.volunteer = false;
      return true;
    case 'help resolve':
      if (index !== null || state.resolved || actor !== rules.author) return false;
      state.resolved = true;
      return true;
    case 'worlds contribute':
      if (index !== null || !text || text === state.contribution) return false;
      state.contribution = text;
      return true;
    case 'planb check':
      if (!isItem || text || state.checked.has(index)) return false;
      state.checked.add(index);
      return true;
    case 'planb uncheck':
      // `delete` tells whether the item was checked, so this both makes the change and gives the
      // answer.
      return isItem && text === '' && state.checked.delete(index);
    case 'cook question':
      return (index === null || isItem) && text !== '';
    case 'cook step':
      // With two items 0, 1 and 2 are valid. The progress begins at 0, so a first step to 0
      // changes nothing and is refused.
      if (index === null || index > items.length || index === state.progress || text) return false;
      state.progress = index;
      return true;
    default:
      return false;
  }
}

/** Whether the action brings a new task into a surprise. */
export function isAddedTask({ action, index, text, item }: ExperimentAction): boolean {
  return action === 'add' && !item && index === null && isCleanText(text, 1, EXPERIMENT_ITEM_LIMIT);
}

function applyToTask(state: ActorState, { action, index, item }: ExperimentAction, { start, added }: ActionRules) {
  const task = item ? refKey(item) : index;
  // The first task has the key 0, hence the comparison with null.
  if (task === null || !(typeof task === 'string' ? added.has(task) : task < start.items.length)) return false;
  const claimed = state.claims.has(task);
  if (action === 'claim') {
    if (claimed) return false;
    state.claims.add(task);
    return true;
  }
  if (!claimed || (action === 'done' && state.done.has(task))) return false;
  if (action === 'done') {
    state.done.add(task);
  } else {
    // Both go, so that whoever claims the task again starts with it not done.
    state.claims.delete(task);
    state.done.delete(task);
  }
  return true;
}
