import { videoUploadMetadata } from '@/core/formats/attachment-limits';
import { VOICE_INLINE_MAX_BYTES } from '@/core/formats/voice-message';
import { groupMessageOptions } from '@/model/messages/groups/group-messages';
import type { GroupMessage } from '@/model/messages/message-records';
import { uploadSecureFile, uploadSecureVoice } from '@/secure/protocol/chat/media-upload';
import { prepareSecureChat, sendSecureChat } from '@/secure/protocol/chat/sending';
import type { ReelSendHandle } from '../../media/transfer/send-progress';
import type { GroupCore } from '../conversation/group-core';
import { assertOriginalAudience } from './audience';
import type { SendingChat } from './sending-chat';
import { findOwnMessage, isWaiting } from './waiting-messages';
import { waitingWireKey } from './waiting-wires';

const NOT_SECURED = 'Старое сообщение сохранено. Отправьте его заново после проверки защиты чата.';
const UNAVAILABLE = 'Защита общего чата недоступна.';

/** One attempt in a secure group. What becomes of the message then, the secure protocol tells. */
export async function transmitSecure(
  chat: SendingChat,
  message: GroupMessage,
  signal: AbortSignal,
  progress?: ReelSendHandle,
): Promise<void> {
  if (!isWaiting(message)) return;
  chat.assertSending(signal);
  const { hub, publicKey, secureTarget } = chat;
  const { id, time, secureCheckpoint } = message;
  if (!secureCheckpoint) throw new Error(NOT_SECURED);
  await hub.assertSecureAudience(chat.summary, secureCheckpoint);
  chat.assertSending(signal);
  // It was sealed for an ordinary group before: whoever read it there must not get it twice.
  if ((await hub.storage.blobGet(waitingWireKey(chat, id))) !== null) throw new Error(NOT_SECURED);
  assertOriginalAudience(chat, message);

  const { type, content } = await contentOf(chat, message, signal, progress);
  chat.assertSending(signal);
  assertOriginalAudience(chat, message);
  progress?.publishing();
  const data = { ...groupMessageOptions(message), ...headOf(chat, message), ...content };
  const isNotable = !chat.isSilentActivity(message);
  const isSent = await sendSecureChat(publicKey, secureTarget, id, { type, time, data }, isNotable, secureCheckpoint);
  if (!isSent) throw new Error(UNAVAILABLE);
  chat.assertSending(signal);
  await chat.serial(async () => {
    const sent = findOwnMessage(chat, id);
    if (sent && isWaiting(sent)) await chat.commit([{ ...sent, status: 'queued' }]);
  });
  chat.takeBackUntil(time);
}

function headOf({ summary, publicKey }: GroupCore, message: GroupMessage) {
  const own = summary.members.find(member => member.publicKey === publicKey);
  const { id: messageId, senderEpoch, recipients = [] } = message;
  const { authorName = own?.name, authorColorIndex = own?.colorIndex } = message;
  return { groupId: summary.id, messageId, senderEpoch, authorName, authorColorIndex, recipients };
}

/** A file, and a recording that is too long for a message, are uploaded first. */
async function contentOf(
  chat: SendingChat,
  message: GroupMessage,
  signal: AbortSignal,
  progress: ReelSendHandle | undefined,
) {
  const { text, attachment, voice } = message;
  if (attachment) {
    const secureMedia = message.secureMedia ?? (await uploadFile(chat, message, signal, progress));
    progress?.update(attachment.bytes);
    return { type: 'attachment', content: { attachment, secureMedia } };
  }
  if (!voice) return { type: 'text', content: { text } };
  const recording = await chat.openedFiles.voiceData(message, signal);
  chat.assertSending(signal);
  if (recording.bytes <= VOICE_INLINE_MAX_BYTES) return { type: 'voice', content: { voice: recording } };
  const { api, identity } = chat.hub;
  const { pinned, present } = await audienceOf(chat, message);
  return {
    type: 'voice',
    content: await uploadSecureVoice(api, identity, message.id, recording, pinned, present, signal),
  };
}

async function uploadFile(
  chat: SendingChat,
  message: GroupMessage,
  signal: AbortSignal,
  progress: ReelSendHandle | undefined,
) {
  const { bytes, meta } = await chat.openedFiles.attachmentData(message, signal);
  chat.assertSending(signal);
  const { api, identity } = chat.hub;
  const { pinned, present } = await audienceOf(chat, message);
  const media = await uploadSecureFile(api, identity, message.id, bytes, pinned, present, {
    ...videoUploadMetadata(meta.kind, meta.roundVideo),
    acknowledged: count => progress?.update(count),
    signal,
  });
  chat.assertSending(signal);
  // Kept with the message: another attempt has nothing to upload.
  await chat.serial(async () => {
    const known = findOwnMessage(chat, message.id);
    const secure = { room: media.room, senderDevice: media.senderDevice };
    if (known && isWaiting(known)) await chat.commit([{ ...known, secure, secureMedia: media }]);
  });
  return media;
}

async function audienceOf({ publicKey, secureTarget }: GroupCore, { secureCheckpoint }: GroupMessage) {
  const present = await prepareSecureChat(publicKey, secureTarget);
  if (!present || !secureCheckpoint) throw new Error(UNAVAILABLE);
  return { pinned: secureCheckpoint, present };
}
