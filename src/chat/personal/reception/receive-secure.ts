/*
 * Takes messages of the secure protocol into a chat, whether from the peer or from another device
 * of the user. A message is checked, compared with what is held under its id, turned into an
 * ordinary packet and parsed. Copies from own devices then go to the archive, files to their own
 * path, and the rest through receivePacket, with a queue for reactions and locations that came too
 * early. The kind of error matters throughout: RefusedContentError becomes a final rejection at
 * the top, while other errors pass through unchanged and let the message be delivered again.
 */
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
import type { ChatCore } from '../conversation/chat-core';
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
export async function receiveSecure(chat: Conversation, message: SecureReceivedMessage): Promise<void> {
  chat.assertOpen();
  if (!isSound(message, chat)) throw new SecureChatRejectedError('Неверное защищённое сообщение.');
  // A plain error, so the message comes again when the chat can take it. Copies from own devices
  // don't depend on this.
  if (!message.own && !chat.hooks.canReceiveMessage()) throw new Error('Откройте чат для сохранения сообщения.');
  try {
    await takeIn(chat, message);
  } catch (failure) {
    throw failure instanceof RefusedContentError ? new SecureChatRejectedError(failure.message) : failure;
  }
}

/**
 * The sender has to fit the direction: the user's own key for an own copy, the peer's otherwise. A
 * time of 0 fails, and so does one ahead of the shared clock by more than the tolerance.
 */
