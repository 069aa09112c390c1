import type { UnknownRecord } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import type { GroupMessage } from '@/model/messages/message-records';
import { canLeaveNow, checkSecureChat } from '@/secure/protocol/chat/active-rule';
import type { GroupControlKind, SecureGroupControl } from '../sending/wire-records';
import type { GroupCore } from './group-core';

/** Whether messages take the secure road. With `isLocal`, for what can be kept until it is sent, no server is asked. */
export async function secureActive(chat: GroupCore, isLocal = false): Promise<boolean> {
  chat.assertOpen();
  return checkSecureChat(chat.publicKey, chat.secureTarget, isLocal);
}

/** Whether receipts can leave. While the group has yet to become secure they can't, and its server alone tells who has read. */
export function canConfirm(chat: GroupCore): Promise<boolean> {
  return canLeaveNow(chat.publicKey, chat.secureTarget);
}

/** Whether the message is a plain text for the server's archive. */
export function stagesArchiveText(
  chat: GroupCore,
  { voice, attachment }: Pick<GroupMessage, 'voice' | 'attachment'>,
): boolean {
  return chat.hub.protocol === 2 && !voice && !attachment;
}

/** A receipt, reaction or deletion for the secure road. */
export function secureControl(
  chat: GroupCore,
  kind: GroupControlKind,
  messageId: string,
  time: number,
  data: UnknownRecord,
): SecureGroupControl {
  const { hub, summary, epoch: senderEpoch } = chat;
  const id = hex(hub.random(16));
  return { format: 3, id, revision: summary.revision, senderEpoch, kind, messageId, time, data, deliveries: [] };
}
