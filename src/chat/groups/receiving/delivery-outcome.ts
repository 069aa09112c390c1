import { findGroupMessage, mergeGroupMessages } from '@/model/messages/groups/group-merge';
import type { GroupMessage } from '@/model/messages/message-records';
import type { SecureDeliveryFailure } from '@/secure/protocol/chat/received-message';
import { withoutControls } from '../changes/waiting-changes';
import { GroupProtocolError } from '../conversation/errors';
import type { GroupCore } from '../conversation/group-core';
import type { GroupHistoryRecord } from '../conversation/history-record';

/** The relay has taken an own message or control. `guard` fails once that is no concern of this chat any more. */
export async function publishedSecure(chat: GroupCore, id: string, guard: () => void): Promise<void> {
  const publish = (record: GroupHistoryRecord) => {
    guard();
    const controls = withoutControls(record.controls, new Set([id]));
    const message = ownMessage(record, chat.publicKey, id);
    if (message?.secureFailure) {
      throw new GroupProtocolError('Противоречивое подтверждение доставки. Сообщение сохранено.');
    }
    const isWaiting = message?.status === 'pending' && (message.secure || message.secureCheckpoint);
    if (!isWaiting) return { ...record, controls };
    const status = message.recipients?.length === 0 ? 'delivered' : 'queued';
    return { ...record, controls, messages: mergeGroupMessages(record.messages, [{ ...message, status }]) };
  };
  await chat.serial(() => chat.change(publish));
}

/** An own message will never be delivered. */
export async function failedSecure(chat: GroupCore, failure: SecureDeliveryFailure, guard: () => void): Promise<void> {
  const { id, room, device, reason } = failure;
  const fail = (record: GroupHistoryRecord) => {
    guard();
    const message = ownMessage(record, chat.publicKey, id);
    if (!message) return record;
    const { secure, status, readAt, secureFailure } = message;
    if (secure?.room !== room || secure.senderDevice !== device) {
      throw new GroupProtocolError('Источник неотправленного сообщения изменился.');
    }
    if (status !== 'pending' || readAt) {
      throw new GroupProtocolError('Доставленное сообщение нельзя пометить неотправленным.');
    }
    if (secureFailure && secureFailure !== reason) {
      throw new GroupProtocolError('Статус неотправленного сообщения изменился.');
    }
    const failed = { ...message, secureFailure: reason, retryBlocked: true };
    return { ...record, messages: mergeGroupMessages(record.messages, [failed]) };
  };
  await chat.serial(() => chat.change(fail));
}

function ownMessage({ messages }: GroupHistoryRecord, author: string, id: string): GroupMessage | undefined {
  const message = findGroupMessage(messages, { author, id });
  return message?.deleted ? undefined : message;
}