function isSound(message: SecureReceivedMessage, { identity, peer }: ChatCore): boolean {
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

async function takeIn(chat: Conversation, message: SecureReceivedMessage): Promise<void> {
  const { id, own, payload } = message;
  const ref: HistoryRef = { id, from: own ? 'me' : 'peer' };
  // Asked before the download in packetOf, so a recording deleted here isn't fetched again. The
  // peer still gets a receipt, since the message did arrive; an own copy needs none.
  if (CHAT_MESSAGES.includes(payload.type) && (await isDeletedHere(chat, ref))) {
    if (own) return;
    await chat.receipts.confirm(id, false, true);
    return chat.hooks.processed(id);
  }
  // This also comes before the download, so a repeat from another device is refused without a
  // request.
  await assertSameSource(chat, message, ref);
  const packet = await packetOf(chat, message);
  const said = parsePacketContent(packet);
  if (said.type === 'attachment' && packet.data.secureMediaV2Open !== undefined) {
    if (own) return assertOwnVideo(chat, id, said.content.attachment);
    return chat.incomingVideos.receiveSecureMediaV2(packet, message);
  }
  const media = fileOf(packet, message, said);
  if (own) return archiveSecureOwn(chat, message, said, media);

  // For an attachment fileOf returns a descriptor or throws, so media is set here. For other
  // kinds, a false result from receivePacket leads to the queue.
  if (said.type === 'attachment') await storeFileMessage(chat, message, said.content, media!);
  else if (!(await receivePacket(chat, packet, { source: message }))) await stage(chat, packet, message);
  // What came before its message is applied now, or with the next one.
  await flushSecureControls(chat).catch(() => {});
  if (CHAT_MESSAGES.includes(said.type) || said.type === 'social') await chat.hooks.processed(id);
}

/** A message can't be changed from another device than the one that sent it. */
async function assertSameSource(
  { identity, peer, messages }: ChatCore,
  { room, senderDevice, payload }: SecureReceivedMessage,
  ref: HistoryRef,
): Promise<void> {
  // A message held without a room came outside the secure protocol and belongs to no device yet,
  // so a secure one may continue it.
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
async function packetOf(chat: ChatCore, message: SecureReceivedMessage): Promise<MessagePacket> {
  const { identity, peer, mode, server } = chat;
  const { id, own, sender, payload } = message;
  const { type, time, data } = payload as SecureReceivedMessage['payload'] & { type: MessageType };
  const packet: MessagePacket = { v: 1, id, from: sender, to: own ? peer : identity.publicKey, mode, time, type, data };
  // A short recording lies in the message itself and needs no download.
  if (type !== 'voice' || data.secureMedia === undefined) return packet;
  if (!server) throw new Error('Сервер не подключён.');
  const voice = await downloadSecureVoice(server, identity.publicKey, message, chat.historySignal());
  // The chat may have been closed while the recording was on its way.
  chat.assertOpen();
  // The descriptor has served its purpose. Left in, it would make fileOf look for an attachment,
  // which a recording doesn't have, and refuse the message.
  const { secureMedia: _, ...rest } = data;
  return { ...packet, data: { ...rest, voice } };
}

function fileOf(packet: PeerPacket, source: SecureSource, said: PacketContent): SecureMedia | undefined {
  const { secureMedia } = packet.data;
  // An attachment without a descriptor goes on and fails when it is parsed; a text with one goes
  // on and fails for lack of an attachment.
  if (said.type !== 'attachment' && secureMedia === undefined) return undefined;
  const attachment = said.type === 'attachment' || said.type === 'social' ? said.content.attachment : undefined;
  if (!attachment) throw new RefusedContentError('Неверное защищённое вложение.');
  return secureDescriptor(packet, source, attachment);
}

/** The description of a file, which must belong to this message of this device. */
function secureDescriptor(
  { id, data }: Pick<PeerPacket, 'id' | 'data'>,
  { room, senderDevice }: SecureSource,
  { bytes, digest, parts }: Attachment,
): SecureMedia {
  const media = asContent(() => parseSecureMedia(data.secureMedia));
  const isSameMessage = media.id === id && media.room === room && media.senderDevice === senderDevice;
  // The attachment states size, digest and number of parts a second time, and both statements must
  // agree.
  if (!isSameMessage || media.bytes !== bytes || media.digest !== digest || media.parts !== parts) {
    throw new RefusedContentError('Защищённый файл относится к другому сообщению.');
  }
  return media;
}

/** Puts a file into the chat at once. It is fetched after that, and only then its sender hears of it. */
async function storeFileMessage(
  chat: Conversation,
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
  // The lookup and the commit share one serial step, so that the history doesn't change between
  // them.
  const stored = await chat.serial(async () => {
    const held = findMessage(chat.messages, message);
    if (!held) await chat.commit([message]);
    // The peer began to send it before the chat was secure, and goes on here.
    else if (!held.secureRoom && isSameFile({ ...held, secureMedia }, message)) {
      // A file that is already here has no mediaDownload and isn't fetched again; one that is
      // pending or failed starts anew from the secure source.
      await chat.commit([{ ...held, ...source, ...(held.mediaDownload && { mediaDownload: 'pending' }) }]);
    } else if (!held.deleted && !isSameFile(held, message)) {
      throw new RefusedContentError('Повторное сообщение содержит другой файл.');
    }
    return findMessage(chat.messages, message);
  });
  // The download isn't awaited, so the messages behind it don't wait for a large file. A repeat of
  // a file that is already here is confirmed again instead.
  if (stored?.mediaDownload) chat.secureFiles.finishSecureAttachment(stored).catch(() => {});
  else await chat.receipts.confirm(id, stored?.readAt !== undefined, true);
}

/**
 * The whole attachment counts, its name too: the same bytes sent as b.txt instead of a.txt are
 * another file.
 */
function isSameFile(one: ChatMessage, other: ChatMessage): boolean {
  return (
    one.time === other.time &&
    sameRecord(one.attachment, other.attachment) &&
    sameRecord(one.secureMedia, other.secureMedia)
  );
}

async function stage(chat: ChatCore, packet: PeerPacket, source: SecureSource): Promise<void> {
  // Just these two kinds can wait for a message that hasn't come. For another kind, a false result
  // from receivePacket is final.
  if (packet.type !== 'reaction' && packet.type !== 'location') {
    throw new RefusedContentError('Не удалось сохранить защищённое сообщение.');
  }
  try {
    await stageSecureControl(chat, packet, source);
  } catch (failure) {
    // A failure to queue becomes a refusal, so a reaction or location that can't be kept doesn't
    // hold back the messages behind it.
    throw new RefusedContentError((failure as Error).message);
  }
}
