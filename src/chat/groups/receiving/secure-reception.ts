/*
 * Turns a received secure message into a stored group message and hands controls on to their own
 * handler. `receiveSecure` works inside the chat's serial queue: it checks origin and source,
 * builds the content, then `store` writes the recording, the message and a delivery receipt, and
 * announces what is new. The class of an error decides what follows, so failures of the message
 * itself are kept apart from those of the network or storage.
 */
import { isHex, isIdentifier, isIntegerWithin, isTextWithin } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { attachmentLabel, parseAttachment } from '@/core/formats/attachment';
import { shownName } from '@/core/formats/plain-name';
import { parseSecureMedia } from '@/core/formats/secure-media';
import { parseVoice, parseVoiceMetadata, type VoiceMessage } from '@/core/formats/voice-message';
import { timeInChat } from '@/model/messages/arrival-time';
import { findGroupMessage, mergeGroupMessages } from '@/model/messages/groups/group-merge';
import { groupMessageOptions } from '@/model/messages/groups/group-messages';
import { groupId, groupKey } from '@/model/messages/groups/group-record';
import { parseTextMessage } from '@/model/messages/message-options';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import { downloadSecureVoice } from '@/secure/protocol/chat/media-download';
import type { SecureReceivedMessage } from '@/secure/protocol/chat/received-message';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { applyArchiveControls, unfinishedControls } from '../activity/archive-controls';
import { GroupProtocolError, protocol } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import { type GroupHistoryRecord, MOST_CONTROLS } from '../conversation/history-record';
import { groupNotificationId } from '../conversation/notification-id';
import { secureControl } from '../conversation/secure-road';
import { mediaPrefix, writeBlob } from '../sending/blob-space';
import { VOICE_LABEL } from './archive-rows';
import { receiveSecureControl } from './secure-controls';

/**
 * Takes a message of the secure protocol into the chat; a repeat too. What lies in the message itself fails with
 * `GroupProtocolError`: after any other failure it comes again, and those of all chats wait behind it.
 */
export async function receiveSecure(chat: GroupConversation, message: SecureReceivedMessage): Promise<void> {
  // A plain error on purpose: the message isn't at fault and has to come again once reception
  // resumes. Own messages pass even then.
  if (!message.own && !chat.hub.mayReceive) throw new Error('Получение сообщений приостановлено.');
  await chat.serial(async () => {
    checkOrigin(chat, message);
    const { type, data } = message.payload;
    // Controls leave here, before the rule below that data.messageId equals the message's own id.
    if (type === 'receipt' || type === 'reaction' || type === 'delete') {
      return receiveSecureControl(chat, message, type);
    }
    const known = findGroupMessage(chat.messages, { author: message.sender, id: data.messageId as string });
    if (!isContent(type) || data.messageId !== message.id) {
      throw new GroupProtocolError('Неподдерживаемое сообщение общего чата.');
    }
    // A repeat of a deleted message must not bring it back. Leaving here also spares the download
    // of its recording.
    if (known?.deleted) return;
    checkSource(known, message);
    const { content, recording } = await readContent(chat, message, known);
    await store(chat, message, content, recording, known);
  });
  chat.waitingChanges.deferSecureFlush();
}

function checkOrigin({ summary, publicKey }: GroupCore, message: SecureReceivedMessage): void {
  const { id, room, sender, senderDevice, own, payload } = message;
  const { data, time } = payload;
  // The room and the group id inside the payload must both name this chat, and `own` must agree
  // with the sender: a message from Boris marked as own is refused.
  const isSound =
    room === secureConversationId({ kind: 'group', groupId: summary.id }) &&
    isHex(id, 32) &&
    isHex(senderDevice, 32) &&
    isIdentifier(sender, 64) &&
    own === (sender === publicKey) &&
    data.groupId === summary.id &&
    groupId(data.senderEpoch) &&
    groupId(data.messageId) &&
    isIntegerWithin(time, 1);
  if (!isSound) throw new GroupProtocolError('Сообщение относится к другому общему чату.');
}

function isContent(type: string): type is 'text' | 'voice' | 'attachment' {
  return type === 'text' || type === 'voice' || type === 'attachment';
}

/** A message can't be changed from another device than the one that sent it. */
function checkSource(known: GroupMessage | undefined, { senderDevice }: SecureReceivedMessage): void {
  // A message not known yet passes both checks. A known one without a secure mark passes only if
  // it has a `secureCheckpoint`.
  if (known?.secure && known.secure.senderDevice !== senderDevice) {
    throw new GroupProtocolError('Идентификатор уже принадлежит сообщению другого устройства.');
  }
  if (known && !known.secure && !known.secureCheckpoint) {
    throw new GroupProtocolError('Идентификатор относится к старому сообщению.');
  }
}

async function readContent(chat: GroupConversation, source: SecureReceivedMessage, known: GroupMessage | undefined) {
  const { id, room, sender, senderDevice, own, published, payload } = source;
  const { type, time, data } = payload;
  // The options read from the data are spread first, so the fields below win over them. An own
  // message is queued when published and pending when not; one from a peer is delivered.
  const content: GroupMessage = {
    ...protocol(() => groupMessageOptions(data)),
    id,
    author: sender,
    senderEpoch: data.senderEpoch as string,
    ...authorOf(source),
    from: own ? 'me' : 'peer',
    time: timeInChat(time, known?.time),
    status: own ? (published ? 'queued' : 'pending') : 'delivered',
    text: '',
    recipients: recipientsOf(source),
    secure: { room, senderDevice },
    ...(!own && !chat.readOnly && { deliveryReceiptSent: true }),
  };
  let recording: VoiceMessage | undefined;
  if (type === 'attachment') {
    protocol(() => takeFile(content, data));
  } else if (type === 'text') {
    content.text = protocol(() => parseTextMessage(data).text);
    // Text has no file, so secure media is refused here even when it belongs to this very message.
    if (data.secureMedia !== undefined) throw otherFile();
  } else {
    recording = await readRecording(chat, source);
    content.text = VOICE_LABEL;
    // The message itself holds the metadata; the recording is returned apart, for `store` to write
    // as a blob.
    content.voice = parseVoiceMetadata(recording);
  }
  // Own messages must belong to the chat's present epoch. The epoch of others is taken as it
  // stands.
  if (own && data.senderEpoch !== chat.epoch) throw new GroupProtocolError('Версия общего чата изменилась.');
  return { content, recording };
}

