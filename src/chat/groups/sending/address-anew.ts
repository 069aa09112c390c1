/*
 * Gives waiting messages a new audience, the present members, after the group has changed. It
 * first removes the sealed wires, then rewrites the stored messages in one serial change, and at
 * last clears the errors and pauses that held them back. If an earlier step fails, those errors
 * and pauses stay.
 */
import { findGroupMessage, mergeGroupMessages } from '@/model/messages/groups/group-merge';
import type { GroupMessage } from '@/model/messages/message-records';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import type { GroupHistoryRecord } from '../conversation/history-record';
import { audienceOf } from './audience';
import type { SendingChat } from './sending-chat';
import { isWaiting, writtenForOthers } from './waiting-messages';
import { removeWaitingWire } from './waiting-wires';

/** The user wants the members of now to have what was refused. Asked about one message, they have answered for all such. */
export async function addressAnew(chat: SendingChat, message: GroupMessage): Promise<void> {
  const forOthers = writtenForOthers(chat);
  // A message that isn't among those written for others is handled alone.
  const asked = forOthers.includes(message) ? forOthers : [message];
  // What was sealed for those of then is not sent again.
  for (const one of asked) await removeWaitingWire(chat, one);
  // One secure message is enough to need a new checkpoint, and all secure ones then share it.
  const isSecure = asked.some(one => one.secureCheckpoint);
  const secureCheckpoint = isSecure ? await prepareSecureChat(chat.publicKey, chat.secureTarget) : undefined;
  const audience = { ...audienceOf(chat.summary, chat.publicKey), retryBlocked: false };
  // Adds nothing to a message without a checkpoint. For the others the old `secureMedia` is
  // dropped along with the old checkpoint.
  const secured = (one: GroupMessage) => one.secureCheckpoint && { secureCheckpoint, secureMedia: undefined };
  const anew = (record: GroupHistoryRecord) => {
    // Looked up again in the record being changed: a message that has vanished or no longer waits
    // by then is left as it is.
    const waiting = asked.flatMap(one => findGroupMessage(record.messages, one) ?? []).filter(isWaiting);
    const messages = mergeGroupMessages(
      record.messages,
      waiting.map(one => ({ ...one, ...audience, ...secured(one) }) as GroupMessage),
    );
    return { ...record, messages };
  };
  await chat.serial(() => chat.change(anew));
  for (const { id } of asked) {
    chat.departures.errors.delete(id);
    chat.departures.pauses.delete(id);
  }
}
