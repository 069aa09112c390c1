/*
 * Turns an encrypted row of the archive into a control or a message for the history. The row is
 * decoded first, then held against the copy that is already here, and only if that leaves
 * something to take in is its content parsed by type. Nothing is added to the history here:
 * ingestArchive collects the results and merges them in one change. It sets aside a row that fails
 * with a GroupProtocolError and goes on with the next, while any other failure ends the whole run.
 */
import { isIntegerWithin, isRecord, isTextWithin } from '@/basics/record-checks';
import { type Attachment, attachmentLabel, parseAttachment } from '@/core/formats/attachment';
import { partCount } from '@/core/formats/attachment-limits';
import { shownName } from '@/core/formats/plain-name';
import { parseVoice, parseVoiceMetadata, type VoiceMessage } from '@/core/formats/voice-message';
import { timeInChat } from '@/model/messages/arrival-time';
import { findGroupMessage, isSentAgain } from '@/model/messages/groups/group-merge';
import { deleteGroupMessage, groupMessageOptions, parseGroupMessages } from '@/model/messages/groups/group-messages';
import { groupId, groupKey } from '@/model/messages/groups/group-record';
import { decodeGroupArchive } from '@/model/messages/groups/group-wire';
import { parseTextMessage } from '@/model/messages/message-options';
import { type GroupMessage, type GroupRemoteRef, groupMessageKey } from '@/model/messages/message-records';
import { errorText, GroupProtocolError, protocol } from '../conversation/errors';
import type { GroupCore } from '../conversation/group-core';
import type { GroupArchiveControl } from '../conversation/history-record';
import type { GroupInboxRow } from '../hub/hub-records';
import { isReactionData, isReceiptData } from './control-data';

export const VOICE_LABEL = 'Голосовое сообщение';

/** What a row of the archive says. */
export type OpenedRow =
  | { control: GroupArchiveControl }
  | {
      message: GroupMessage;
      /** The copy that was here before. */
      known?: GroupMessage | undefined;
      /** A recording that came inside the row. */
      recording?: VoiceMessage;
    };

type Packet = Awaited<ReturnType<typeof decodeGroupArchive>>['packet'];

/** Opens a row that the server keeps for this member. Nothing when it has no news. What is wrong in it is a `GroupProtocolError`. */
export async function openArchiveRow(
  chat: GroupCore,
  row: GroupInboxRow,
  live: boolean,
): Promise<OpenedRow | undefined> {
  const { hub, summary, epoch } = chat;
  const opened = decodeGroupArchive(row, hub.identity, summary.id, epoch, hub.storage.digest);
  // Whatever goes wrong in decoding is turned into a protocol error, so that one unreadable row
  // doesn't hold up those after it.
  const { packet, remote } = await opened.catch(failure => {
    throw new GroupProtocolError(errorText(failure));
  });
  if (packet.type === 'receipt' || packet.type === 'reaction') return { control: controlOf(packet, remote) };

  // An id counts only together with its author, so the sender of the row is part of the search.
  const known = findGroupMessage(chat.messages, { author: row.sender, id: packet.data.messageId as string });
  // What came through the secure protocol wins over any other copy.
  if (known?.secure || known?.secureCheckpoint) return undefined;
  if (known && isSentAgain(known, { remote })) return undefined;
  // A deleted message stays deleted: only its place at the server is taken over, and the content
  // of the row is never parsed.
  if (known?.deleted) return { message: deleteGroupMessage({ ...known, remote }), known };
  // Taken in now, the message would become 'queued', and ingestArchive would remove its waiting
  // wire while the file is still pending.
  if (known?.from === 'me' && known.status === 'pending' && remote.file?.pending) return undefined;
  return protocol(() => openContent(chat, row, packet, remote, known, live));
}

function controlOf({ id, from, time, type, data }: Packet, { seq, expiresAt }: GroupRemoteRef): GroupArchiveControl {
  const { targetAuthor, targetId, ids, stage, emoji, previewIds } = data;
  const isSound = type === 'reaction' ? isReactionData(data) : isReceiptData(data);
  if (!isSound) throw new GroupProtocolError('Повреждённое действие в общем чате.');
  // Wrong preview ids are dropped one by one, and without a list the field is left out altogether.
  const previews = Array.isArray(previewIds) ? { previewIds: previewIds.filter(groupId) } : {};
  const said = type === 'reaction' ? { targetAuthor, targetId, emoji } : { targetAuthor, ids, stage, ...previews };
  // The data is put together anew from named fields, so anything else in the packet is not stored.
  // As `secure` is not set, nameOf names this control by its seq.
  return { seq, expiresAt, id, from, time, type: type as 'receipt' | 'reaction', data: said };
}