function otherFile(): Error {
  return new GroupProtocolError('Защищённый файл относится к другому сообщению.');
}

function takeFile(content: GroupMessage, data: SecureReceivedMessage['payload']['data']): void {
  const attachment = parseAttachment(data.attachment);
  const media = parseSecureMedia(data.secureMedia);
  const { id, secure } = content;
  // Room, device and id tie the file to this message; size and digest tie it to the attachment
  // described. The content is filled in after both hold.
  const isOfMessage = media.id === id && media.room === secure?.room && media.senderDevice === secure.senderDevice;
  if (!isOfMessage || media.bytes !== attachment.bytes || media.digest !== attachment.digest) throw otherFile();
  content.text = attachmentLabel(attachment);
  content.attachment = attachment;
  content.secureMedia = media;
}

/** A long recording lies beside the message, and is fetched with it. */
async function readRecording(chat: GroupConversation, source: SecureReceivedMessage): Promise<VoiceMessage> {
  const { data } = source.payload;
  // A short recording lies in the message, so a bad one is the message's fault and goes through
  // `protocol`. The download below doesn't: a network failure must stay an ordinary error, or the
  // message would be given up.
  if (data.secureMedia === undefined) return protocol(() => parseVoice(data.voice));
  const recording = await downloadSecureVoice(chat.hub.api, chat.publicKey, source, chat.mediaController.signal);
  // The chat may have been closed while the download ran.
  chat.assertOpen();
  return recording;
}

function recipientsOf({ sender, payload }: SecureReceivedMessage): string[] {
  const { recipients, authorName, authorColorIndex } = payload.data;
  // An empty list is sound, since a group may have no one else to send to. A name may have up to
  // 80 characters: 81 are refused.
  const isSound =
    Array.isArray(recipients) &&
    recipients.every(groupKey) &&
    new Set(recipients).size === recipients.length &&
    !recipients.includes(sender) &&
    (authorName === undefined || isTextWithin(authorName, 0, 80)) &&
    (authorColorIndex === undefined || isIntegerWithin(authorColorIndex, 0));
  if (!isSound) throw new GroupProtocolError('Неверные участники сообщения.');
  return recipients;
}

function authorOf({ sender, payload }: SecureReceivedMessage): Pick<GroupMessage, 'authorName' | 'authorColorIndex'> {
  // The defaults stand in for absent fields: a missing name becomes the first 12 characters of the
  // sender's key.
  const { authorName = sender.slice(0, 12), authorColorIndex = 0 } = payload.data;
  return { authorName: shownName(authorName as string), authorColorIndex: authorColorIndex as number };
}

async function store(
  chat: GroupConversation,
  source: SecureReceivedMessage,
  content: GroupMessage,
  recording: VoiceMessage | undefined,
  known: GroupMessage | undefined,
): Promise<void> {
  const { hub, publicKey, summary } = chat;
  const { sender, id, own } = source;
  const prefix = mediaPrefix(chat, content);
  const key = groupMessageKey(content);
  // The recording is written before the record, so that a stored message doesn't point to a blob
  // that isn't there. One whose media was already removed isn't written again.
  if (recording && !chat.removedMediaKeys.has(key)) await writeBlob(chat, `${prefix}voice`, recording);

  // The earlier copy is asked, not `content`, which `readContent` has already marked as having its
  // receipt sent.
  const isDue = !own && !known?.deliveryReceiptSent && !chat.readOnly;
  const said = { targetAuthor: sender, ids: [id], stage: 'delivered' };
  const receipt = isDue && secureControl(chat, 'receipt', id, sharedTime(), said);
  const take = (record: GroupHistoryRecord): GroupHistoryRecord => {
    const stored = record.archiveControls ?? [];
    // Merging comes first, so that controls which waited for this message find it; what they then
    // finish drops out of the archive controls in the same change.
    const merged = protocol(() => mergeGroupMessages(record.messages, [content]));
    const messages = applyArchiveControls(merged, stored, publicKey);
    // A full queue may wait for days: the message is here all the same, and its author learns it when it is read.
    const hasRoom = record.controls.length < MOST_CONTROLS;
    return {
      ...record,
      messages,
      archiveControls: unfinishedControls(stored, messages, publicKey),
      controls: receipt && hasRoom ? [...record.controls, receipt] : record.controls,
    };
  };
  await chat.change(take, undefined, true);

  // Read again after the change, because a waiting deletion may have struck the message on
  // arrival. Its recording, written above, is then removed.
  const message = findGroupMessage(chat.messages, content);
  await hub.storage.processed(hub.identity, groupNotificationId(summary.id, { author: sender, id }));
  if (message?.deleted) return hub.storage.blobRemovePrefix(prefix);
  // A repeat isn't news, as `known` was found before storing. Nor is a message already read, or
  // one in a muted or read-only chat.
  const isNews = !own && !known && message && !message.readAt && !chat.muted && !chat.readOnly;
  if (isNews && !chat.isSilentActivity(message)) hub.hooks.received?.(summary, message);
}
