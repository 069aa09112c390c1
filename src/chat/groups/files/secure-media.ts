import { encodeMediaBase64 } from '@/core/crypto/codecs';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { readMediaParts } from '@/core/formats/part-pipelines';
import { parseSecureMedia } from '@/core/formats/secure-media';
import { beginMediaReceiveProgress, type MediaReceiveHandle } from '@/core/storage/media/receive-progress';
import type { GroupMessage } from '@/model/messages/message-records';
import { type SecurePartReader, secureChatMediaPartReader } from '@/secure/protocol/chat/media-download';
import { GroupProtocolError, protocol } from '../conversation/errors';
import type { GroupCore } from '../conversation/group-core';
import { mediaPrefix, writeBlob } from '../sending/blob-space';
import type { BlobGuard } from '../sending/wire-records';
import { assertMessageAvailable, checkMediaCancelled } from './file-checks';
import type { FetchedGroupMedia } from './media-fetch';
import { readStoredPart } from './stored-parts';

type SecureDownload = {
  readonly chat: GroupCore;
  readonly message: GroupMessage;
  readonly attachment: Attachment;
  readonly read: SecurePartReader;
  readonly bytes: Uint8Array;
  readonly progress: MediaReceiveHandle | undefined;
};

export async function fetchSecureMedia(
  chat: GroupCore,
  message: GroupMessage,
  signal?: AbortSignal,
): Promise<FetchedGroupMedia | undefined> {
  assertMessageAvailable(chat, message);
  const attachment = protocol(() => parseAttachment(message.attachment));
  const media = protocol(() => parseSecureMedia(message.secureMedia));
  const isOfMessage =
    media.id === message.id &&
    media.bytes === attachment.bytes &&
    media.digest === attachment.digest &&
    media.parts === attachment.parts;
  if (!isOfMessage) throw new GroupProtocolError('Файл относится к другому сообщению.');
  const progress =
    message.from === 'peer' ? beginMediaReceiveProgress(chat, message, media.bytes, media.parts) : undefined;
  const bytes = new Uint8Array(media.bytes);
  const read = secureChatMediaPartReader(chat.hub.api, chat.publicKey, media);
  const download: SecureDownload = { chat, message, attachment, read, bytes, progress };
  try {
    const hadStored = await readAll(download, true, signal);
    progress?.verifying();
    let isSound = await isWhole(download);
    if (!isSound && hadStored) {
      // A part that was damaged here must not keep the file away for ever.
      await readAll(download, false, signal);
      isSound = await isWhole(download);
    }
    if (!isSound) throw new GroupProtocolError('Контрольная сумма файла не совпадает.');
    checkMediaCancelled(signal);
    assertMessageAvailable(chat, message);
    progress?.finish();
    return { bytes };
  } catch (failure) {
    bytes.fill(0);
    progress?.fail();
    throw failure;
  }
}

async function isWhole({ chat, attachment, bytes }: SecureDownload): Promise<boolean> {
  return (await chat.hub.storage.digest(bytes)) === attachment.digest;
}

/** Tells whether a stored part was taken for good. */
async function readAll(
  { chat, message, attachment, read, bytes, progress }: SecureDownload,
  takesStored: boolean,
  signal: AbortSignal | undefined,
): Promise<boolean> {
  const prefix = mediaPrefix(chat, message);
  const guard: BlobGuard = {};
  let hadStored = false;
  await readMediaParts(attachment.parts, signal, async (index, runSignal) => {
    const check = () => {
      checkMediaCancelled(runSignal);
      assertMessageAvailable(chat, message);
    };
    const key = `${prefix}part:${index}`;
    check();
    const stored = takesStored ? await readStoredPart(chat, message, attachment, index, runSignal) : undefined;
    const part = stored ?? (await read(index, runSignal));
    try {
      if (stored) hadStored = true;
      else {
        check();
        await writeBlob(chat, key, { index, base64: encodeMediaBase64(part) }, runSignal, guard);
      }
      check();
      bytes.set(part, index * FILE_PART_BYTES);
      progress?.part(index, part.length);
    } finally {
      part.fill(0);
    }
  });
  return hadStored;
}
