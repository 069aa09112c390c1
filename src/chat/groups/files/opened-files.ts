import { decodeBase64, encodeMediaBase64 } from '@/core/crypto/codecs';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { readMediaParts } from '@/core/formats/part-pipelines';
import { parseVoice, type VoiceMessage } from '@/core/formats/voice-message';
import type { PreparedMediaContext } from '@/core/storage/media/prepared-media';
import type { MediaMessageRef } from '@/core/storage/media/prepared-media-identity';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import { filePart, mediaPrefix, readBlob } from '../sending/blob-space';
import { assertMessageAvailable, assertPendingAccess, checkMediaCancelled, resolveMessage } from './file-checks';
import { pendingFileStatus } from './file-status';
import { joinStored, markLocalAttachmentReady } from './files-on-device';
import { type FetchedGroupMedia, fetchRemoteMedia } from './media-fetch';
import { groupMediaPrefetch } from './part-prefetch';
import { CONTENT_CHANGED, invalidatePrepared, preparedMediaContext, verifiedMediaContext } from './prepared-files';
import { prefetchKey } from './remote-file';
import { fetchSecureMedia } from './secure-media';
import { CancellableMediaLoads } from './shared-loads';
import { hasSameFile } from './stored-message';

/** The bytes belong to whoever asked for them. */
export type GroupFile = { meta: Attachment; bytes: Uint8Array };

const NO_VOICE = 'Аудио отсутствует на этом устройстве.';

/** The files of messages, for whoever opens them: from what is kept ready, from the stored parts, or from the server. */
export class OpenedFiles {
  /** All who want the file of one message share the fetching. */
  private readonly loads = new CancellableMediaLoads();
  /** Messages of which a file may still be kept ready that isn't theirs any more. */
  private readonly outdated = new Map<string, MediaMessageRef>();

  constructor(private readonly chat: GroupCore) {}

  /** The whole file, for whoever works with it. */
  async attachmentData(given: GroupMessage, caller?: AbortSignal): Promise<GroupFile> {
    const { chat } = this;
    const signal = signalOf(chat, caller);
    checkMediaCancelled(signal);
    const message = resolveMessage(chat, given);
    assertMessageAvailable(chat, message);
    if (message.mediaDownload) {
      const saved = await this.locallySavedAttachment(message, signal);
      if (saved) {
        await markLocalAttachmentReady(chat, message, signal);
        await saved.context.assertAvailable();
        checkMediaCancelled(signal);
        const held = findGroupMessage(chat.messages, message);
        if (!held || held.mediaDownload || !hasSameFile(held, message)) throw new Error(CONTENT_CHANGED);
        assertMessageAvailable(chat, held);
        return { meta: parseAttachment(held.attachment), bytes: saved.bytes };
      }
      const { ready } = await pendingFileStatus(chat, message, false, signal);
      if (!ready) throw new Error('Файл ещё загружается.');
      groupMediaPrefetch(chat, prefetchKey(message))?.committed();
    }
    return this.materializeAttachment(message, signal);
  }

  async materializeAttachment(message: GroupMessage, signal?: AbortSignal): Promise<GroupFile> {
    const { chat } = this;
    const { storage } = chat.hub;
    const check = () => {
      if (message.mediaDownload) assertPendingAccess(chat, message, signal);
      checkMediaCancelled(signal);
      assertMessageAvailable(chat, message);
    };
    check();
    const context = findGroupMessage(chat.messages, message) && (await verifiedMediaContext(chat, message));
    const meta = parseAttachment(message.attachment);
    const prepared = context && (await storage.readPreparedMedia(context, message, signal));
    if (prepared) {
      check();
      if (prepared.length !== meta.bytes) throw new Error('Размер файла не совпадает.');
      return { meta, bytes: prepared };
    }
    const fetched = await this.ensureRemoteMedia(message, signal);
    const bytes = fetched?.bytes?.slice() ?? (await joinParts(chat, message, meta, signal));
    check();
    if (context) {
      await context.assertAvailable();
      await storage.savePreparedMedia(context, message, bytes, meta.name, signal);
      await context.assertAvailable();
      check();
    }
    return { meta, bytes };
  }

  async voiceData(given: GroupMessage, caller?: AbortSignal): Promise<VoiceMessage> {
    const { chat } = this;
    const signal = signalOf(chat, caller);
    checkMediaCancelled(signal);
    const { storage } = chat.hub;
    const message = resolveMessage(chat, given);
    assertMessageAvailable(chat, message);
    const { voice, mediaDownload } = message;
    if (!voice || mediaDownload) throw new Error(NO_VOICE);
    const context = findGroupMessage(chat.messages, message) && (await preparedMediaContext(chat, message));
    const prepared = context && (await storage.readPreparedMedia(context, message, signal));
    if (prepared) return parseVoice({ ...voice, base64: encodeMediaBase64(prepared) });
    const fetched = await this.ensureRemoteMedia(message, signal);
    const found = fetched?.voice ?? (await readBlob(chat, `${mediaPrefix(chat, message)}voice`, signal));
    if (!found) throw new Error(NO_VOICE);
    const recording = parseVoice(found);
    checkMediaCancelled(signal);
    assertMessageAvailable(chat, message);
    if (context) {
      await storage.savePreparedMedia(context, message, decodeBase64(recording.base64), 'voice.audio', signal);
      await context.assertAvailable();
    }
    return recording;
  }

  /** Nothing unless it is on this device whole. */
  async locallySavedAttachment(
    message: GroupMessage,
    signal?: AbortSignal,
  ): Promise<{ bytes: Uint8Array; context: PreparedMediaContext } | undefined> {
    if (!message.attachment) return undefined;
    const { chat } = this;
    const { storage } = chat.hub;
    checkMediaCancelled(signal);
    assertMessageAvailable(chat, message);
    const attachment = parseAttachment(message.attachment);
    const context = await verifiedMediaContext(chat, message);
    const prepared = await storage.readPreparedMedia(context, message, signal);
    if (prepared) {
      checkMediaCancelled(signal);
      await context.assertAvailable();
      return prepared.length === attachment.bytes ? { bytes: prepared, context } : undefined;
    }
    const bytes = await joinStored(chat, message, signal);
    if (!bytes || (await storage.digest(bytes)) !== attachment.digest) return undefined;
    await context.assertAvailable();
    await storage.savePreparedMedia(context, message, bytes, attachment.name, signal);
    await context.assertAvailable();
    return { bytes, context };
  }

  /** Drops the files that were kept ready for these messages, and those that an earlier call failed to drop. */
  async invalidatePreparedRows(rows: readonly MediaMessageRef[]): Promise<void> {
    const { outdated } = this;
    for (const { id, from, author } of rows) {
      outdated.set(`${author ?? from}:${id}`, author === undefined ? { id, from } : { id, from, author });
    }
    for (const [key, row] of outdated) {
      await invalidatePrepared(this.chat, row);
      if (outdated.get(key) === row) outdated.delete(key);
    }
  }

  close(): void {
    this.loads.clear();
  }

  /** Nothing for a file that the server doesn't have. */
  private async ensureRemoteMedia(message: GroupMessage, signal?: AbortSignal): Promise<FetchedGroupMedia | undefined> {
    checkMediaCancelled(signal);
    if (!message.secureMedia && !message.remote) return undefined;
    const load = (shared: AbortSignal) => {
      // A reader that can't give up wants it to the end.
      const own = signal && shared;
      return message.secureMedia
        ? fetchSecureMedia(this.chat, message, own)
        : fetchRemoteMedia(this.chat, message, own);
    };
    return this.loads.run(groupMessageKey(message), load, signal);
  }
}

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
