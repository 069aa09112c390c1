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
  const name = (message: Message) => `${message.from}:${message.id}`;
  const known = new Map(stored.map(message => [name(message), message]));
  const merged = merge([stored], awaited);
  const result = merged.map(message => {
    const before = known.get(name(message));
    return before ? withProgress(message, before) : message;
  });
  // The same list tells the next merge that it has seen it before.
  return result.every((message, index) => message === merged[index]) ? merged : result;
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
