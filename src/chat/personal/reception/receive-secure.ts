import { isHex, isIntegerWithin } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import type { Attachment } from '@/core/formats/attachment';
import { parseSecureMedia, type SecureMedia } from '@/core/formats/secure-media';
import { findSocialLetter } from '@/model/letters/letter-store';
import { CLOCK_TOLERANCE_MS } from '@/model/messages/arrival-time';
import { sameRecord } from '@/model/messages/history-lists';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { downloadSecureVoice } from '@/secure/protocol/chat/media-download';
import { SecureChatRejectedError, type SecureReceivedMessage } from '@/secure/protocol/chat/received-message';
import type { Conversation } from '../conversation/conversation';
import { isMessagePacket, type MessagePacket, type MessageType } from '../transport/packet-kinds';
import { archiveSecureOwn, assertOwnVideo } from './own-secure-copies';
import { type MessageContent, type PacketContent, parsePacketContent } from './packet-content';
import { isDeletedHere } from './receive-message';
import type { SecureSource } from './receive-packet';
import { receivePacket } from './receive-packet';
import { asContent, RefusedContentError } from './refused-content';
import { flushSecureControls, stageSecureControl } from './staged-actions';

const CHAT_MESSAGES = ['text', 'voice', 'attachment'];

/**
 * Takes a message of the secure protocol into the chat; a repeat too. What lies in the message itself fails with
 * `SecureChatRejectedError`: after any other failure it comes again, and those of all chats wait behind it.
 */
export async function receiveSecure(conversation: Conversation, message: SecureReceivedMessage): Promise<void> {
  conversation.assertOpen();
  if (!isSound(message, conversation)) throw new SecureChatRejectedError('Неверное защищённое сообщение.');
  if (!message.own && !conversation.hooks.canReceiveMessage())
    throw new Error('Откройте чат для сохранения сообщения.');
  try {
    await takeIn(conversation, message);
  } catch (failure) {
    throw failure instanceof RefusedContentError ? new SecureChatRejectedError(failure.message) : failure;
  }
}

function isSound(message: SecureReceivedMessage, { identity, peer }: Conversation): boolean {
  const { id, room, sender, senderDevice, own, payload } = message;
  return (
    isHex(id, 32) &&
    isHex(room, 64) &&
    isHex(senderDevice, 32) &&
    sender === (own ? identity.publicKey : peer) &&
    isIntegerWithin(payload.time, 1, sharedTime() + CLOCK_TOLERANCE_MS) &&
    isMessagePacket(payload)
  );
}

async function takeIn(conversation: Conversation, message: SecureReceivedMessage): Promise<void> {
  const { id, own, payload } = message;
  const ref: HistoryRef = { id, from: own ? 'me' : 'peer' };
  if (CHAT_MESSAGES.includes(payload.type) && (await isDeletedHere(conversation, ref))) {
    if (own) return;
    await conversation.receipts.confirm(id, false, true);
    return conversation.hooks.processed(id);
  }
  await assertSameSource(conversation, message, ref);
  const packet = await packetOf(conversation, message);
  const said = parsePacketContent(packet);
  if (said.type === 'attachment' && packet.data.secureMediaV2Open !== undefined) {
    if (own) return assertOwnVideo(conversation, id, said.content.attachment);
    return conversation.incomingVideos.receiveSecureMediaV2(packet, message);
  }
  const media = fileOf(packet, message, said);
  if (own) return archiveSecureOwn(conversation, message, said, media);

  if (said.type === 'attachment') await storeFileMessage(conversation, message, said.content, media!);
  else if (!(await receivePacket(conversation, packet, { source: message })))
    await stage(conversation, packet, message);
  // What came before its message is applied now, or with the next one.
  await flushSecureControls(conversation).catch(() => {});
  if (CHAT_MESSAGES.includes(said.type) || said.type === 'social') await conversation.hooks.processed(id);
}

/** A message can't be changed from another device than the one that sent it. */
async function assertSameSource(
  { identity, peer, messages }: Conversation,
  { room, senderDevice, payload }: SecureReceivedMessage,
  ref: HistoryRef,
): Promise<void> {
  const isForeign = (held: Pick<ChatMessage, 'secureRoom' | 'secureSender'> | undefined) =>
    held?.secureRoom !== undefined && (held.secureRoom !== room || held.secureSender !== senderDevice);
  if (isForeign(findMessage(messages, ref))) {
    throw new RefusedContentError('Идентификатор сообщения уже принадлежит другому устройству.');
  }
  if (payload.type !== 'social') return;
  if (isForeign(await findSocialLetter(identity, { ...ref, peer }))) {
    throw new RefusedContentError('Идентификатор конверта уже принадлежит другому устройству.');
  }
}

