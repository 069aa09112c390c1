import { MESSAGE_STATUSES } from '@/core/formats/message-status';

/** How far a message has come, as far as a late write could turn it back. */
type Progress = {
  status: string;
  readAt?: number;
  receivedAt?: number;
  readReceiptSent?: boolean;
};

const STATUSES: readonly string[] = MESSAGE_STATUSES;

/** `message` as it is to be stored in place of `before`. The same object when that has come no further. */
export function withProgress<Message extends Progress>(message: Message, before: Message): Message {
  const ahead: Partial<Progress> = {};
  if (STATUSES.indexOf(before.status) > STATUSES.indexOf(message.status)) ahead.status = before.status;
  if ((before.readAt ?? 0) > (message.readAt ?? 0)) ahead.readAt = before.readAt;
  if (before.receivedAt !== undefined && before.receivedAt < (message.receivedAt ?? Number.POSITIVE_INFINITY)) {
    ahead.receivedAt = before.receivedAt;
  }
  if (before.readReceiptSent && !message.readReceiptSent) ahead.readReceiptSent = true;
  return Object.keys(ahead).length > 0 ? { ...message, ...ahead } : message;
}
