import { decodeBase64, encodeMediaBase64 } from '@/core/crypto/codecs';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { readMediaParts } from '@/core/formats/part-pipelines';
import { parseVoice, type VoiceMessage } from '@/core/formats/voice-message';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import { filePart, mediaPrefix, readBlob } from '../sending/blob-space';
import { assertMessageAvailable, assertPendingAccess, checkMediaCancelled, resolveMessage } from './file-checks';
import { askFileStatus } from './file-status';
import { groupMediaPrefetch } from './part-prefetch';
import { CONTENT_CHANGED } from './prepared-files';
import { prefetchKey } from './remote-file';
import { hasSameFile } from './stored-message';

/** The bytes belong to whoever asked for them. */
export type GroupFile = { meta: Attachment; bytes: Uint8Array };

const NO_VOICE = 'Аудио отсутствует на этом устройстве.';

export const mediaAccessOperations = {
  /** The whole file, for whoever works with it. */
  async attachmentData(this: GroupConversation, given: GroupMessage, caller?: AbortSignal): Promise<GroupFile> {
    const signal = signalOf(this, caller);
    checkMediaCancelled(signal);
    const message = resolveMessage(this, given);
    assertMessageAvailable(this, message);
    if (message.mediaDownload) {
      const saved = await this.locallySavedAttachment(message, signal);
      if (saved) {
        await this.markLocalAttachmentReady(message, signal);
        await saved.context.assertAvailable();
        checkMediaCancelled(signal);
        const held = findGroupMessage(this.messages, message);
        if (!held || held.mediaDownload || !hasSameFile(held, message)) throw new Error(CONTENT_CHANGED);
        assertMessageAvailable(this, held);
        return { meta: parseAttachment(held.attachment), bytes: saved.bytes };
      }
      const { ready } = await askFileStatus(this, message, false, signal);
      if (!ready) throw new Error('Файл ещё загружается.');
      groupMediaPrefetch(this, prefetchKey(message))?.committed();
    }
    return this.materializeAttachment(message, signal);
  },

  /** From what was kept ready, from the server, or from the stored parts. */
  async materializeAttachment(
    this: GroupConversation,
    message: GroupMessage,
    signal?: AbortSignal,
  ): Promise<GroupFile> {
    const { storage } = this.hub;
    const check = () => {
      if (message.mediaDownload) assertPendingAccess(this, message, signal);
      checkMediaCancelled(signal);
      assertMessageAvailable(this, message);
    };
    check();
    const context = findGroupMessage(this.messages, message) && (await this.verifiedMediaContext(message));
    const meta = parseAttachment(message.attachment);
    const prepared = context && (await storage.readPreparedMedia(context, message, signal));
    if (prepared) {
      check();
      if (prepared.length !== meta.bytes) throw new Error('Размер файла не совпадает.');
      return { meta, bytes: prepared };
    }
    const fetched = await this.ensureRemoteMedia(message, signal);
    const bytes = fetched?.bytes?.slice() ?? (await joinParts(this, message, meta, signal));
    check();
    if (context) {
      await context.assertAvailable();
      await storage.savePreparedMedia(context, message, bytes, meta.name, signal);
      await context.assertAvailable();
      check();
    }
    return { meta, bytes };
  },

  async voiceData(this: GroupConversation, given: GroupMessage, caller?: AbortSignal): Promise<VoiceMessage> {
    const signal = signalOf(this, caller);
    checkMediaCancelled(signal);
    const { storage } = this.hub;
    const message = resolveMessage(this, given);
    assertMessageAvailable(this, message);
    const { voice, mediaDownload } = message;
    if (!voice || mediaDownload) throw new Error(NO_VOICE);
    const context = findGroupMessage(this.messages, message) && (await this.preparedMediaContext(message));
    const prepared = context && (await storage.readPreparedMedia(context, message, signal));
    if (prepared) return parseVoice({ ...voice, base64: encodeMediaBase64(prepared) });
    const fetched = await this.ensureRemoteMedia(message, signal);
    const found = fetched?.voice ?? (await readBlob(this, `${mediaPrefix(this, message)}voice`, signal));
    if (!found) throw new Error(NO_VOICE);
    const recording = parseVoice(found);
    checkMediaCancelled(signal);
    assertMessageAvailable(this, message);
    if (context) {
      await storage.savePreparedMedia(context, message, decodeBase64(recording.base64), 'voice.audio', signal);
      await context.assertAvailable();
    }
    return recording;
  },
};

/** Only screens give up a file that they no longer show. */
function signalOf({ hub }: GroupCore, signal: AbortSignal | undefined): AbortSignal | undefined {
  return hub.hooks.cancelInactiveMedia ? signal : undefined;
}

async function joinParts(
  chat: GroupCore,
  message: GroupMessage,
  attachment: Attachment,
  signal: AbortSignal | undefined,
): Promise<Uint8Array> {
  const bytes = new Uint8Array(attachment.bytes);
  await readMediaParts(attachment.parts, signal, async (index, runSignal) => {
    bytes.set(decodeBase64(await filePart(chat, message, attachment, index, runSignal)), index * FILE_PART_BYTES);
  });
  if ((await chat.hub.storage.digest(bytes)) !== attachment.digest) {
    throw new Error('Контрольная сумма файла не совпадает.');
  }
  return bytes;
}
