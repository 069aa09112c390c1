import { sharedTime } from '@/basics/shared-time';
import { decodeBase64, encodeMediaBase64 } from '@/core/crypto/codecs';
import { open, openOwnShare, type PeerPacket, type SealedBox } from '@/core/crypto/sealed-packets';
import { type Attachment, parseAttachment, parseFilePart } from '@/core/formats/attachment';
import { FILE_PART_BYTES, partCount } from '@/core/formats/attachment-limits';
import {
  allSettledOrFirstFailure,
  type ProcessStep,
  readMediaPartGroups,
  readMediaParts,
} from '@/core/formats/part-pipelines';
import { parseVoice, type VoiceMessage } from '@/core/formats/voice-message';
import type { StoredFilePart } from '@/core/storage/media/media-records';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import { mediaPrefix, writeBlob } from '../sending/blob-space';
import type { BlobGuard } from '../sending/wire-records';
import { GroupVideoPreview } from '../video/video-preview';
import { assertMessageAvailable, assertPendingAccess, checkMediaCancelled, resolveMessage } from './file-checks';
import { groupMediaPrefetch } from './part-prefetch';
import { beginReceiveReport, type ReceiveReport } from './receive-report';
import { fetchArchiveParts, openArchivePart } from './server-parts';
import { readStoredPart, readStoredVoice } from './stored-parts';

/** One file on its way from the server, or from what an earlier attempt has stored. */
type Download = {
  readonly chat: GroupCore;
  readonly message: GroupMessage;
  readonly file: Attachment;
  readonly prefix: string;
  /** All parts, each in its place. */
  readonly bytes: Uint8Array;
  /** Plays what has come of a video. */
  readonly preview: GroupVideoPreview | undefined;
  readonly report: ReceiveReport;
  readonly guard: BlobGuard;
};

/** Shared with all who read the file: nobody may change the bytes. */
export async function fetchFile(
  chat: GroupCore,
  message: GroupMessage,
  signal: AbortSignal | undefined,
): Promise<{ bytes: Uint8Array }> {
  return receive(chat, message, parseAttachment(message.attachment), signal, async bytes => ({ bytes }));
}

export async function fetchVoice(
  chat: GroupCore,
  message: GroupMessage,
  signal: AbortSignal | undefined,
): Promise<VoiceMessage> {
  const { remote } = message;
  const voice = message.voice!;
  const key = `${mediaPrefix(chat, message)}voice`;
  const stored = await readStoredVoice(chat, message, signal);
  if (stored) return stored;
  const { mime, duration, bytes: size } = voice;
  const digest = remote?.voiceDigest ?? '';
  const file = parseAttachment({
    name: 'voice.audio',
    mime,
    bytes: size,
    parts: partCount(size),
    digest,
    kind: 'file',
  });
  return receive(chat, message, file, signal, async bytes => {
    const recording = parseVoice({ mime, duration, bytes: size, base64: encodeMediaBase64(bytes) });
    if (!resolveMessage(chat, message).serverDeleted) await writeBlob(chat, key, recording, signal);
    return recording;
  });
}

async function receive<Result>(
  chat: GroupCore,
  message: GroupMessage,
  file: Attachment,
  signal: AbortSignal | undefined,
  finish: (bytes: Uint8Array) => Promise<Result>,
): Promise<Result> {
  const announced = message.remote!.file;
  if (announced && (announced.bytes !== file.bytes || announced.parts !== file.parts)) {
    throw new Error('Неверный размер группового файла.');
  }
  const claimed = prefetchOf(chat, message)?.claimCommittedVideo();
  const bytes = claimed?.bytes ?? new Uint8Array(file.bytes);
  const preview = claimed?.preview ?? previewOf(chat, message, bytes);
  const report = beginReceiveReport(chat, message, file, claimed?.progress);
  const download: Download = {
    ...{ chat, message, file, bytes, preview, report },
    prefix: mediaPrefix(chat, message),
    guard: {},
  };
  const take = async (parts: readonly number[], runSignal: AbortSignal, process: ProcessStep = step => step()) => {
    const restored = parts.map(index =>
      process(async () => {
        if (!claimed?.has(index)) return restorePart(download, index, runSignal);
        await keepPart(download, index, encodeMediaBase64(bytesOf(download, index)), runSignal);
        return true;
      }),
    );
    const isHere = await allSettledOrFirstFailure(restored);
    const missing = parts.filter((_, place) => !isHere[place]);
    if (missing.length) await fetchParts(download, missing, runSignal, process);
  };
  try {
    if (chat.hub.groupFileReadBatch) await readMediaPartGroups(file.parts, signal, take);
    else await readMediaParts(file.parts, signal, (index, runSignal) => take([index], runSignal));
    checkMediaCancelled(signal);
    const endDigest = report.span('digest');
    const digest = await chat.hub.storage.digest(bytes);
    endDigest();
    if (digest !== file.digest) {
      await chat.hub.storage.blobRemovePrefix(download.prefix);
      throw new Error('Контрольная сумма файла не совпадает.');
    }
    checkMediaCancelled(signal);
    const result = await finish(bytes);
    preview?.end(true);
    report.finish();
    return result;
  } catch (failure) {
    preview?.end(false);
    report.fail(signal?.aborted || chat.closed ? 'cancelled' : 'error');
    throw failure;
  }
}

