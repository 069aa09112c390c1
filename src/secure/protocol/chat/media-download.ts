/*
 * Fetches the sealed parts of a file from the relay, opens them and joins them into clear bytes.
 * The part reader is the base: the whole-file download runs it through `readMediaParts` and then
 * verifies the result, and the voice download first ties the described file to its message.
 * Content that can't get better ends in `SecureChatRejectedError`; a missing device, a refused
 * index or a failed request ends in another error, so the message isn't given up for it.
 */
import { isAbortError, throwIfAborted } from '@/basics/abort';
import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { digestFile, encodeMediaBase64 } from '@/core/crypto/codecs';
import { secureMediaCipher } from '@/core/crypto/group-media-cipher';
import { readMediaParts } from '@/core/formats/part-pipelines';
import {
  openSecureMediaPart,
  parseSecureMedia,
  SECURE_MEDIA_PART_BYTES,
  type SecureMedia,
  verifySecureMedia,
} from '@/core/formats/secure-media';
import { parseVoice, parseVoiceMetadata, type VoiceMessage } from '@/core/formats/voice-message';

import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { readEngineStatus } from './engine-status';
import { SecureChatRejectedError, type SecureReceivedMessage } from './received-message';
import { chatFailure } from './target';

/** Gives the clear bytes of one part. They belong to the caller, who wipes them. */
export type SecurePartReader = (index: number, signal?: AbortSignal) => Promise<Uint8Array>;

const CANCELLED = 'Загрузка отменена.';

/** A part that is damaged fails with `SecureChatRejectedError`: it will never be any better. */
export function secureChatMediaPartReader(
  relay: ServerClient,
  owner: string,
  described: SecureMedia,
): SecurePartReader {
  const media = parseSecureMedia(described);
  // Kept as a promise, so parts read at the same time share one look at the engine's status. A
  // failed lookup is kept as well: another try needs a new reader.
  let device: Promise<string> | undefined;
  return async (index, signal) => {
    throwIfAborted(signal, CANCELLED);
    if (!isIntegerWithin(index, 0, media.parts - 1)) throw chatFailure();
    device ??= deviceInRoom(owner, media.room);
    const query = new URLSearchParams({
      room: media.room,
      device: await device,
      sender: media.senderDevice,
      id: media.id,
      index: String(index),
    });
    const part = await relay.secureMessagingRequest(`/api/secure-messaging/v3/files/read?${query}`, undefined, signal);
    throwIfAborted(signal, CANCELLED);
    // The answer must name the index that was asked for. A mismatch is a `chatFailure`, not a
    // rejection, so it doesn't condemn the file.
    if (!isRecord(part) || part.index !== index) throw chatFailure();
    const bytes = await openPart(media, index, part);
    // An abort can arrive while the part is being opened. The caller then gets an error instead of
    // the bytes, so they are wiped here.
    if (signal?.aborted) bytes.fill(0);
    throwIfAborted(signal, CANCELLED);
    return bytes;
  };
}

/** The whole file, checked. The bytes belong to the caller, who wipes them. */
export async function downloadSecureChatMedia(
  relay: ServerClient,
  owner: string,
  described: SecureMedia,
  signal?: AbortSignal,
): Promise<Uint8Array> {
  const media = parseSecureMedia(described);
  const read = secureChatMediaPartReader(relay, owner, media);
  const file = new Uint8Array(media.bytes);
  try {
    await readMediaParts(media.parts, signal, async (index, runSignal) => {
      const part = await read(index, runSignal);
      // The place follows from the index alone, so parts may finish in any order: part 2 starts at
      // twice `SECURE_MEDIA_PART_BYTES`.
      file.set(part, index * SECURE_MEDIA_PART_BYTES);
      part.fill(0);
    });
    await asContent(verifySecureMedia(media, file, digestFile));
    return file;
  } catch (failure) {
    file.fill(0);
    throw failure;
  }
}

/** A long recording travels as a file of its own. When that is gone or damaged, the message is refused for good. */
export async function downloadSecureVoice(
  relay: ServerClient,
  owner: string,
  { id, room, senderDevice, payload }: SecureReceivedMessage,
  signal?: AbortSignal,
): Promise<VoiceMessage> {
  const { metadata, media } = describeVoice(payload.data);
  // Compared before anything is requested: a payload can't point to the file of another message,
  // room or device, and both descriptions must agree on the length.
  if (media.id !== id || media.room !== room || media.senderDevice !== senderDevice || media.bytes !== metadata.bytes) {
    throw damagedVoice();
  }
  let bytes: Uint8Array | undefined;
  try {
    bytes = await downloadSecureChatMedia(relay, owner, media, signal);
    return parseVoice({ ...metadata, base64: encodeMediaBase64(bytes) });
  } catch (failure) {
    // Only these two statuses mean that the file is gone. A 500, for example, goes on unchanged,
    // and the message can come again.
    const isGone = failure instanceof ServerRequestError && (failure.status === 404 || failure.status === 410);
    throw isGone ? new SecureChatRejectedError(failure.message) : failure;
  } finally {
    // Still undefined when the download itself failed; that has wiped its own buffer.
    bytes?.fill(0);
  }
}

function describeVoice(data: SecureReceivedMessage['payload']['data']) {
  try {
    return { metadata: parseVoiceMetadata(data.voice), media: parseSecureMedia(data.secureMedia) };
  } catch {
    throw damagedVoice();
  }
}

function damagedVoice(): Error {
  return new SecureChatRejectedError('Повреждённое голосовое сообщение.');
}

async function deviceInRoom(owner: string, room: string): Promise<string> {
  const status = await readEngineStatus(owner);
  // The relay is asked only for a room that the engine has a fence for, and in the name of the
  // engine's own device.
  if (!status?.device || !status.fences.some(fence => fence.room === room)) throw chatFailure();
  return status.device.device;
}

async function openPart(media: SecureMedia, index: number, box: unknown): Promise<Uint8Array> {
  try {
    return await openSecureMediaPart(media, index, box, secureMediaCipher);
  } catch (failure) {
    // Without this an abort would lead to the second attempt below, and a cancelled download could
    // end as a damaged one.
    if (isAbortError(failure)) throw failure;
    // The device's cipher has failures of its own. What doesn't open here either is damaged.
    return asContent(openSecureMediaPart(media, index, box));
  }
}

/** For a step that can only fail because of what was sent. */
async function asContent<Result>(step: Promise<Result>): Promise<Result> {
  // Whatever fails in here becomes final, so a step that uses the network or can be cancelled
  // doesn't belong in it.
  try {
    return await step;
  } catch (failure) {
    throw new SecureChatRejectedError(failure instanceof Error ? failure.message : undefined);
  }
}
