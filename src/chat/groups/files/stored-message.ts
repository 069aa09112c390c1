import { findGroupMessage, mergeGroupMessages } from '@/model/messages/groups/group-merge';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import type { GroupControl } from '../conversation/history-record';

/** Whether both are the message with the same file on the server. */
export function hasSameFile(held: GroupMessage, message: GroupMessage): boolean {
  return held.remote?.wireId === message.remote?.wireId && held.attachment?.digest === message.attachment?.digest;
}

/**
 * Changes a message whose file is on its way, in its turn. `update` gets the stored one, if it is still there and still wants
 * its file; where it gives nothing, nothing is changed.
 */
export async function changeComing(
  chat: GroupCore,
  message: GroupMessage,
  update: (held: GroupMessage) => GroupMessage | undefined,
  control?: GroupControl,
): Promise<void> {
  const key = groupMessageKey(message);
  await chat.change(record => {
    const held = findGroupMessage(record.messages, message);
    const isWanted =
      held?.mediaDownload &&
      !held.deleted &&
      hasSameFile(held, message) &&
      !record.localMediaRemoved?.some(removed => groupMessageKey(removed) === key);
    const next = isWanted ? update(held) : undefined;
    if (!next) return record;
    const controls = control ? [...record.controls, control] : record.controls;
    return { ...record, messages: mergeGroupMessages(record.messages, [next]), controls };
  });
}

/** The message with its file on this device. */
export function withFile({ mediaDownload: _, ...complete }: GroupMessage): GroupMessage {
  return complete;
}
