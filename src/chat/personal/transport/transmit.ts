import { sharedTime } from '@/basics/shared-time';
import { hex } from '@/core/crypto/codecs';
import { type PeerPacket, type PeerPacketType, type SealedBox, seal } from '@/core/crypto/sealed-packets';
import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { parseVoice } from '@/core/formats/voice-message';
import { parseExperiment } from '@/model/activities/experiment/packet';
import { quietActivityKeys } from '@/model/activities/quiet-activities';
import { findSocialLetter } from '@/model/letters/letter-store';
import { findMessage } from '@/model/messages/history-merge';
import { isStrictRtcPacket } from '@/net/api/fence/call-signal';
import { authorizeLegacyRtc } from '@/net/api/fence/call-signal-permit';
import { assertLegacyWrite } from '@/net/api/fence/legacy-write-fence';
import { randomBytes } from '@/platform/random';
import { isSecureChatActive } from '@/secure/protocol/chat/active-rule';
import { uploadSecureVoice } from '@/secure/protocol/chat/media-upload';
import { prepareSecureChat, sendSecureChat } from '@/secure/protocol/chat/sending';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import {
  contentTypeOf,
  hasLongRecording,
  hasRecording,
  isMessagePacket,
  isNotable,
  isReadReceipt,
  isStageableText,
  wakeOf,
} from './packet-kinds';
import { stableEnvelope } from './stable-envelope';

type SharingChat = ChatCore & Pick<Conversation, 'locations'>;

const OFFLINE = 'Сначала подключите VPS. Сообщение осталось на устройстве.';

export const transmitOperations = {
  /** A packet to the peer, of this moment. */
  packet(
    this: Conversation,
    type: PeerPacketType,
    data: PeerPacket['data'],
    id: string = hex(randomBytes(16)),
  ): PeerPacket {
    return { v: 1, id, from: this.identity.publicKey, to: this.peer, mode: this.mode, time: sharedTime(), type, data };
  },

  /**
   * Sends one packet of this chat: resolves when the server has it, or when it isn't to leave any more. `signal` is that of
   * the job that sends it.
   */
  async transmit(this: Conversation, packet: PeerPacket, signal?: AbortSignal): Promise<void> {
    this.assertSending(signal);
    const { from, to, mode } = packet;
    if (from !== this.identity.publicKey || to !== this.peer || mode !== this.mode) {
      throw new Error('Неверный контекст отправки.');
    }
    if (!isStrictRtcPacket(packet)) {
      // Here and not with the request alone: a secure chat has a client of its own.
      await this.hooks.mayAsk();
      this.assertSending(signal);
      if (!(await this.locations.locationPacketAllowed(packet))) return;
      const isSent = await sendInSecureChat(this, packet, signal);
      this.assertSending(signal);
      if (isSent) return;
    }
    if (isMessagePacket(packet)) await sendMessage(this, packet, signal);
    else await sendSignal(this, packet, signal);
  },
};

/** A step that only moves an activity on: nobody is to be told of it. */
function quietActivity(chat: ChatCore, { type, id, data }: PeerPacket): boolean {
  if (type !== 'text' || !parseExperiment(data.text)) return false;
  const { peer, messages } = chat;
  const own = chat.identity.publicKey;
  const entries = messages.map(message => ({ message, author: message.from === 'me' ? own : peer }));
  return quietActivityKeys(entries).has(`${own}:${id}`);
}

