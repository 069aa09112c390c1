/*
 * Gives out the media of a message from this device and decides whether a prepared copy of it may
 * still be shown. `attachmentData` returns bytes, and for a streamed video it reads them from the
 * file that `mediaV2Resource` finds. An ordinary file comes from the attachment store, and a
 * secure one is fetched once if the store can't give it. `preparedMediaContext` returns a check
 * that can be called again and again. All of them look the message up in the history, because the
 * object they are given may be out of date.
 */
import { throwIfAborted } from '@/basics/abort';
import type { Attachment } from '@/core/formats/attachment';
import {
  assertAttachmentReady,
  attachmentFile,
  isMissingFile,
  type LoadedAttachment,
  loadAttachment,
} from '@/core/storage/media/attachment-store';
import { mediaRemovedKey } from '@/core/storage/media/personal-media-guards';
import {
  guardPreparedMediaContext,
  MEDIA_REMOVED,
  type PreparedMediaContext,
} from '@/core/storage/media/prepared-media';
import { findMessage } from '@/model/messages/history-merge';
import { preparedHeader } from '@/model/messages/local/chat-loaders';
import { type ChatMessage, type HistoryRef, historyKey as nameOf } from '@/model/messages/message-records';
import type { VideoCopy } from '@/native/streaming-video';
import { files } from '@/platform/files';
import { keyValueStore } from '@/platform/key-value-store';
import { messageDeletionKey } from '../changes/deletion-commands';
import { storyDeletionKey } from '../changes/story-deletion-marks';
import type { ChatCore } from '../conversation/chat-core';
import { isDiskFull, type SecureFiles } from '../reception/secure-files';

export type VideoResource = VideoCopy & Pick<Attachment, 'name' | 'mime'>;

/** The file of a message, from this device; that of a secure message is fetched when it isn't here yet. */
export async function attachmentData(
  chat: ChatCore & { readonly secureFiles: SecureFiles },
  message: ChatMessage,
  signal?: AbortSignal,
): Promise<LoadedAttachment> {
  const { identity, peer } = chat;
  const { id, from, attachment } = message;
  if (!attachment) throw new Error('В сообщении нет файла.');
  if (message.mediaV2) {
    const { uri } = await mediaV2Resource(chat, message, signal);
    return { meta: attachment, bytes: await files.read(uri) };
  }
  const load = () => loadAttachment(identity, peer, from, id, attachment, signal);
  try {
    return await load();
  } catch (error) {
    const stored = findMessage(chat.messages, message);
    // A pending file without `secureMedia` can't be fetched from here, so the caller hears that it
    // is still loading and not that it is missing.
    const isComing = stored?.mediaDownload === 'pending' && !stored.secureMedia;
    if (isComing && isMissingFile(error)) throw new Error('Файл ещё загружается.');
    // Whoever has stopped looking needs nothing from the server, nor does a file that lacks only the room to be shown.
    if (signal?.aborted || isDiskFull(error) || !stored?.secureMedia || stored.deleted) throw error;
    await chat.secureFiles.finishSecureAttachment(stored);
    // Tried once more only. If the file can't be loaded even now, the caller gets that error.
    return load();
  }
}

/** The file of a streamed video. One that still comes in can be played from its beginning, and grows meanwhile. */
export async function mediaV2Resource(
  chat: ChatCore,
  ref: HistoryRef,
  signal: AbortSignal = chat.historySignal(),
): Promise<VideoResource> {
  const runtime = chat.hooks.mediaV2();
  const message = findMessage(chat.messages, ref);
  // Needs the streaming runtime and a message that still exists; a reference to a deleted one
  // gives no file.
  if (!runtime || !message?.attachment || !message.mediaV2 || message.deleted) {
    throw new Error('Локальная копия потокового видео недоступна.');
  }
  const { id, from, mediaV2 } = message;
  const { name, mime, bytes: reserved } = message.attachment;
  throwIfAborted(signal, 'Загрузка отменена.');
  if (mediaV2.state === 'open') {
    const playable = runtime.playableResource(id);
    if (!playable) throw new Error('Видео ещё готовится к просмотру.');
    // The file is still growing, so the size given is the one reserved in the attachment. Only a
    // video that is no longer open has `actualBytes`.
    return { uri: playable.uri, bytes: reserved, name, mime };
  }
  const { digest, actualBytes: bytes } = mediaV2;
  // The runtime keeps sent and received transfers apart, so an own video must be looked for among
  // those sent.
  const direction = from === 'me' ? 'send' : 'receive';
  // A restored backup has brought it in parts.
  const restored = await attachmentFile(chat.identity, chat.peer, from, id, message.attachment, signal);
  const copy = restored ?? (await runtime.resource({ transferId: id, direction, digest, bytes, signal }));
  // The chat may have been closed while the copy was looked for.
  chat.assertOpen();
  // Holds for a restored copy as well: if 1,000 bytes were announced, a file of 999 is refused and
  // not played to a sudden end.
  if (!copy?.uri || copy.bytes !== bytes) throw new Error('Локальная копия потокового видео повреждена.');
  return { uri: copy.uri, bytes, name, mime };
}

/** What keeps the prepared copy of a message's media from being shown once the message is gone. */
export function preparedMediaContext(chat: ChatCore, message: ChatMessage): PreparedMediaContext {
  const { identity, peer, historyKey } = chat;
  const { id, from } = message;
  // Remembers how the message looked when its copy was prepared. If the one in the history differs
  // later, the copy belongs to something else.
  const header = preparedHeader(message);
  const requireShown = () => {
    chat.assertOpen();
    const stored = findMessage(chat.messages, message);
    // A message without a status story never expires. A story is gone at the very millisecond of
    // `expiresAt`, not one later.
    const isExpired = (stored?.statusStory?.expiresAt ?? Number.POSITIVE_INFINITY) <= Date.now();
    if (!stored || stored.deleted || isExpired || preparedHeader(stored) !== header) {
      throw new Error('Медиа больше недоступно.');
    }
    return stored;
  };
  const context: PreparedMediaContext = {
    identity,
    scope: `personal:${peer}`,
    assertAvailable: async () => {
      const { statusStory } = requireShown();
      await assertAttachmentReady(identity, peer, from, id);
      // Deletion leaves marks in storage, and a single one is enough to withhold the media even
      // while the history still shows the message. Own messages and stories have further marks of
      // their own.
      const marks = [`${historyKey}:deleted:${nameOf(message)}`, mediaRemovedKey(identity.publicKey, peer, message)];
      if (from === 'me') marks.push(messageDeletionKey(chat, id));
      if (statusStory) marks.push(storyDeletionKey(historyKey, from, statusStory.id));
      const found = await keyValueStore.multiGet(marks);
      if (found.some(([, mark]) => mark !== null)) throw new Error(MEDIA_REMOVED);
      // Once more, because the message can be deleted or can expire while the store and the marks
      // are being read.
      requireShown();
    },
  };
  return guardPreparedMediaContext(context, message);
}
