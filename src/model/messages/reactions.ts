import { isHex, isIntegerWithin, isOneOf, isRecord } from '@/basics/record-checks';

/** In the order of every picker and every row of counts. */
export const REACTIONS = ['👍', '❤️', '😂', '😮', '😢', '🙏'] as const;

/** What a member answered a message with. The empty text is a reaction taken back. */
export type ReactionValue = (typeof REACTIONS)[number] | '';

/** A reaction as it travels: the message is named by its id and its author's key. */
export type Reaction = { messageId: string; author: string; emoji: ReactionValue };

export type StoredReaction = { emoji: ReactionValue; time: number; id: string };

/** The reactions of a personal message. `pending` stays until the own one is confirmed. */
export type MessageReactions = { me?: StoredReaction & { pending?: true }; peer?: StoredReaction };

/** The reactions of a group message by member key. `pending`: the own one, shown before it is stored. */
export type GroupReactions = { [member: string]: StoredReaction & { pending?: true } };

export function isReaction(value: unknown): value is ReactionValue {
  return value === '' || isOneOf(value, REACTIONS);
}

export function parseReaction(data: unknown, members: readonly string[]): Reaction {
  if (
    !isRecord(data) ||
    !isHex(data.messageId, 32) ||
    typeof data.author !== 'string' ||
    !members.includes(data.author) ||
    !isReaction(data.emoji)
  ) {
    throw new Error('Неверная реакция.');
  }
  return { messageId: data.messageId, author: data.author, emoji: data.emoji };
}

export function parseReactions(value: unknown): MessageReactions | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) throw new Error('Неверные реакции.');
  const reactions: MessageReactions = {};
  if (value.me !== undefined) {
    reactions.me = parseStoredReaction(value.me);
    if ((value.me as { pending?: unknown }).pending) reactions.me.pending = true;
  }
  if (value.peer !== undefined) reactions.peer = parseStoredReaction(value.peer);
  return reactions;
}

function parseStoredReaction(value: unknown): StoredReaction {
  if (
    !isRecord(value) ||
    !isReaction(value.emoji) ||
    !isHex(value.id, 32) ||
    !isIntegerWithin(value.time, 1) ||
    (value.pending !== undefined && typeof value.pending !== 'boolean')
  ) {
    throw new Error('Неверные реакции.');
  }
  return { emoji: value.emoji, time: value.time, id: value.id };
}

/**
 * Which of two reactions of one person stands: the later one, then the one with the larger id.
 * A reaction taken back is kept like any other, or an older one would return.
 */
export function newerReaction<Entry extends StoredReaction>(current: Entry | undefined, incoming: Entry): Entry {
  if (!current || incoming.time > current.time) return incoming;
  return incoming.time === current.time && incoming.id > current.id ? incoming : current;
}

/** Own reactions that are shown before they are stored. `key` names a row's message, `update` lays the reaction over it. */
export class PendingReactions<Row extends { deleted?: boolean }> {
  private readonly held = new Map<string, StoredReaction>();
  private shown: { source: readonly Row[]; rows: readonly Row[] } | undefined;

  constructor(
    private readonly key: (row: Row) => string,
    private readonly update: (row: Row, reaction: StoredReaction) => Row,
  ) {}

  current(key: string): StoredReaction | undefined {
    return this.held.get(key);
  }

  /** Gives back the function that ends it. Ending an older reaction leaves a newer one of the same message in place. */
  begin(key: string, reaction: StoredReaction): () => void {
    this.held.set(key, reaction);
    this.shown = undefined;
    return () => {
      if (this.held.get(key) !== reaction) return;
      this.held.delete(key);
      this.shown = undefined;
    };
  }

  /** The rows to show: the same list for the same source as long as nothing began or ended. */
  rows(source: readonly Row[]): readonly Row[] {
    if (!this.held.size) return source;
    if (this.shown?.source !== source) {
      const rows = source.map(row => {
        const reaction = row.deleted ? undefined : this.held.get(this.key(row));
        return reaction ? this.update(row, reaction) : row;
      });
      this.shown = { source, rows };
    }
    return this.shown.rows;
  }
}
