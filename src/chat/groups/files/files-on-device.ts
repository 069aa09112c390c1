import { parseAttachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import type { PreparedMediaContext } from '@/core/storage/media/prepared-media';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';
import { changeComing, withFile } from './stored-message';
import { readStoredPart } from './stored-parts';

export const filesOnDeviceOperations = {
  /** Files that are complete on the device need no fetching. Looks for them in the background. */
  async restoreLocalReadyMedia(this: GroupConversation): Promise<void> {
    if (!this.closed) this.runs('files on the device', () => findComplete(this));
  },

  /** Nothing unless it is here whole. */
  async locallySavedAttachment(
    this: GroupConversation,
    message: GroupMessage,
    signal?: AbortSignal,
  ): Promise<{ bytes: Uint8Array; context: PreparedMediaContext } | undefined> {
    if (!message.attachment) return undefined;
    const { storage } = this.hub;
    this.checkMediaCancelled(signal);
    this.assertMessageAvailable(message);
    const attachment = parseAttachment(message.attachment);
    const context = await this.verifiedMediaContext(message);
    const prepared = await storage.readPreparedMedia(context, message, signal);
    if (prepared) {
      this.checkMediaCancelled(signal);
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
      this.checkMediaCancelled(signal);
      this.assertMessageAvailable(message);
      await changeComing(this, message, withFile);
    });
  },
};

/** Goes on to the next message when one fails: that is fetched, or tried again when somebody opens it. */
async function findComplete(chat: GroupConversation): Promise<void> {
  for (const message of chat.pendingWork().downloads) {
    const { attachment } = message;
    if (!attachment) continue;
    const key = groupMessageKey(message);
    const file = `${key}:${attachment.digest}`;
    if (chat.restoredLocalReady.has(file) || chat.progressiveReceives.has(key)) continue;
    chat.restoredLocalReady.add(file);
    try {
      if (await chat.locallySavedAttachment(message)) await chat.markLocalAttachmentReady(message);
    } catch {}
  }
}

/** The stored parts, put together; nothing as soon as one is missing. */
async function joinStored(
  chat: GroupConversation,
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
