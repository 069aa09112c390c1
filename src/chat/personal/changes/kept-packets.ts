import { hex } from '@/core/crypto/codecs';
import { type PeerPacket, type SealedBox, seal } from '@/core/crypto/sealed-packets';
import { randomBytes } from '@/platform/random';
import type { ChatCore } from '../conversation/chat-core';
import type { Road } from '../conversation/secure-road';

/** A packet that is stored until it is sent, and is the same at every attempt: sealed already, except in a secure chat. */
export type KeptPacket = { packetId: string } & (
  | { envelope: SealedBox; securePacket?: undefined }
  | { securePacket: PeerPacket; envelope?: undefined }
);

/** Makes the packet that asks the peer for a deletion. */
export function keepDeletion(chat: ChatCore, road: Road, deletion: PeerPacket['data']): KeptPacket {
  const packetId = hex(randomBytes(16));
  const packet = chat.packet('receipt', { messageId: packetId, ...deletion }, packetId);
  return road === 'secure'
    ? { packetId, securePacket: packet }
    : { packetId, envelope: seal(packet, chat.identity, randomBytes) };
}

export async function sendKept(chat: ChatCore, { packetId, securePacket, envelope }: KeptPacket): Promise<void> {
  if (securePacket) await chat.transmit(securePacket);
  else await chat.server!.send(chat.peer, packetId, 'message', envelope);
}
