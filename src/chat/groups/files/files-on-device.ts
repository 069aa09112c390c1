import { parseAttachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import type { PreparedMediaContext } from '@/core/storage/media/prepared-media';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import { assertMessageAvailable, checkMediaCancelled } from './file-checks';
import { changeComing, withFile } from './stored-message';
import { readStoredPart } from './stored-parts';

export const filesOnDeviceOperations = {
  /** Nothing unless it is here whole. */
  async locallySavedAttachment(
    this: GroupConversation,
    message: GroupMessage,
    signal?: AbortSignal,
  ): Promise<{ bytes: Uint8Array; context: PreparedMediaContext } | undefined> {
    if (!message.attachment) return undefined;
    const { storage } = this.hub;
    checkMediaCancelled(signal);
    assertMessageAvailable(this, message);
    const attachment = parseAttachment(message.attachment);
    const context = await this.verifiedMediaContext(message);
    const prepared = await storage.readPreparedMedia(context, message, signal);
    if (prepared) {
      checkMediaCancelled(signal);
      await context.assertAvailable();
      return prepared.length === attachment.bytes ? { bytes: prepared, context } : undefined;
    }
    const bytes = await joinStored(this, message, signal);
    if (!bytes || (await storage.digest(bytes)) !== attachment.digest) return undefined;
    await context.assertAvailable();
    await storage.savePreparedMedia(context, message, bytes, attachment.name, signal);
    await context.assertAvailable();
    return { bytes, context };
  },

  async markLocalAttachmentReady(this: GroupConversation, message: GroupMessage, signal?: AbortSignal): Promise<void> {
    await this.serial(async () => {
      checkMediaCancelled(signal);
      assertMessageAvailable(this, message);
      await changeComing(this, message, withFile);
    });
  },
};

/** The stored parts, put together; nothing as soon as one is missing. */
async function joinStored(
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
