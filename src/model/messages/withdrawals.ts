import { isHex, isRecord } from '@/basics/record-checks';
import type { ChatMessage } from './message-records';
import { awaitsPersonalDelivery } from './tombstones';

/** Takes an own message back from the server. `room` and `device`, always both, when it went through the secure protocol. */
export type PendingWithdrawal = { v: 1; id: string; room?: string; device?: string };

/** The withdrawal that deleting this message calls for, or nothing when the server no longer holds it. */
export function pendingMessageWithdrawal(message: ChatMessage | undefined): PendingWithdrawal | undefined {
  if (!message || !awaitsPersonalDelivery(message)) return undefined;
  const room = message.secureRoom ?? message.secureCheckpoint?.room;
  const device = message.secureSender ?? message.secureCheckpoint?.device;
  return { v: 1, id: message.id, ...(room && device ? { room, device } : {}) };
}

/** Of messages that are deleted here alone, the own files that the server has only in part: the rest would never come. */
export function unfinishedFileWithdrawals(messages: readonly ChatMessage[]): PendingWithdrawal[] {
  const unfinished = messages.filter(({ status, attachment }) => status === 'pending' && attachment);
  return unfinished.flatMap(message => pendingMessageWithdrawal(message) ?? []);
}

/** Gives back `value` itself when it withdraws the message `id`. */
export function parsePendingWithdrawal(value: unknown, id: string): PendingWithdrawal {
  const isSecure = isRecord(value) && (value.room !== undefined || value.device !== undefined);
  if (
    !isRecord(value) ||
    value.v !== 1 ||
    value.id !== id ||
    !isHex(id, 32) ||
    (isSecure && !(isHex(value.room, 64) && isHex(value.device, 32)))
  ) {
    throw new Error('Повреждена команда отмены отправки.');
  }
  return value as PendingWithdrawal;
}