function prefetchOf(chat: GroupCore, message: GroupMessage) {
  return groupMediaPrefetch(chat, prefetchKey(message));
}

/** Names the file of a message among those that are fetched ahead. */
export function prefetchKey(message: GroupMessage): string {
  return `${groupMessageKey(message)}:${message.remote!.wireId}`;
}

function previewOf(chat: GroupCore, message: GroupMessage, bytes: Uint8Array): GroupVideoPreview | undefined {
  const isWaitedFor = message.mediaDownload !== undefined && message.remote?.format === 2;
  return isWaitedFor && isPeerFilm(message) ? new GroupVideoPreview(chat, message, bytes) : undefined;
}

/** Such a video may play before all of it has come. */
export function isPeerFilm({ from, attachment }: GroupMessage): boolean {
  return from === 'peer' && attachment?.kind === 'video' && attachment.mime === 'video/mp4';
}

function bytesOf({ bytes }: Download, index: number): Uint8Array {
  return bytes.subarray(index * FILE_PART_BYTES, (index + 1) * FILE_PART_BYTES);
}

function check({ chat, message }: Download, signal: AbortSignal): void {
  if (message.mediaDownload) assertPendingAccess(chat, message, signal);
  else {
    checkMediaCancelled(signal);
    assertMessageAvailable(chat, message);
  }
}

/** Takes a part that an earlier attempt has stored; false when there is none. */
async function restorePart(download: Download, index: number, signal: AbortSignal): Promise<boolean> {
  const part = await readStoredPart(download.chat, download.message, download.file, index, signal);
  if (part) placePart(download, index, part);
  return part !== undefined;
}

async function keepPart(download: Download, index: number, base64: string, signal: AbortSignal): Promise<void> {
  const { chat, prefix, guard, report } = download;
  check(download, signal);
  const endCache = report.span('cache');
  await writeBlob(chat, `${prefix}part:${index}`, { index, base64 }, signal, guard);
  endCache();
  check(download, signal);
}

function placePart({ bytes, report, preview }: Download, index: number, part: Uint8Array): void {
  bytes.set(part, index * FILE_PART_BYTES);
  report.part(index, part.length);
  // Also what an earlier attempt has stored: whoever was playing the video goes on with this one.
  preview?.part(index);
}

async function fetchParts(
  download: Download,
  missing: readonly number[],
  signal: AbortSignal,
  process: ProcessStep,
): Promise<void> {
  const { chat, message, report } = download;
  checkMediaCancelled(signal);
  assertMessageAvailable(chat, message);
  const isGone = message.serverDeleted || resolveMessage(chat, message).serverDeleted;
  if (isGone || message.remote!.expiresAt <= sharedTime()) {
    throw new Error('Файл удалён с сервера и не сохранён на этом устройстве.');
  }
  report.begin();
  const accept = (index: number, sealed: SealedBox) =>
    process(async () => {
      const endOpen = report.span('wire-open');
      const part = await openPart(download, index, sealed, signal);
      endOpen();
      const base64 = parseFilePart(part, download.file, index);
      await keepPart(download, index, base64, signal);
      placePart(download, index, decodeBase64(base64));
    });

  const prefetch = prefetchOf(chat, message);
  const ahead = await Promise.all(missing.map(async index => [index, await prefetch?.take(index)] as const));
  const rest = ahead.filter(([, sealed]) => !sealed).map(([index]) => index);
  const fetched = async () => {
    if (!rest.length) return;
    const endNetwork = report.span('network');
    const boxes = await fetchArchiveParts(chat, message, rest, signal);
    endNetwork();
    await allSettledOrFirstFailure(boxes.map((sealed, place) => accept(rest[place]!, sealed)));
  };
  await allSettledOrFirstFailure([...ahead.map(async ([index, sealed]) => sealed && accept(index, sealed)), fetched()]);
}

async function openPart(
  { chat, message }: Download,
  index: number,
  sealed: SealedBox,
  signal: AbortSignal,
): Promise<Partial<StoredFilePart>> {
  const remote = message.remote!;
  if (remote.format === 2) return openArchivePart(chat, message, index, sealed, signal);
  const { id, type, data } = openOlderPart(chat, remote, sealed);
  const isOfFile =
    id === remote.wireId &&
    type === 'file-part' &&
    data.groupId === chat.summary.id &&
    data.messageId === message.id &&
    data.senderEpoch === remote.senderEpoch &&
    data.revision === remote.revision;
  if (!isOfFile) throw new Error('Фрагмент относится к другому файлу.');
  return data;
}

/** Of an own message the server has what was sealed for one of the others. */
function openOlderPart(
  { hub, publicKey }: GroupCore,
  { sender, encryptionRecipient = '' }: NonNullable<GroupMessage['remote']>,
  sealed: SealedBox,
): PeerPacket {
  if (sender !== publicKey) return open(sealed, hub.identity, sender);
  try {
    return openOwnShare(sealed, hub.identity, encryptionRecipient);
  } catch {
    throw new Error('Повреждённый фрагмент файла.');
  }
}
