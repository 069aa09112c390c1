import { type PeerPacket, type SealedBox, seal } from '@/core/crypto/sealed-packets';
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

const OFFLINE = 'Сначала подключите VPS. Сообщение осталось на устройстве.';

export const transmitOperations = {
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
function quietActivity(conversation: Conversation, { type, id, data }: PeerPacket): boolean {
  if (type !== 'text' || !parseExperiment(data.text)) return false;
  const { peer, messages } = conversation;
  const own = conversation.identity.publicKey;
  const entries = messages.map(message => ({ message, author: message.from === 'me' ? own : peer }));
  return quietActivityKeys(entries).has(`${own}:${id}`);
}

/** False when the chat isn't secure: then the packet may leave in the ordinary way. */
async function sendInSecureChat(
  conversation: Conversation,
  packet: PeerPacket,
  signal: AbortSignal | undefined,
): Promise<boolean> {
  const { identity, peer, secureTarget } = conversation;
  const { id, type, time, data } = packet;
  const owner = identity.publicKey;
  const isNews = isNotable(packet) && !quietActivity(conversation, packet);
  const checkpoint = await checkpointFor(conversation, packet);
  if (hasLongRecording(packet) && (await isSecureChatActive(owner, secureTarget))) {
    const described = await uploadRecording(conversation, packet, checkpoint, signal);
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
  conversation: Conversation,
  { id, data }: PeerPacket,
  checkpoint: SecureCheckpoint | undefined,
  signal: AbortSignal | undefined,
) {
  const { identity, secureTarget, server } = conversation;
  const present = checkpoint && (await prepareSecureChat(identity.publicKey, secureTarget));
  if (!present) throw new Error('Старое ожидающее вложение нужно отправить заново после проверки защиты.');
  if (!server) throw new Error(OFFLINE);
  const described = await uploadSecureVoice(server, identity, id, parseVoice(data.voice), checkpoint, present, signal);
  conversation.assertSending(signal);
  return described;
}

/** The audience for which a message was written: it is sent to no other. */
async function checkpointFor(
  { identity, peer, secureTarget, messages }: Conversation,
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

async function sendMessage(conversation: Conversation, packet: PeerPacket, signal?: AbortSignal): Promise<void> {
  const { server, peer } = conversation;
  if (!server) throw new Error(OFFLINE);
  const sealed = await sealPacket(conversation, packet, signal);
  conversation.assertSending(signal);
  const box = packet.type === 'receipt' ? sealed : await stableEnvelope(conversation, packet, sealed);
  await conversation.locations.sendWhileShared(packet, shared => {
    conversation.assertSending(signal);
    return server.send(peer, packet.id, 'message', box, {
      wake: wakeOf(packet),
      contentType: contentTypeOf(packet),
      notify: !quietActivity(conversation, packet),
      signal: shared,
    });
  });
}

async function sendSignal(conversation: Conversation, packet: PeerPacket, signal?: AbortSignal): Promise<void> {
  const { server, peer, identity } = conversation;
  if (!server) throw new Error('Сначала подключите VPS.');
  const box = await sealPacket(conversation, packet, signal);
  conversation.assertSending(signal);
  await server.send(peer, packet.id, 'signal', box, {
    wake: wakeOf(packet),
    permit: isStrictRtcPacket(packet) ? authorizeLegacyRtc(identity, peer, box) : undefined,
    callLog: packet.type === 'missed' ? { session: packet.data.session as string } : undefined,
  });
}

function sealPacket(
  { hooks, identity, historyAbort }: Conversation,
  packet: PeerPacket,
  signal: AbortSignal = historyAbort.signal,
): Promise<SealedBox> | SealedBox {
  // A recording is too long for the script thread.
  return hasRecording(packet) ? hooks.mediaSeal(packet, signal) : seal(packet, identity, randomBytes);
}
