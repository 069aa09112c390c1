import type { PeerPacket, SealedBox } from '@/core/crypto/sealed-packets';
import { isStrictRtcPacket } from '@/net/api/fence/call-signal';
import { assertLegacyWrite } from '@/net/api/fence/legacy-write-fence';
import { pairMediaV2OpenControl } from '../../media/streaming/sealed-headers';
import { receiveCallSignal } from '../calls/call-signals';
import type { Conversation } from '../conversation/conversation';
import { isMessagePacket } from '../transport/packet-kinds';
import { parsePacketContent } from './packet-content';
import { isPastReaction, receiveLocation, receiveReaction } from './receive-changes';
import { receiveEnvelope } from './receive-envelope';
import { receiveMessage } from './receive-message';
import { receiveReceipt } from './receive-receipt';

/** The secure room and the sending device that a message came from. */
export type SecureSource = { room: string; senderDevice: string };

export type ReceptionOptions = {
  /** Set for a message of the secure protocol. */
  source?: SecureSource;
  /** The caller tells the sender of a new chat message by itself, once the server has heard. */
  skipChatReceipt?: boolean;
  /** The caller has passed the fence for ordinary messages. */
  fencePassed?: boolean;
  /** As it came from the server. */
  envelope?: SealedBox;
};

/**
 * Applies an opened packet of the peer. True when it has been dealt with, and the server may forget it; false when it
 * is to come again later. After a failure it comes again too, and finds what is stored of it already.
 */
export async function receivePacket(
  chat: Conversation,
  packet: PeerPacket,
  options: ReceptionOptions = {},
): Promise<boolean> {
  if (chat.closed) return false;
  const { source, fencePassed } = options;
  if (!source && !fencePassed && !isStrictRtcPacket(packet)) {
    await assertLegacyWrite(chat.identity.publicKey, { kind: 'peer', peer: chat.peer });
  }
  if (packet.mode !== chat.mode) {
    chat.hooks.error('Собеседнику нужно обновить «RUVI»: теперь связь работает только через личный сервер.');
    return false;
  }
  // A signal is read only when it still matters.
  if (!isMessagePacket(packet)) return receiveCallSignal(chat.calls, packet);

  if (!source && pairMediaV2OpenControl(packet)) {
    if (!options.envelope) throw new Error('Сервер не вернул заголовок потокового видео.');
    return chat.incomingVideos.receivePairMediaV2Open(packet, options.envelope);
  }
  const { type, content } = parsePacketContent(packet);
  switch (type) {
    case 'text':
    case 'voice':
    case 'attachment':
      return receiveMessage(chat, packet, content, options);
    case 'social':
      return receiveEnvelope(chat, packet, content, source);
    case 'location':
      return receiveLocation(chat, content);
    case 'reaction':
      // In a secure chat, also what was written on another own device still comes.
      return (await receiveReaction(chat, packet, content)) || (!source && isPastReaction(chat, packet, content));
    case 'receipt':
      await receiveReceipt(chat, content);
  }
  return true;
}
