import { isHex, isIdentifier, isIntegerWithin, isRecord, isTime, type UnknownRecord } from '@/basics/record-checks';
import { decodeUtf8, encodeUtf8, hex, unhex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { open, openOwnShare, type PeerPacket, type SealedBox, seal } from '@/core/crypto/sealed-packets';
import type { RandomSource } from '@/platform/random';
import { secretBox } from '@/platform/secret-box';
import type { GroupRemoteRef } from '../message-records';
import { type GroupMember, groupId, groupKey } from './group-record';

export type GroupWireKind = 'text' | 'voice' | 'attachment' | 'receipt' | 'reaction';

/** SHA-256 as lower-case hex. */
export type Digest = (bytes: Uint8Array) => Promise<string>;

/** The key of the payload, sealed for one member. `epoch` stays on this device. */
export type GroupCapsule = SealedBox & { recipient: string; epoch: string };

/** A message as it is staged and sent: its content sealed once, and a capsule for each recipient. `payloadKey` and `data` are for this device only. */
export type GroupWire = {
  format: 2;
  id: string;
  revision: number;
  senderEpoch: string;
  kind: GroupWireKind;
  messageId: string;
  time: number;
  data: UnknownRecord;
  payload: SealedBox;
  payloadKey: string;
  deliveries: GroupCapsule[];
  file?: { bytes: number; parts: number };
  notify?: false;
};

export type GroupWireRequest = {
  groupId: string;
  revision: number;
  /** The own membership. */
  epoch: string;
  kind: GroupWireKind;
  messageId: string;
  time: number;
  data: UnknownRecord;
  members: readonly Pick<GroupMember, 'publicKey' | 'epoch'>[];
  /** They can read it once they join. Until then nobody waits for them to have got it. */
  invited?: readonly Pick<GroupMember, 'publicKey' | 'epoch'>[];
  /** The wire id and key under which parts of a streaming video were sealed before. */
  videoReservation?: { id: string; key: string };
};

/** A row of the server's archive as it came. Nothing in it is trusted before it was held against what was sealed. */
export type GroupArchiveRow = UnknownRecord;

const PAYLOAD_LIMIT = 1_400_000;
const DAMAGED_PAYLOAD = 'Повреждённое содержимое общего чата.';

export function sealGroupPayload(value: unknown, payloadKey: string, random: RandomSource): SealedBox {
  const nonce = random(24);
  const ciphertext = secretBox(unhex(payloadKey), nonce).encrypt(encodeUtf8(JSON.stringify(value)));
  return { nonce: hex(nonce), ciphertext: hex(ciphertext) };
}

/** The value as it was sealed. Its shape is the caller's to check. */
export function openGroupPayload(sealed: unknown, payloadKey: string): unknown {
  const { nonce, ciphertext } = boxOf(sealed);
  const cipher = secretBox(unhex(payloadKey), unhex(nonce));
  const bytes = unhex(ciphertext);
  let clear: Uint8Array;
  try {
    clear = cipher.decrypt(bytes);
  } catch {
    throw new Error('Проверка подлинности сообщения не пройдена. Сверьте ключи.');
  }
  return JSON.parse(decodeUtf8(clear));
}

function boxOf(value: unknown): SealedBox {
  if (
    !isRecord(value) ||
    typeof value.nonce !== 'string' ||
    value.nonce.length !== 48 ||
    typeof value.ciphertext !== 'string' ||
    value.ciphertext.length > PAYLOAD_LIMIT
  ) {
    throw new Error(DAMAGED_PAYLOAD);
  }
  return { nonce: value.nonce, ciphertext: value.ciphertext };
}

/** Binds a capsule to its payload: the digest of the bytes, nonce first. */
function payloadDigest(payload: SealedBox, digest: Digest): Promise<string> {
  return digest(unhex(payload.nonce + payload.ciphertext));
}

/** Seals a message for all members, the sender included. A receipt goes to the author it answers, and to the sender. */
export async function createGroupWire(
  request: GroupWireRequest,
  identity: Identity,
  random: RandomSource,
  digest: Digest,
): Promise<GroupWire> {
  const { revision, epoch: senderEpoch, kind, messageId, time, data, members, invited = [] } = request;
  const own = identity.publicKey;
  const id = request.videoReservation?.id ?? hex(random(16));
  const payloadKey = request.videoReservation?.key ?? hex(random(32));
  const recipients = members.map(member => member.publicKey).filter(key => key !== own);
  const content = { v: 2, groupId: request.groupId, wireId: id, revision, sender: own, senderEpoch, messageId, time };
  const payload = sealGroupPayload({ ...content, kind, recipients, data }, payloadKey, random);
  const boundTo = await payloadDigest(payload, digest);

  const audience =
    kind === 'receipt'
      ? members.filter(({ publicKey }) => publicKey === own || publicKey === data.targetAuthor)
      : [...members, ...invited];
  const deliveries = audience.map(({ publicKey, epoch }): GroupCapsule => {
    const capsule: PeerPacket = {
      v: 1,
      id,
      from: own,
      to: publicKey,
      mode: 'vps-relay',
      time,
      type: kind,
      data: {
        format: 2,
        groupId: request.groupId,
        revision,
        messageId,
        senderEpoch,
        recipientEpoch: epoch,
        payloadKey,
        payloadDigest: boundTo,
      },
    };
    return { recipient: publicKey, epoch, ...seal(capsule, identity, random) };
  });
  return { format: 2, id, revision, senderEpoch, kind, messageId, time, data, payload, payloadKey, deliveries };
}

/** Opens a row of the group archive that was sealed for this membership, in either format. */
export async function decodeGroupArchive(
  row: GroupArchiveRow,
  identity: Identity,
  group: string,
  recipientEpoch: string,
  digest: Digest,
): Promise<{ packet: PeerPacket; remote: GroupRemoteRef }> {
  if (!isRowFor(row, identity.publicKey, group, recipientEpoch)) {
    throw new Error('Сообщение относится к другому общему чату.');
  }
  if (row.format !== 1 && row.format !== 2) throw new Error('Неизвестная версия истории общего чата.');
  const opened = row.format === 2 ? await openShared(row, identity, digest) : { packet: openSingle(row, identity) };
  const remote: GroupRemoteRef = {
    format: row.format,
    seq: row.seq,
    groupId: row.groupId,
    wireId: row.id,
    revision: row.revision,
    sender: row.sender,
    senderEpoch: row.senderEpoch,
    recipient: row.recipient,
    recipientEpoch: row.recipientEpoch,
    createdAt: row.createdAt,
    expiresAt: row.expiresAt,
  };
  if (row.encryptionRecipient !== undefined) remote.encryptionRecipient = row.encryptionRecipient as string;
  if ('payloadKey' in opened) remote.payloadKey = opened.payloadKey;
  if (row.file !== undefined) remote.file = row.file as GroupRemoteRef['file'];
  return { packet: opened.packet, remote };
}

type CheckedRow = UnknownRecord &
  Omit<GroupRemoteRef, 'format' | 'wireId' | 'encryptionRecipient' | 'payloadKey' | 'file' | 'voiceDigest'> & {
    id: string;
  };

function isRowFor(row: GroupArchiveRow, own: string, group: string, epoch: string): row is CheckedRow {
  return (
    isRecord(row) &&
    row.groupId === group &&
    row.recipient === own &&
    row.recipientEpoch === epoch &&
    groupId(row.id) &&
    groupId(row.senderEpoch) &&
    groupKey(row.sender) &&
    isIntegerWithin(row.revision, 1) &&
    isIntegerWithin(row.seq, 1) &&
    isTime(row.createdAt) &&
    isTime(row.expiresAt) &&
    row.expiresAt > row.createdAt
  );
}

/** Format 2: the capsule of this member holds the key of the payload that all share. */
async function openShared(
  row: CheckedRow,
  identity: Identity,
  digest: Digest,
): Promise<{ packet: PeerPacket; payloadKey: string }> {
  const capsule = open(row.capsule as SealedBox, identity, row.sender);
  const { payloadKey, messageId } = capsule.data;
  const sealed = boxOf(row.payload);
  if (
    capsule.id !== row.id ||
    capsule.mode !== 'vps-relay' ||
    capsule.type !== row.kind ||
    capsule.data.format !== 2 ||
    !sharesOrigin(capsule.data, row) ||
    capsule.data.recipientEpoch !== row.recipientEpoch ||
    !isIdentifier(payloadKey, 64) ||
    capsule.data.payloadDigest !== (await payloadDigest(sealed, digest))
  ) {
    throw new Error('Повреждённый ключ общего чата.');
  }
  const payload = openGroupPayload(sealed, payloadKey);
  if (
    !isRecord(payload) ||
    payload.v !== 2 ||
    !sharesOrigin(payload, row) ||
    payload.wireId !== row.id ||
    payload.sender !== row.sender ||
    payload.messageId !== messageId ||
    !isHex(messageId, 32) ||
    payload.kind !== row.kind ||
    !Number.isFinite(payload.time) ||
    payload.time !== capsule.time ||
    !isRecord(payload.data) ||
    !Array.isArray(payload.recipients) ||
    !payload.recipients.every(groupKey)
  ) {
    throw new Error(DAMAGED_PAYLOAD);
  }
  const { groupId, revision, senderEpoch, recipientEpoch } = row;
  const { recipients } = payload;
  const data = { ...payload.data, recipients, messageId, groupId, revision, senderEpoch, recipientEpoch };
  return { packet: { ...capsule, data }, payloadKey };
}

/** Format 1: the whole packet, sealed for one member. The own copy is one that was sealed for somebody else. */
function openSingle(row: CheckedRow, identity: Identity): PeerPacket {
  const box = { nonce: row.nonce, ciphertext: row.ciphertext } as SealedBox;
  const isOwn = row.sender === identity.publicKey;
  const packet = isOwn ? openOwnCopy(box, identity, row.encryptionRecipient) : open(box, identity, row.sender);
  const { data } = packet;
  if (
    packet.mode !== 'vps-relay' ||
    packet.id !== row.id ||
    packet.type !== row.kind ||
    !sharesOrigin(data, row) ||
    !isHex(data.messageId, 32) ||
    (isOwn ? data.senderEpoch : data.recipientEpoch) !== row.recipientEpoch
  ) {
    throw new Error('Повреждённое старое сообщение общего чата.');
  }
  return packet;
}

function openOwnCopy(box: SealedBox, identity: Identity, recipient: unknown): PeerPacket {
  if (!groupKey(recipient)) throw new Error('Неверный адресат старого сообщения.');
  try {
    return openOwnShare(box, identity, recipient);
  } catch {
    throw new Error(
      opensFrom(box, identity, recipient) ? 'Очередь относится к другому профилю.' : 'Повреждена очередь отправки.',
    );
  }
}

/** The key of a pair opens both ways: a box of the other person may stand where an own one should. */
function opensFrom(box: SealedBox, identity: Identity, sender: string): boolean {
  try {
    open(box, identity, sender);
    return true;
  } catch {
    return false;
  }
}

/** Whether a sealed record names the group, its revision and the sender's membership as the row does. */
function sharesOrigin(sealed: UnknownRecord, row: CheckedRow): boolean {
  return sealed.groupId === row.groupId && sealed.revision === row.revision && sealed.senderEpoch === row.senderEpoch;
}
