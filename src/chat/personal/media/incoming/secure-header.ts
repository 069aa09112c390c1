/*
 * Turns the packet that opens a video in a secure chat into the journal from which its reception
 * can start, or refuses it. `openMessage` works from the outside in: the readable descriptor, then
 * the sealed control that it carries, then the card and the options beside it. Each step is held
 * against what the steps before it have established. `readSecureHeader` then adds the owner, the
 * connection and the receiving device. Nothing is stored here.
 */
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { parseAttachment } from '@/core/formats/attachment';
import { sameRecord } from '@/model/messages/history-lists';
import { assertStreamable, parseMessageOptions } from '@/model/messages/message-options';
import { mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import type { ServerClient } from '@/net/api/client/server-client';
import { readEngineStatus } from '@/secure/protocol/chat/engine-status';
import type { SecureJournal } from '../../../media/streaming/receive-journal';
import { checkpointMatches } from '../../../media/streaming/records';
import { parseMediaV2OpenControl } from '../../../media/streaming/sealed-headers';
import { parseSecureMediaV2OpenDescriptor } from '../../../media/streaming/secure-descriptor';
import { openSecureMediaV2Control } from '../../../media/streaming/secure-headers';
import type { ChatCore } from '../../conversation/chat-core';
import type { SecureSource } from '../../reception/receive-packet';
import { asContent, RefusedContentError } from '../../reception/refused-content';

/** What the message of a video in a secure chat says, with the header inside it, checked against the chat. */
export async function readSecureHeader(
  chat: ChatCore,
  { origin }: ServerClient,
  packet: PeerPacket,
  source: SecureSource,
): Promise<SecureJournal> {
  const owner = chat.identity.publicKey;
  // The content is judged before the engine is asked for its status, so a message that lies is
  // refused whatever that status is.
  const header = asContent(() => openMessage(chat, packet, source));
  const receiverDevice = (await readEngineStatus(owner))?.device?.device;
  if (!receiverDevice) throw new RefusedContentError('Устройство защищённого видео изменилось.');
  const { mode, peer } = chat;
  return { v: 1, kind: 'secure', owner, peer, mode, origin, ...header, receiverDevice };
}

function openMessage({ identity, peer }: ChatCore, { id, time, data }: PeerPacket, source: SecureSource) {
  const descriptor = parseSecureMediaV2OpenDescriptor(data.secureMediaV2Open);
  const { room, senderDevice: device, epoch, policyDigest, control } = descriptor;
  // The descriptor's id must be that of the packet, and its room and device those from which the
  // message came. Otherwise a descriptor from another chat could be repeated here.
  if (descriptor.id !== id || room !== source.room || device !== source.senderDevice) {
    throw new Error('MLS-заголовок видео относится к другой беседе.');
  }
  // The descriptor's values are the checkpoint for opening the control, so a control sealed for
  // epoch 4 fails under a descriptor that says 3.
  const audience = { room, device, epoch, policyDigest };
  const opened = openSecureMediaV2Control({ identity, peer, checkpoint: audience }, control);
  const { manifest } = parseMediaV2OpenControl(opened);
  const checkpoint = { protocol: 'secure-v3', ...audience } as const;
  // The manifest was sealed by itself, so it has to name this message, this direction and the same
  // checkpoint once more.
  const isOfThisMessage =
    manifest.id === id &&
    manifest.sender === peer &&
    manifest.recipient === identity.publicKey &&
    checkpointMatches(manifest.checkpoint, checkpoint);
  if (!isOfThisMessage) throw new Error('Ранняя карточка не совпадает с защищённым видео.');

  const attachment = parseAttachment(data.attachment);
  const { name, reservedBytes } = manifest;
  const { caption } = attachment;
  // The expected card is built from the manifest and compared whole. Only the caption comes from
  // the card itself, and an empty one is left out instead of being passed on.
  if (!sameRecord(attachment, mediaV2ProvisionalAttachment({ name, reservedBytes, ...(caption && { caption }) }))) {
    throw new Error('Ранняя карточка защищённого видео изменена.');
  }
  const options = parseMessageOptions(data, [identity.publicKey, peer]);
  // Not every message can carry a streamed video: one with a status story is refused.
  assertStreamable(options);
  return { id, time, checkpoint, manifest, attachment, options, descriptor };
}
