import { MESSAGE_STATUSES } from '@/core/formats/message-status';

/** How far a message has come, as far as a late write could turn it back. */
type Progress = {
  id: string;
  from: string;
  status: string;
  readAt?: number;
  receivedAt?: number;
  readReceiptSent?: boolean;
};

const STATUSES: readonly string[] = MESSAGE_STATUSES;

/**
 * Merges what a commit waited to write into what is stored by now, and keeps the progress that was stored meanwhile: a
 * plain merge lets the later list win. `merge` is the merge of whole histories.
 */
export function mergeAwaitedHistory<Message extends Progress>(
  stored: readonly Message[],
  awaited: readonly Message[],
  merge: (earlier: readonly (readonly Message[])[], latest: readonly Message[]) => readonly Message[],
): readonly Message[] {
  const merged = merge([stored], awaited);
  // Both mostly begin and end with the very same messages. Naming them all would cost far more than the merge.
  const added = merged.length - stored.length;
  let start = 0;
  while (start < merged.length && merged[start] === stored[start]) start++;
  let end = merged.length;
  while (end > start && end - added > start && merged[end - 1] === stored[end - 1 - added]) end--;
  const name = ({ from, id }: Message) => `${from}:${id}`;
  const known = new Map(stored.slice(start, end - added).map(message => [name(message), message]));
  const result = merged.slice(start, end).map(message => {
    const before = known.get(name(message));
    return before ? withProgress(message, before) : message;
  });
  // The same list tells the next merge that it has seen it before.
  if (result.every((message, index) => message === merged[start + index])) return merged;
  return [...merged.slice(0, start), ...result, ...merged.slice(end)];
}

function withProgress<Message extends Progress>(message: Message, before: Message): Message {
  const ahead: Partial<Progress> = {};
  if (STATUSES.indexOf(before.status) > STATUSES.indexOf(message.status)) ahead.status = before.status;
  if ((before.readAt ?? 0) > (message.readAt ?? 0)) ahead.readAt = before.readAt;
  if (before.receivedAt !== undefined && before.receivedAt < (message.receivedAt ?? Number.POSITIVE_INFINITY)) {
    ahead.receivedAt = before.receivedAt;
  }
  if (before.readReceiptSent && !message.readReceiptSent) ahead.readReceiptSent = true;
  return Object.keys(ahead).length > 0 ? { ...message, ...ahead } : message;
}
