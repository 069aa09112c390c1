/*
 * Supplies the parts of a group file as sealed boxes, ready to be posted. sourceOfParts chooses
 * where the clear bytes come from: a decoded recording, the video still in memory or the stored
 * file. sealedArchivePart then takes a box that is stored already or has one sealed and elected,
 * and passes boxes that are too long on for compaction. The blob key of wire and index ties the
 * attempts together, as it lets a later one find the box of an earlier one.
 */
import { decodeBase64, encodeMediaBase64 } from '@/core/crypto/codecs';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { parseAttachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import type { SealedFilePart } from '@/core/formats/file-part-batch';
import type { MediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import type { GroupWire } from '@/model/messages/groups/group-wire';
import type { GroupMessage } from '@/model/messages/message-records';
import { LONGEST_PART } from '../../media/transfer/part-exchange';
import type { GroupCore } from '../conversation/group-core';
import { electBlob, filePart, readBlob } from '../sending/blob-space';
import type { SendingChat } from '../sending/sending-chat';
import type { BlobGuard, OutgoingVideoPartReuse } from '../sending/wire-records';
import { archivePartOf } from './archive-part';
import { compactLegacySharedPart } from './part-compaction';

/** One attempt to upload the file of an own message. */
export type ArchiveUpload = {
  readonly chat: SendingChat;
  readonly wire: GroupWire;
  readonly file: NonNullable<GroupWire['file']>;
  readonly message: GroupMessage;
  readonly trace: MediaTransferTrace;
  /** Fails when the attempt may not go on. */
  check(signal?: AbortSignal): void;
  /**
   * Handed to electBlob with each new box. It gets its source row only when the clear bytes may
   * come from memory.
   */
  readonly guard: BlobGuard;
  /** Parts that had been sealed too long for the server. */
  readonly repaired: Set<number>;
};

/** Where the clear parts come from, as base64. */
export type PartSource = {
  /** Nothing when the bytes aren't in memory any more. */
  fromMemory?(index: number): Promise<string | undefined>;
  /**
   * The fallback for each part that memory doesn't give.
   */
  read(index: number, signal?: AbortSignal): Promise<string>;
};

export async function sourceOfParts(
  { chat, wire, message, guard, trace }: ArchiveUpload,
  { uploaded }: { uploaded?: unknown },
  signal: AbortSignal | undefined,
): Promise<PartSource> {
  if (!message.attachment) {
    // A recording is opened and decoded once, and the parts are cut from these bytes.
    const bytes = decodeBase64((await chat.openedFiles.voiceData(message, signal)).base64);
    return { read: async index => encodePart(bytes, index) };
  }
  const attachment = parseAttachment(message.attachment);
  const read = async (index: number, partSignal?: AbortSignal) => {
    const endOpen = trace.span('local-open');
    const part = await filePart(chat, message, attachment, index, partSignal);
    endOpen();
    return part;
  };
  const reuse = chat.hub.outgoingVideoParts;
  // Only an explicit empty list means that the server has nothing yet. A reply without a list does
  // not count as first.
  const isFirst = Array.isArray(uploaded) && uploaded.length === 0;
  // Chat and wire are compared by identity, so an equal copy of the wire doesn't match. The digest
  // and the length tie the bytes to this attachment.
  const isThisFile =
    reuse?.chat === chat &&
    reuse.wire === wire &&
    reuse.id === message.id &&
    reuse.digest === attachment.digest &&
    reuse.bytes.length === attachment.bytes;
  if (!isFirst || !isThisFile) return { read };
  guard.sourceRow = message;
  return { read, fromMemory: index => partInMemory(chat, reuse, index) };
}

/** One part as it goes to the server. It is sealed once: whatever ends an attempt, the next one sends the same bytes. */
export async function sealedArchivePart(
  upload: ArchiveUpload,
  source: PartSource,
  index: number,
  signal?: AbortSignal,
): Promise<SealedFilePart> {
  const { chat, wire, message, trace, check, repaired } = upload;
  // The compaction reads the same key to see whether its source box is unchanged.
  const key = `${chat.blobPrefix}wire:${wire.id}:shared:${index}`;
  check(signal);
  const endPrepare = trace.span('prepare');
  // Memory is tried first, which spares a read of the stored box. Should there be one all the
  // same, the election in sealOnce still gives it back.
  const inMemory = await source.fromMemory?.(index);
  check(signal);
  const held = inMemory === undefined ? ((await readBlob(chat, key, signal)) as SealedBox | undefined) : undefined;
  check(signal);
  // The clear part is read from the source only when neither memory nor a stored box has given
  // anything.
  let box = held ?? (await sealOnce(upload, key, index, inMemory ?? (await source.read(index, signal)), signal));
  // The long box stays under its key, so a later attempt comes through here again and gets the
  // stored compact one. The index is noted because such a part needs another look into the queue
  // before it is posted.
  if (box.ciphertext.length > LONGEST_PART) {
    box = await compactLegacySharedPart(chat, wire, message, index, box, signal);
    repaired.add(index);
  }
  check(signal);
  endPrepare();
  return { part: index, nonce: box.nonce, ciphertext: box.ciphertext };
}

/** Gives what is stored: somebody may have been faster. */
async function sealOnce(
  { chat, wire, trace, check, guard }: ArchiveUpload,
  key: string,
  index: number,
  base64: string,
  signal: AbortSignal | undefined,
): Promise<SealedBox> {
  const { storage, random } = chat.hub;
  // Tested before sealing and again before storing, so a stopped upload doesn't write a new box.
  check(signal);
  const endSeal = trace.span('wire-seal');
  const box = await storage.payloadSeal(archivePartOf(chat, wire, index, base64), wire.payloadKey, random, signal);
  endSeal();
  check(signal);
  const endCache = trace.span('cache');
  const stored = await electBlob(chat, key, box, guard);
  endCache();
  return stored;
}

/** Only what is still as it was when the file was stored. */
async function partInMemory(
  { hub }: GroupCore,
  reuse: OutgoingVideoPartReuse,
  index: number,
): Promise<string | undefined> {
  const hash = reuse.hashes[index];
  // The hub may have let go of these bytes or taken up others since the source was chosen. A part
  // without a hash can't be verified and isn't taken from memory either.
  if (hub.outgoingVideoParts !== reuse || !hash) return undefined;
  // A slice is a copy, so the bytes that are hashed are the ones that get encoded, even if the
  // buffer changes during the wait.
  const bytes = reuse.bytes.slice(index * FILE_PART_BYTES, (index + 1) * FILE_PART_BYTES);
  // A digest that fails counts as a mismatch, and the part then comes from the store.
  const digest = await hub.storage.digest(bytes).catch(() => undefined);
  return digest === hash ? encodeMediaBase64(bytes) : undefined;
}

/**
 * An end beyond the array is cut off, so the last part is simply shorter: 1000 bytes at index 2 of
 * a file with two full parts and 1000 bytes.
 */
function encodePart(bytes: Uint8Array, index: number): string {
  return encodeMediaBase64(bytes.subarray(index * FILE_PART_BYTES, (index + 1) * FILE_PART_BYTES));
}
