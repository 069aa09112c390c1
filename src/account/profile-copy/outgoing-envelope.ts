/*
 * Takes one waiting message from stored text to a packet in three steps, each with its own
 * failure: the shape of the box, its opening with the keys of `identity` and `peer`, then the
 * names inside it.
 */
import { isRecord, isTextWithin } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { openBox, type PeerPacket } from '@/core/crypto/sealed-packets';
import { VOICE_MAX_CIPHER_HEX } from '@/core/formats/voice-message';

/** Opens what waits to be sent to `peer` as the message `id`. Its `type` and `data` are the caller's to check. */
export function inspectOutgoingEnvelope(text: string, identity: Identity, peer: string, id: string): PeerPacket {
  const box: unknown = JSON.parse(text);
  if (!isRecord(box) || !isTextWithin(box.nonce, 48, 48) || !isTextWithin(box.ciphertext, 0, VOICE_MAX_CIPHER_HEX)) {
    throw new Error('Повреждена очередь отправки.');
  }
  const { nonce, ciphertext } = box;
  // An odd count of hex digits can't make whole bytes: "abc" is refused.
  if (/[^0-9a-f]/.test(nonce) || /[^0-9a-f]/.test(ciphertext) || ciphertext.length % 2) {
    throw new Error('Неверный формат данных.');
  }
  let clear: string;
  try {
    clear = openBox({ nonce, ciphertext }, identity, peer);
  } catch {
    throw new Error('Не удалось проверить очередь отправки.');
  }
  const packet: unknown = JSON.parse(clear);
  const isOwn = isRecord(packet) && packet.v === 1 && packet.id === id;
  // What `peer` sealed for this identity opens too, so only `from` tells a received packet from an
  // own one.
  if (!isOwn || packet.from !== identity.publicKey || packet.to !== peer) {
    throw new Error('Очередь относится к другому профилю.');
  }
  return packet as PeerPacket;
}
