import { isIdentifier, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { MessageOptions } from '@/model/messages/message-records';
import { randomBytes } from '@/platform/random';
import {
  isFinalOf,
  isHeaderBox,
  type MediaV2FinalManifest,
  type MediaV2OpenManifest,
  parseMediaV2FinalManifest,
  parseMediaV2OpenManifest,
} from '../../../media/streaming/records';
import type { ChatCore } from '../../conversation/chat-core';

/** What a later run of the app must know of a video that this one didn't send to its end. */
export type MediaV2OutgoingResume = {
  v: 1;
  /** Of the message. */
  time: number;
  manifest: MediaV2OpenManifest;
  /** As the message has it while the video is still being sent. */
  attachment: Attachment;
  options: MessageOptions;
  /** The sealed open header. */
  box: SealedBox;
  /** The own message that this one takes the place of. */
  replaces?: string;
  /** So many runs before have begun to encode it. */
  restarts?: number;
  /** So has this one: where it finds no server it doesn't. */
  isBegun?: true;
  /** Once all is encoded and uploaded, with the sealed final header. */
  final?: MediaV2FinalManifest;
  finalBox?: SealedBox;
  /** The peer has deleted it while it was still coming in, and said then that they had it. No other receipt will come. */
  received?: true;
  /** The server is still to hear that the transfer was given up; or it has confirmed that. */
  terminalCancelPending?: true;
  cancelled?: true;
};

const DAMAGED = 'Повреждена очередь потокового видео.';

function mediaV2ResumeKey({ historyKey }: ChatCore, id: string): string {
  return `${historyKey}:media-v2-outgoing:${id}`;
}

export async function saveMediaV2Resume(chat: ChatCore, record: MediaV2OutgoingResume): Promise<void> {
  await changeMediaV2Resume(chat, record.manifest.id, () => record);
}

/** Stores what `change` makes of the record. It is missing when the message was deleted: then nothing may bring it back. */
export async function changeMediaV2Resume(
  chat: ChatCore,
  id: string,
  change: (record: MediaV2OutgoingResume | undefined) => MediaV2OutgoingResume,
): Promise<void> {
  chat.assertOpen();
  await socialLetterStorage.change(mediaV2ResumeKey(chat, id), stored => {
    chat.assertOpen();
    const record = stored === null ? undefined : parseMediaV2Resume(chat, stored, id);
    return encryptLocal(change(record), chat.identity, randomBytes);
  });
  chat.assertOpen();
}

/** Notes the receipt of a video that isn't encoded to its end. False for any other message. */
export async function keepEarlyReceipt(chat: ChatCore, id: string): Promise<boolean> {
  let isEarly = false;
  await socialLetterStorage.change(mediaV2ResumeKey(chat, id), stored => {
    const record = stored === null ? undefined : parseMediaV2Resume(chat, stored, id);
    isEarly = record !== undefined && !record.final;
    return isEarly ? encryptLocal({ ...record, received: true }, chat.identity, randomBytes) : stored;
  });
  return isEarly;
}

export async function loadMediaV2Resume(chat: ChatCore, id: string): Promise<MediaV2OutgoingResume | undefined> {
  chat.assertOpen();
  const stored = await socialLetterStorage.get(mediaV2ResumeKey(chat, id));
  chat.assertOpen();
  return stored === null ? undefined : parseMediaV2Resume(chat, stored, id);
}

/** So many runs have begun to encode a video that begins anew now. */
export function restartsOf({ restarts = 0, isBegun }: MediaV2OutgoingResume): number {
  return restarts + (isBegun ? 1 : 0);
}

export function removeMediaV2Resume(chat: ChatCore, id: string): Promise<void> {
  return socialLetterStorage.change(mediaV2ResumeKey(chat, id), () => null);
}

function parseMediaV2Resume({ identity, peer }: ChatCore, text: string, id: string): MediaV2OutgoingResume {
  const value = decryptLocal(text, identity);
  if (!isRecord(value) || value.v !== 1 || !Number.isSafeInteger(value.time) || (value.time as number) <= 0) {
    throw new Error(DAMAGED);
  }
  const { publicKey } = identity;
  const box = parseBox(value.box);
  const manifest = parseMediaV2OpenManifest(value.manifest);
  const attachment = parseAttachment(value.attachment);
  const options = parseMessageOptions(isRecord(value.options) ? value.options : {}, [publicKey, peer]);
  const isOwn =
    manifest.id === id &&
    manifest.sender === publicKey &&
    manifest.recipient === peer &&
    attachment.kind === 'video' &&
    !attachment.roundVideo &&
    attachment.mime === 'video/mp4' &&
    attachment.name === manifest.name &&
    attachment.bytes === manifest.reservedBytes;
  if (!isOwn) throw new Error('Очередь потокового видео относится к другой беседе.');

  const record: MediaV2OutgoingResume = { v: 1, time: value.time as number, manifest, attachment, options, box };
  if (isIdentifier(value.replaces, 32)) record.replaces = value.replaces;
  if (isIntegerWithin(value.restarts, 1)) record.restarts = value.restarts;
  if (value.isBegun === true) record.isBegun = true;
  if (value.final !== undefined) {
    record.final = parseMediaV2FinalManifest(value.final);
    if (!isFinalOf(record.final, manifest)) throw new Error('Итог очереди относится к другому видео.');
  }
  if (value.finalBox !== undefined) {
    record.finalBox = parseBox(value.finalBox);
    if (!record.final) throw new Error('Итог очереди потокового видео отсутствует.');
  }
  if (value.received === true) record.received = true;
  const marks = [value.terminalCancelPending, value.cancelled].filter(mark => mark !== undefined);
  if (marks.length > 1 || marks.some(mark => mark !== true) || (marks.length > 0 && record.final)) {
    throw new Error('Противоречивое состояние отмены потокового видео.');
  }
  if (value.terminalCancelPending) record.terminalCancelPending = true;
  if (value.cancelled) record.cancelled = true;
  return record;
}

function parseBox(value: unknown): SealedBox {
  const box = isRecord(value) && { nonce: value.nonce, ciphertext: value.ciphertext };
  if (!isHeaderBox(box)) throw new Error(DAMAGED);
  return box;
}