/** The message as an ordinary packet, a long recording in its place. */
async function packetOf(conversation: Conversation, message: SecureReceivedMessage): Promise<MessagePacket> {
  const { identity, peer, mode, server } = conversation;
  const { id, own, sender, payload } = message;
  const { type, time, data } = payload as SecureReceivedMessage['payload'] & { type: MessageType };
  const packet: MessagePacket = { v: 1, id, from: sender, to: own ? peer : identity.publicKey, mode, time, type, data };
  if (type !== 'voice' || data.secureMedia === undefined) return packet;
  if (!server) throw new Error('Сервер не подключён.');
  const voice = await downloadSecureVoice(server, identity.publicKey, message, conversation.historySignal());
  conversation.assertOpen();
  const { secureMedia: _, ...rest } = data;
  return { ...packet, data: { ...rest, voice } };
}

function fileOf(packet: PeerPacket, source: SecureSource, said: PacketContent): SecureMedia | undefined {
  const { secureMedia } = packet.data;
  if (said.type !== 'attachment' && secureMedia === undefined) return undefined;
  const attachment = said.type === 'attachment' || said.type === 'social' ? said.content.attachment : undefined;
  if (!attachment) throw new RefusedContentError('Неверное защищённое вложение.');
  return secureDescriptor(packet, source, attachment);
}

/** The description of a file, which must belong to this message of this device. */
export function secureDescriptor(
  { id, data }: Pick<PeerPacket, 'id' | 'data'>,
  { room, senderDevice }: SecureSource,
  { bytes, digest, parts }: Attachment,
): SecureMedia {
  const media = asContent(() => parseSecureMedia(data.secureMedia));
  const isSameMessage = media.id === id && media.room === room && media.senderDevice === senderDevice;
  if (!isSameMessage || media.bytes !== bytes || media.digest !== digest || media.parts !== parts) {
    throw new RefusedContentError('Защищённый файл относится к другому сообщению.');
  }
  return media;
}

/** Puts a file into the chat at once. It is fetched after that, and only then its sender hears of it. */
async function storeFileMessage(
  conversation: Conversation,
  { id, room, senderDevice, payload }: SecureReceivedMessage,
  content: MessageContent,
  secureMedia: SecureMedia,
): Promise<void> {
  const source = { secureMedia, secureRoom: room, secureSender: senderDevice };
  const message: ChatMessage = {
    id,
    from: 'peer',
    ...content,
    time: payload.time,
    receivedAt: Date.now(),
    status: 'delivered',
    ...source,
    mediaDownload: 'pending',
  };
  const stored = await conversation.serialize(async () => {
    const held = findMessage(conversation.messages, message);
    if (!held) await conversation.commit([message]);
    // The peer began to send it before the chat was secure, and goes on here.
    else if (!held.secureRoom && isSameFile({ ...held, secureMedia }, message)) {
      await conversation.commit([{ ...held, ...source, ...(held.mediaDownload && { mediaDownload: 'pending' }) }]);
    } else if (!held.deleted && !isSameFile(held, message)) {
      throw new RefusedContentError('Повторное сообщение содержит другой файл.');
    }
    return findMessage(conversation.messages, message);
  });
  if (stored?.mediaDownload) conversation.secureFiles.fetch(stored).catch(() => {});
  else await conversation.receipts.confirm(id, stored?.readAt !== undefined, true);
}

function isSameFile(one: ChatMessage, other: ChatMessage): boolean {
  return (
    one.time === other.time &&
    sameRecord(one.attachment, other.attachment) &&
    sameRecord(one.secureMedia, other.secureMedia)
  );
}

async function stage(conversation: Conversation, packet: PeerPacket, source: SecureSource): Promise<void> {
  if (packet.type !== 'reaction' && packet.type !== 'location') {
    throw new RefusedContentError('Не удалось сохранить защищённое сообщение.');
  }
  try {
    await stageSecureControl(conversation, packet, source);
  } catch (failure) {
    throw new RefusedContentError((failure as Error).message);
  }
}
