import { parseJson } from '@/basics/json';
import { isExactRecord, isIdentifier, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { secureArchiveKey } from '@/core/crypto/archive/archive-keys';
import { base64Size } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { parseVoice, type VoiceMessage } from '@/core/formats/voice-message';

/** One part of an attachment's file. */
export type StoredFilePart = { index: number; base64: string };

export type MediaValue = StoredFilePart | VoiceMessage;

const KIND = 'rivu-local-media-plain';
const MAX_PARTS = 400;

const DAMAGED = 'Повреждены локальные данные медиа.';

// In each form the first group is the owner.
const VOICE = /^([0-9a-f]{64}):([0-9a-f]{64}):(?:me|peer):[0-9a-f]{32}$/;
/** Where a message that waits to be sent is stored: gives the owner, the contact, and the message's id. */
export const OUTGOING_KEY =
  /^roda\.history\.v1:([0-9a-f]{64}):([0-9a-f]{64}):(?:vps-relay|p2p-vps|p2p-offline):outbox:([0-9a-f]{32})$/;
const FILE_PART = /^file:([0-9a-f]{64}):([0-9a-f]{64}):(?:me|peer):[0-9a-f]{32}:part:(?:0|[1-9]\d{0,3})$/;
const GROUP_MEDIA =
  /^group-file:([0-9a-f]{64}):[0-9a-f]{32}:[0-9a-f]{32}:[0-9a-f]{64}:[0-9a-f]{32}:(?:part:(?:0|[1-9]\d{0,3})|voice)$/;

/** The owner named in the key of a voice message, or of the outbox copy of a packet that carries one; null for any other key. */
export function voiceBlobOwner(key: string): string | null {
  return (VOICE.exec(key) ?? OUTGOING_KEY.exec(key))?.[1] ?? null;
}

/** True for the keys whose values are media records. Outbox copies are packets, and archive records are sealed: they are not. */
export function isPlainMediaContentKey(key: string, owner: string): boolean {
  if (!isIdentifier(owner, 64)) return false;
  return [FILE_PART, VOICE, GROUP_MEDIA].some(form => form.exec(key)?.[1] === owner);
}

/** The blob store that a media value of this owner belongs to, or null when no store takes the key. */
export function mediaBlobNamespaceForKey(key: string, owner: string): 'attachment' | 'voice' | null {
  if (!isIdentifier(owner, 64) || typeof key !== 'string' || key.includes('\0')) return null;
  if (key.startsWith(`file:${owner}:`) || key.startsWith(`group-file:${owner}:`)) return 'attachment';
  if (secureArchiveKey(key, owner, 'blob')) return 'attachment';
  return voiceBlobOwner(key) === owner ? 'voice' : null;
}

export function checkedMediaValue(value: unknown): MediaValue {
  if (isExactRecord(value, ['mime', 'duration', 'bytes', 'base64'])) return parseVoice(value);
  if (
    !isExactRecord(value, ['index', 'base64']) ||
    !isIntegerWithin(value.index, 0, MAX_PARTS - 1) ||
    !isPartBase64(value.base64)
  ) {
    throw new Error(DAMAGED);
  }
  return { index: value.index, base64: value.base64 };
}

/** The stored text of a checked value. It is the same text for the same value, so texts can be compared to tell a change. */
export function encodePlainMedia(value: MediaValue, owner: string): string {
  requireOwner(owner);
  return plainText(checkedMediaValue(value), owner);
}

const plainText = (value: MediaValue, owner: string) => JSON.stringify({ v: 1, kind: KIND, owner, value });

/** Null when the text is no plain media record at all. A text that claims to be one and is damaged, or another owner's, fails. */
export function readPlainMedia(text: string, owner: string): { value: MediaValue } | null {
  requireOwner(owner);
  const record = parseJson(text);
  if (!isRecord(record) || record.kind !== KIND) return null;
  if (!isExactRecord(record, ['v', 'kind', 'owner', 'value']) || record.v !== 1 || record.owner !== owner) {
    throw new Error(DAMAGED);
  }
  return { value: checkedMediaValue(record.value) };
}

/** The media value of a stored text, plain or sealed under the history key as older versions and backups have it. */
export function localMediaValue(text: string, identity: Identity): MediaValue {
  const plain = readPlainMedia(text, identity.publicKey);
  return plain ? plain.value : checkedMediaValue(decryptLocal(text, identity));
}

/** The text to store under `key`: a plain record for media, and the text itself, unread, for every other key. */
export function canonicalLocalMediaRecord(key: string, text: string, identity: Identity): string {
  const owner = identity.publicKey;
  return isPlainMediaContentKey(key, owner) ? mediaRecordOf(key, localMediaValue(text, identity), owner) : text;
}

/** The plain record to store under `key`, which is that of media. The value is checked: that takes a while for a long one. */
export function mediaRecordOf(key: string, value: MediaValue, owner: string): string {
  if (key.includes(':part:')) {
    const index = Number(key.slice(key.lastIndexOf(':') + 1));
    if (!('index' in value) || value.index !== index) throw new Error('Повреждённый фрагмент файла.');
  }
  return plainText(value, owner);
}

function isPartBase64(value: unknown): value is string {
  const bytes = base64Size(value);
  return bytes !== undefined && bytes <= FILE_PART_BYTES;
}

function requireOwner(owner: string): void {
  if (!isIdentifier(owner, 64)) throw new Error(DAMAGED);
}
