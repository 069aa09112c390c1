import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { deleteGroupMessage } from '@/model/messages/groups/group-messages';
import { changedMessages } from '@/model/messages/local/chat-history';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import { type GroupHistoryRecord, type GroupWireReference, wireReferenceKey } from './history-record';

/** The lists are long and stay the same over many changes of a history. */
const indexes = new WeakMap<readonly GroupWireReference[], ReadonlyMap<string, GroupWireReference>>();

const none: readonly never[] = [];

function byName<Entry extends GroupWireReference>(list: readonly Entry[] = none): ReadonlyMap<string, Entry> {
  const index = indexes.get(list) ?? new Map(list.map(entry => [wireReferenceKey(entry), entry]));
  indexes.set(list, index);
  return index as ReadonlyMap<string, Entry>;
}

/**
 * Makes tombstones of messages that the record calls deleted or hidden elsewhere, whoever brought them in again, and drops
 * what waits to be sent about them. Answers no longer quote what was deleted before it came here. In `before` nothing was
 * left to do.
 */
export function fenceDeleted(
  record: GroupHistoryRecord,
  ownKey: string,
  before: GroupHistoryRecord,
): GroupHistoryRecord {
  const { messages, controls, secureHidden, deletions, history } = record;
  const isKnown = before.secureHidden === secureHidden && before.deletions === deletions && before.history === history;
  const suspects = isKnown ? changedMessages(before.messages, messages) : messages;
  const cleared = byName(secureHidden);
  const hidden = byName(history?.hiddenIds);
  const markers = byName(deletions);

  const fenceQuote = (message: GroupMessage): GroupMessage => {
    const { replyTo } = message;
    if (!replyTo?.wireId || replyTo.deleted || !markers.has(`${replyTo.author}:${replyTo.wireId}`)) return message;
    return { ...message, replyTo: { ...replyTo, deleted: true } };
  };
  const fence = (message: GroupMessage): GroupMessage => {
    if (cleared.has(groupMessageKey(message))) return message.deleted ? message : deleteGroupMessage(message);
    const { remote, author, deleted } = message;
    if (!remote) return message;
    const name = `${author}:${remote.wireId}`;
    const marker = markers.get(name);
    const marked = marker && !message.serverDeleted ? { ...message, serverDeleted: true } : message;
    const isGone = marker?.deleteLocal || remote.seq <= (history?.cutoff ?? 0) || hidden.has(name);
    return isGone && !deleted ? deleteGroupMessage(marked) : marked;
  };

  const replaced = new Map<GroupMessage, GroupMessage>();
  for (const message of suspects) {
    const fenced = fenceQuote(fence(message));
    if (fenced !== message) replaced.set(message, fenced);
  }
  const next = replaced.size
    ? { ...record, messages: messages.map(message => replaced.get(message) ?? message) }
    : record;
  const mayHold = controls !== before.controls || replaced.size > 0 || suspects.some(({ deleted }) => deleted);
  return mayHold ? withoutIdleControls(next, ownKey) : next;
}

/** A receipt for many is of use as long as one of them is there, and a deletion itself has yet to reach the others. */
function withoutIdleControls(record: GroupHistoryRecord, ownKey: string): GroupHistoryRecord {
  const { messages, controls } = record;
  const left = controls.filter(({ kind, data, messageId }) => {
    const author = (data.targetAuthor as string | undefined) ?? ownKey;
    const ids = (data.ids as readonly string[] | undefined) ?? [messageId];
    return kind === 'delete' || !ids.every(id => findGroupMessage(messages, { author, id })?.deleted);
  });
  return left.length === controls.length ? record : { ...record, controls: left };
}