function openContent(
  chat: GroupCore,
  row: GroupInboxRow,
  { type, time, data }: Packet,
  remote: GroupRemoteRef,
  known: GroupMessage | undefined,
  live: boolean,
): OpenedRow {
  const { sender, senderName, senderColorIndex } = row;
  const isOwn = sender === chat.publicKey;
  // An own message found at the server has been sent, hence 'queued'; one of somebody else is
  // here, hence 'delivered'.
  const message: GroupMessage = {
    ...groupMessageOptions(data),
    id: data.messageId as string,
    author: sender,
    senderEpoch: remote.senderEpoch,
    from: isOwn ? 'me' : 'peer',
    time: timeInChat(time, remote.createdAt),
    status: isOwn ? 'queued' : 'delivered',
    text: '',
    remote,
  };
  // A bad name or color is left out and doesn't cost the message. The same goes for the
  // recipients, where one wrong key drops the whole list.
  if (isTextWithin(senderName, 1, 80)) message.authorName = shownName(senderName);
  if (isIntegerWithin(senderColorIndex, 0)) message.authorColorIndex = senderColorIndex;
  if (Array.isArray(data.recipients) && data.recipients.every(groupKey)) message.recipients = data.recipients;

  let recording: VoiceMessage | undefined;
  if (type === 'text') {
    message.text = parseTextMessage(data).text;
  } else if (type === 'voice') {
    message.text = VOICE_LABEL;
    message.voice = parseVoiceMetadata(data.voice);
    const { voiceDigest } = data;
    // Without a valid digest a voice message passes only if its row is not of format 2 or has no
    // file.
    if (groupKey(voiceDigest)) message.remote = { ...remote, voiceDigest };
    else if (remote.format === 2 && remote.file) throw new Error('Повреждённое содержимое общего чата.');
    const isInline = isRecord(data.voice) && data.voice.base64 !== undefined;
    // A recording that was removed from this device is not handed on, or ingestArchive would write
    // it to storage again.
    if (isInline && !chat.removedMediaKeys.has(groupMessageKey(message))) recording = parseVoice(data.voice);
  } else if (type === 'attachment') {
    if (remote.format === 2 && !remote.file) throw new Error('Повреждённое содержимое общего чата.');
    takeAttachment(chat, message, parseAttachment(data.attachment), known, live);
  } else {
    throw new Error('Неподдерживаемое сообщение общего чата.');
  }
  checkFile(message, remote);
  // It is to be stored with all others: they must not fail because of it.
  const [sound] = parseGroupMessages([message], chat.publicKey);
  // The known copy goes along because ingestArchive tells by it whether an own message was still
  // waiting here.
  return { message: sound!, known, ...(recording && { recording }) };
}

/** Older versions don't say of a video that it is to be fetched at once, and confirmed when it is here. */
function takeAttachment(
  chat: GroupCore,
  message: GroupMessage,
  attachment: Attachment,
  known: GroupMessage | undefined,
  live: boolean,
): void {
  const held = known?.attachment;
  // Only rows from the inbox are live. The same video read from a history page gets no delivery of
  // its own making.
  const isAwaitedVideo =
    live &&
    message.from === 'peer' &&
    attachment.kind === 'video' &&
    !attachment.roundVideo &&
    !known?.deliveryReceiptSent &&
    !known?.serverDeleted &&
    !chat.removedMediaKeys.has(groupMessageKey(message));
  const isSame = held?.digest === attachment.digest && known?.remote?.wireId === message.remote?.wireId;
  // What the sender says comes first, then what the same file had here before, and last the
  // default for an awaited video.
  const delivery =
    attachment.delivery ?? (isSame ? held?.delivery : undefined) ?? (isAwaitedVideo ? { v: 1 as const } : undefined);
  // A copy without mediaDownload counts as fetched, except for an awaited video that had no
  // delivery yet: that one starts as 'pending'.
  const isHere = known && !known.mediaDownload && (held?.delivery || !isAwaitedVideo);
  message.text = attachmentLabel(attachment);
  message.attachment = delivery ? { ...attachment, delivery } : attachment;
  // A download that is already under way keeps its state; 'pending' is only for one that has none.
  if (delivery && !isHere) message.mediaDownload = known?.mediaDownload ?? 'pending';
}

/**
 * Compares the file at the server with what the encrypted content says of it. An attachment must
 * match in bytes and parts; for a voice message the parts are worked out from its bytes. Without a
 * file there is nothing to compare.
 */
function checkFile({ attachment, voice }: GroupMessage, { file }: GroupRemoteRef): void {
  if (!file) return;
  const isSound = attachment
    ? file.bytes === attachment.bytes && file.parts === attachment.parts
    : !voice || file.parts === partCount(voice.bytes);
  if (!isSound) throw new Error('Неверный размер группового файла.');
}