/** False when the chat isn't secure: then the packet may leave in the ordinary way. */
async function sendInSecureChat(chat: ChatCore, packet: PeerPacket, signal: AbortSignal | undefined): Promise<boolean> {
  const { identity, peer, secureTarget } = chat;
  const { id, type, time, data } = packet;
  const owner = identity.publicKey;
  const isNews = isNotable(packet) && !quietActivity(chat, packet);
  const checkpoint = await checkpointFor(chat, packet);
  if (hasLongRecording(packet) && (await isSecureChatActive(owner, secureTarget))) {
    const described = await uploadRecording(chat, packet, checkpoint, signal);
    const message = { type, time, data: { ...data, ...described } };
    if (await sendSecureChat(owner, secureTarget, id, message, isNews, checkpoint)) return true;
    throw new Error('Защита чата изменилась. Файл не отправлен.');
  }
  const isKeptHere = isStageableText(packet) || isReadReceipt(packet);
  const isSent = await sendSecureChat(owner, secureTarget, id, { type, time, data }, isNews, checkpoint, isKeptHere);
  if (!isSent && type !== 'text' && !(type === 'receipt' && data.status === 'read')) {
    await assertLegacyWrite(identity.publicKey, { kind: 'peer', peer });
  }
  return isSent;
}

async function uploadRecording(
  chat: ChatCore,
  { id, data }: PeerPacket,
  checkpoint: SecureCheckpoint | undefined,
  signal: AbortSignal | undefined,
) {
  const { identity, secureTarget, server } = chat;
  const present = checkpoint && (await prepareSecureChat(identity.publicKey, secureTarget));
  if (!present) throw new Error('Старое ожидающее вложение нужно отправить заново после проверки защиты.');
  if (!server) throw new Error(OFFLINE);
  const described = await uploadSecureVoice(server, identity, id, parseVoice(data.voice), checkpoint, present, signal);
  chat.assertSending(signal);
  return described;
}

/** The audience for which a message was written: it is sent to no other. */
async function checkpointFor(
  { identity, peer, secureTarget, messages }: ChatCore,
  { id, type, data }: PeerPacket,
): Promise<SecureCheckpoint | undefined> {
  switch (type) {
    case 'text':
    case 'voice':
    case 'attachment':
      return findMessage(messages, { id, from: 'me' })?.secureCheckpoint;
    case 'location':
      // Whoever is there now must hear of a stop. Its message may be deleted, and have no audience any more.
      if (data.stop) return prepareSecureChat(identity.publicKey, secureTarget);
      return findMessage(messages, { id: String(data.messageId), from: 'me' })?.secureCheckpoint;
    case 'social':
      return (await findSocialLetter(identity, { peer, from: 'me', id }))?.secureCheckpoint;
    default:
      return undefined;
  }
}

async function sendMessage(chat: SharingChat, packet: PeerPacket, signal?: AbortSignal): Promise<void> {
  const { server, peer } = chat;
  if (!server) throw new Error(OFFLINE);
  const sealed = await sealPacket(chat, packet, signal);
  chat.assertSending(signal);
  const box = packet.type === 'receipt' ? sealed : await stableEnvelope(chat, packet, sealed);
  await chat.locations.sendWhileShared(packet, shared => {
    chat.assertSending(signal);
    return server.send(peer, packet.id, 'message', box, {
      wake: wakeOf(packet),
      contentType: contentTypeOf(packet),
      notify: !quietActivity(chat, packet),
      signal: shared,
    });
  });
}

async function sendSignal(chat: ChatCore, packet: PeerPacket, signal?: AbortSignal): Promise<void> {
  const { server, peer, identity } = chat;
  if (!server) throw new Error('Сначала подключите VPS.');
  const box = await sealPacket(chat, packet, signal);
  chat.assertSending(signal);
  await server.send(peer, packet.id, 'signal', box, {
    wake: wakeOf(packet),
    permit: isStrictRtcPacket(packet) ? authorizeLegacyRtc(identity, peer, box) : undefined,
    callLog: packet.type === 'missed' ? { session: packet.data.session as string } : undefined,
  });
}

function sealPacket(
  chat: ChatCore,
  packet: PeerPacket,
  signal: AbortSignal = chat.historySignal(),
): Promise<SealedBox> | SealedBox {
  // A recording is too long for the script thread.
  return hasRecording(packet) ? chat.hooks.mediaSeal(packet, signal) : seal(packet, chat.identity, randomBytes);
}
