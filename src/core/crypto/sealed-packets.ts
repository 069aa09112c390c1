import { deriveBoxKey } from '@/basics/box-key';
import { isHex, isOneOf, isRecord, isTextWithin, isTime, type UnknownRecord } from '@/basics/record-checks';
import { type ConnectionMode, isMode } from '@/core/formats/connection-mode';
import { VOICE_MAX_CIPHER_HEX } from '@/core/formats/voice-message';
import type { RandomSource } from '@/platform/random';
import { secretBox } from '@/platform/secret-box';
import { decodeUtf8, encodeUtf8Briefly, hex, unhex } from './codecs';
import { type Identity, INVALID_PUBLIC_KEY, validatePublicKey } from './identity';

/** Both as lower-case hex: a nonce of 24 bytes, and the sealed bytes behind their authenticator of 16. */
export type SealedBox = { nonce: string; ciphertext: string };

/** Whether a box is sound to its last letter: lower-case hex of whole bytes, with room for the authenticator. */
export function isSoundBox(value: unknown, longestCiphertext: number): value is SealedBox {
  if (!isRecord(value) || !isHex(value.nonce, 48)) return false;
  const { ciphertext } = value;
  return (
    isTextWithin(ciphertext, 32, longestCiphertext) &&
    ciphertext.length % 2 === 0 &&
    isHex(ciphertext, ciphertext.length)
  );
}

const PACKET_TYPES = [
  'text',
  'attachment',
  'file-part',
  'voice',
  'social',
  'location',
  'receipt',
  'reaction',
  'offer',
  'answer',
  'ringing',
  'hangup',
  'missed',
  'media',
  'ice',
] as const;

export type PeerPacketType = (typeof PACKET_TYPES)[number];

/** What two devices tell each other outside the secure messaging protocol. */
export type PeerPacket = {
  v: 1;
  /** Names the message or item that the packet carries: 32 hex. */
  id: string;
  from: string;
  to: string;
  mode: ConnectionMode;
  /** The sender's clock, in milliseconds. */
  time: number;
  type: PeerPacketType;
  /** Its members depend on `type`, and nothing is known of them until a parser of that type has read them. */
  data: UnknownRecord;
};

const WRONG_CONTENT = 'Неверное содержимое конверта.';

/** Seals a packet of the own device to `packet.to`. */
export function seal(packet: PeerPacket, identity: Identity, random: RandomSource): SealedBox {
  if (packet.from !== identity.publicKey) throw new Error('Неверный отправитель.');
  const nonce = random(24);
  const key = sharedKey(identity, validatePublicKey(packet.to));
  const ciphertext = secretBox(key, nonce).encrypt(encodeUtf8Briefly(JSON.stringify(packet)));
  return { nonce: hex(nonce), ciphertext: hex(ciphertext) };
}

/** Opens a packet that `sender` sealed to the own device. */
export function open(box: SealedBox, identity: Identity, sender: string): PeerPacket {
  if (!isSealedBox(box)) throw new Error('Повреждённый конверт.');
  return parseOpenedPacket(openBox(box, identity, sender), identity, sender);
}

/** Reads back a packet that the own device sealed to `recipient`: the key of a pair is the same from both sides. */
export function openOwnShare(box: SealedBox, identity: Identity, recipient: string): PeerPacket {
  if (!isSealedBox(box)) throw new Error(WRONG_CONTENT);
  return parsePacket(openBox(box, identity, recipient), identity.publicKey, recipient);
}

/** Checks the clear text of a packet from `sender` to the own device, whoever opened it. */
export function parseOpenedPacket(text: string, identity: Identity, sender: string): PeerPacket {
  return parsePacket(text, sender, identity.publicKey);
}

function parsePacket(text: string, from: string, to: string): PeerPacket {
  const packet: unknown = JSON.parse(text);
  if (
    !isRecord(packet) ||
    packet.v !== 1 ||
    !isHex(packet.id, 32) ||
    packet.from !== from ||
    packet.to !== to ||
    !isMode(packet.mode) ||
    !isTime(packet.time) ||
    !isOneOf(packet.type, PACKET_TYPES) ||
    !isRecord(packet.data)
  ) {
    throw new Error(WRONG_CONTENT);
  }
  return packet as PeerPacket;
}

function isSealedBox(box: unknown): box is SealedBox {
  return (
    isRecord(box) &&
    typeof box.nonce === 'string' &&
    box.nonce.length === 48 &&
    typeof box.ciphertext === 'string' &&
    box.ciphertext.length <= VOICE_MAX_CIPHER_HEX
  );
}

/** The clear text of a box between the own device and `peer`, whichever of them sealed it. */
export function openBox(box: SealedBox, identity: Identity, peer: string): string {
  const ciphertext = unhex(box.ciphertext);
  const nonce = unhex(box.nonce);
  const key = sharedKey(identity, validatePublicKey(peer));
  let clear: Uint8Array;
  try {
    clear = secretBox(key, nonce).decrypt(ciphertext);
  } catch {
    throw new Error('Проверка подлинности сообщения не пройдена. Сверьте ключи.');
  }
  return decodeUtf8(clear);
}

/** Fails for a key for which nothing can be sealed: whatever goes to all contacts would reach none of them. */
export function requireSealable(identity: Identity, publicKey: string): void {
  sharedKey(identity, publicKey);
}

const MOST_SHARED_KEYS = 1024;

/** Deriving a key costs as much as sealing 40 KB. They go with the identity object they were derived for. */
const sharedKeys = new WeakMap<Identity, { secretKey: string; byPeer: Map<string, Uint8Array> }>();

function sharedKey(identity: Identity, peer: string): Uint8Array {
  let held = sharedKeys.get(identity);
  if (held?.secretKey !== identity.secretKey) {
    held = { secretKey: identity.secretKey, byPeer: new Map() };
    sharedKeys.set(identity, held);
  }
  let key = held.byPeer.get(peer);
  if (!key) {
    const secretKey = unhex(identity.secretKey);
    try {
      key = deriveBoxKey(secretKey, unhex(peer));
    } catch {
      throw new Error(INVALID_PUBLIC_KEY);
    }
    // Strangers can make the device open packets under ever new keys.
    if (held.byPeer.size >= MOST_SHARED_KEYS) held.byPeer.clear();
    held.byPeer.set(peer, key);
  }
  return key;
}
