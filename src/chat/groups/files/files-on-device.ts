import { parseAttachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import { assertMessageAvailable, checkMediaCancelled } from './file-checks';
import { changeComing, withFile } from './stored-message';
import { readStoredPart } from './stored-parts';

export async function markLocalAttachmentReady(
  chat: GroupCore,
  message: GroupMessage,
  signal?: AbortSignal,
): Promise<void> {
  await chat.serial(async () => {
    checkMediaCancelled(signal);
    assertMessageAvailable(chat, message);
    await changeComing(chat, message, withFile);
  });
}

/** The stored parts, put together; nothing as soon as one is missing. */
export async function joinStored(
  chat: GroupCore,
  message: GroupMessage,
  signal: AbortSignal | undefined,
): Promise<Uint8Array | undefined> {
  const attachment = parseAttachment(message.attachment);
  let bytes: Uint8Array | undefined;
  for (let index = 0; index < attachment.parts; index++) {
    const part = await readStoredPart(chat, message, attachment, index, signal);
    if (!part) return undefined;
    bytes ??= new Uint8Array(attachment.bytes);
    bytes.set(part, index * FILE_PART_BYTES);
  }
  return bytes;
}
