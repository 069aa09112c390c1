import { firstPlace } from '@/basics/first-place';
import { noteSuccessor } from './list-successors';

/**
 * Merges lists of messages into one sorted list with one entry for each message, and remembers the lists that it gave
 * out: to merge a new message into such a list costs next to nothing, however long the list is. For this to hold, nobody
 * may change a list or a message that came out of a merge.
 */
export type HistoryLists<Message> = {
  /**
   * Takes the lists in turn. `combine` gets each message with another copy that was kept so far, and gives the one to
   * keep: `kept` itself when nothing changed. For a message of a first list that is remembered it isn't asked. Gives back
   * the first list itself when it already is the result.
   */
  merge(
    lists: readonly (readonly Message[])[],
    combine: (message: Message, kept: Message | undefined) => Message,
  ): readonly Message[];
  /** The copy of a message that a list has which came out of a merge. Only the first search in a list looks through it. */
  find(list: readonly Message[], message: Message): Message | undefined;
  /** Whether this list came out of a merge and is as it was. */
  remembers(list: readonly Message[]): boolean;
};

/** `side` and the id together name a message: who wrote it. */
export function createHistoryLists<Message extends { id: string }>(
  side: (message: Message) => string,
  compare: (one: Message, other: Message) => number,
): HistoryLists<Message> {
  // The index moves on to the newest list that came of a merge: only there it is wanted again.
  const indexes = new WeakMap<readonly Message[], MessageIndex<Message>>();

  return {
    merge(lists, combine) {
      const filled = lists.filter(list => list.length > 0);
      const [first, ...others] = filled;
      if (!first) return lists[0] ?? [];
      const index = indexOf(first);
      if (!index) return build(filled, combine);
      const changed = findChanges(first, others, index, combine);
      if (!changed.length) return first;

      const replaced = new Map<Message, Message>();
      const added: Message[] = [];
      for (const message of changed) {
        const before = index.get(message);
        if (before) replaced.set(before, message);
        else added.push(message);
      }
      const result = place(first, replaced, added);
      for (const message of changed) index.set(message);
      indexes.delete(first);
      indexes.set(result, index);
      return result;
    },
    find(list, message) {
      let index = indexOf(list);
      if (!index) {
        index = new MessageIndex(side);
        for (const known of list) index.set(known);
        indexes.set(list, index);
      }
      return index.get(message);
    },
    remembers: list => indexOf(list) !== undefined,
  };

  function indexOf(list: readonly Message[]) {
    const index = indexes.get(list);
    return index?.size === list.length ? index : undefined;
  }

  /** What the other lists change in the first one: each message once, as it is to be kept. */
  function findChanges(
    first: readonly Message[],
    others: readonly (readonly Message[])[],
    index: MessageIndex<Message>,
    combine: (message: Message, kept?: Message) => Message,
  ): Message[] {
    const changes = new MessageIndex<Message>(side);
    for (const list of others) {
      // Most often this is the first list again with few changes: then nearly nothing has to be looked up.
      let place = 0;
      for (const message of list) {
        const change = changes.isEmpty ? undefined : changes.get(message);
        if (message === first[place] && !change) {
          place++;
          continue;
        }
        const kept = change ?? index.get(message);
        if (kept) place++;
        const next = message === kept ? kept : combine(message, kept);
        if (next !== kept) changes.set(next);
      }
    }
    return changes.all();
  }

  function build(lists: readonly (readonly Message[])[], combine: (message: Message, kept?: Message) => Message) {
    const index = new MessageIndex<Message>(side);
    for (const list of lists) {
      for (const message of list) {
        const kept = index.get(message);
        const next = message === kept ? kept : combine(message, kept);
        if (next !== kept) index.set(next);
      }
    }
    const merged = index.all().sort(compare);
    const first = lists[0]!;
    // Not remembered: this list is the caller's own, who may still change it.
    if (first.length === merged.length && first.every((message, at) => message === merged[at])) return first;
    indexes.set(merged, index);
    return merged;
  }

  function place(list: readonly Message[], replaced: ReadonlyMap<Message, Message>, added: Message[]): Message[] {
    const moved = new Set<Message>();
    for (const [before, after] of replaced) {
      if (compare(before, after) === 0) continue;
      moved.add(before);
      added.push(after);
    }
    const staying = moved.size ? list.filter(message => !moved.has(message)) : list;
    added.sort(compare);
    // From the end: new messages are nearly always the newest, and then nothing has to move for them.
    const result = staying.concat(added);
    let from = staying.length - 1;
    for (let next = added.length - 1, to = result.length - 1; next >= 0; to--) {
      const stays = from >= 0 && compare(result[from]!, added[next]!) > 0;
      result[to] = stays ? result[from--]! : added[next--]!;
    }
    let start = added.length ? from + 1 : result.length;
    for (const [before, after] of replaced) {
      start = Math.min(start, positionOf(list, before));
      if (!moved.has(before)) result[positionOf(result, before)] = after;
    }
    noteSuccessor(list, result, start);
    return result;
  }

  /** Where a message of this place stands in a sorted list. */
  function positionOf(list: readonly Message[], message: Message): number {
    return firstPlace(list.length, place => compare(list[place]!, message) >= 0);
  }
}

/** Messages by who wrote them and id. Two levels, so that no key has to be built for each of them. */
class MessageIndex<Message extends { id: string }> {
  private readonly sides = new Map<string, Map<string, Message>>();

  constructor(private readonly side: (message: Message) => string) {}

  get isEmpty(): boolean {
    return this.sides.size === 0;
  }

  get size(): number {
    let size = 0;
    for (const messages of this.sides.values()) size += messages.size;
    return size;
  }

  get(message: Message): Message | undefined {
    return this.sides.get(this.side(message))?.get(message.id);
  }

  set(message: Message): void {
    const side = this.side(message);
    const messages = this.sides.get(side);
    if (messages) messages.set(message.id, message);
    else this.sides.set(side, new Map([[message.id, message]]));
  }

  all(): Message[] {
    return [...this.sides.values()].flatMap(messages => [...messages.values()]);
  }
}

/** Whether two parsed records say the same, whatever the order of their members. An absent member equals `undefined`. */
export function sameRecord(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false;
  if (Array.isArray(one) || Array.isArray(other)) {
    // From the end: histories differ in their newest messages.
    if (!Array.isArray(one) || !Array.isArray(other) || one.length !== other.length) return false;
    for (let at = one.length - 1; at >= 0; at--) if (!sameRecord(one[at], other[at])) return false;
    return true;
  }
  const [left, right] = [one as Record<string, unknown>, other as Record<string, unknown>];
  return (
    Object.keys(left).every(key => sameRecord(left[key], right[key])) &&
    Object.keys(right).every(key => right[key] === undefined || Object.hasOwn(left, key))
  );
}
