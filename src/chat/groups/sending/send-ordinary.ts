import { isIntegerWithin, isTime } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { mergeGroupMessages } from '@/model/messages/groups/group-merge';
import type { GroupMessage, GroupRemoteRef } from '@/model/messages/message-records';
import { statusOf } from '@/net/api/client/request-errors';
import type { ReelSendHandle } from '../../media/transfer/send-progress';
import type { GroupCore } from '../conversation/group-core';
import { uploadFile } from '../upload/upload-file';
import { assertOriginalAudience, assertWireAudience } from './audience';
import type { SendingChat } from './sending-chat';
import { submit } from './submit';
import { findOwnMessage } from './waiting-messages';
import { replaceWire } from './waiting-wires';
import { stableWire } from './wire';
import type { GroupSendReply, OrdinaryWire } from './wire-records';

/** The members are not those for whom the message was sealed. */
const CONFLICT = 409;

/** One attempt in an ordinary group. */
export async function sendOrdinary(
  chat: SendingChat,
  message: GroupMessage,
  signal: AbortSignal,
  release: () => void,
  progress: ReelSendHandle | undefined,
): Promise<void> {
  const wire = await stableWire(chat, message, signal);
  try {
    await sendOnce(chat, message, wire, signal, release, progress);
  } catch (failure) {
    chat.assertSending(signal);
    if (statusOf(failure) !== CONFLICT) throw failure;
    const rebuilt = await rebuildWire(chat, message, wire, signal);
    await sendOnce(chat, message, rebuilt, signal, release, progress);
  }
}

async function sendOnce(
  chat: SendingChat,
  message: GroupMessage,
  wire: OrdinaryWire,
  signal: AbortSignal,
  release: () => void,
  progress: ReelSendHandle | undefined,
): Promise<void> {
  chat.assertSending(signal);
  assertWireAudience(chat, message, wire);
  await uploadFile(chat, wire, message, signal, release, progress);
  chat.assertSending(signal);
  progress?.publishing();
  const reply = await submit(chat, wire, message.attachment, signal);
  chat.assertSending(signal);
  await keepSent(chat, message, wire, reply, signal);

  if (reply.rejected) chat.say('Не все участники смогли проверить сообщение.');
  else chat.takeBackUntil(message.time);
  if (reply.rejected || reply.canceled) progress?.fail();
  else progress?.finish();
  if (wire.format !== 2) return;
  if (wire.kind === 'text' && !wire.file) release();
  // The message is sent. What can't be removed now goes at the next start.
  await chat.sentWires.remove(wire).catch(() => {});
}

async function keepSent(
  chat: SendingChat,
  message: GroupMessage,
  wire: OrdinaryWire,
  reply: GroupSendReply,
  signal: AbortSignal,
): Promise<void> {
  // Nobody waits for those who are only invited.
  const others = new Set(chat.summary.members.map(({ publicKey }) => publicKey).filter(key => key !== chat.publicKey));
  const recipients = wire.deliveries.map(({ recipient }) => recipient).filter(key => others.has(key));
  const remote = wire.format === 2 ? { remote: remoteOf(chat, wire, reply) } : {};
  await chat.serial(async () => {
    chat.assertSending(signal);
    const known = findOwnMessage(chat, message.id);
    // Who cleared the history meanwhile doesn't want it back.
    if (!known) return;
    const isDelivered = reply.delivered || recipients.every(key => known.deliveredTo?.includes(key));
    const status = isDelivered ? 'delivered' : 'queued';
    const next = {
      ...{ ...known, status, recipients, ...remote },
      ...(known.retryBlocked && { retryBlocked: false }),
      // For whom it may be sent matters no more, and takes more room than all the rest.
      recipientEpochs: undefined,
    } as GroupMessage;
    const { sentWires } = chat;
    const isKept = wire.format === 2;
    const sentOutbox = isKept ? [...sentWires.ids, message.id] : sentWires.ids;
    await chat.change(
      record => ({ ...record, messages: mergeGroupMessages(record.messages, [next]), sentOutbox }),
      () => {
        if (isKept) sentWires.add(message.id);
      },
    );
  });
}

/** Where the server keeps the message. */
function remoteOf(
  { publicKey, epoch, summary }: GroupCore,
  { id: wireId, revision, senderEpoch, payloadKey, file, data }: Extract<OrdinaryWire, { format: 2 }>,
  { seq, createdAt, expiresAt }: GroupSendReply,
): GroupRemoteRef {
  if (!isIntegerWithin(seq, 1) || !isTime(createdAt) || !isTime(expiresAt)) throw wrongReply();
  const { voiceDigest } = data;
  return {
    format: 2,
    ...{ seq, groupId: summary.id, wireId, revision },
    ...{ sender: publicKey, senderEpoch, recipient: publicKey, recipientEpoch: epoch },
    ...{ payloadKey, createdAt, expiresAt },
    ...(file && { file }),
    ...(typeof voiceDigest === 'string' && { voiceDigest }),
  };
}

/** Seals the message anew for the members of now, if all of them were there when it was written. */
async function rebuildWire(
  chat: GroupCore,
  message: GroupMessage,
  refused: OrdinaryWire,
  signal: AbortSignal,
): Promise<OrdinaryWire> {
  const { kind, messageId, time, data, notify } = refused;
  await chat.hub.syncGroups();
  chat.assertSending(signal);
  assertOriginalAudience(chat, message, refused);
  const fresh = (await chat.packetWire(kind, messageId, time, data, message.recipientEpochs)) as OrdinaryWire;
  if (notify === false) fresh.notify = notify;
  if (refused.format === 2 && fresh.format === 2 && refused.file) fresh.file = refused.file;
  return replaceWire(chat, refused, fresh);
}
