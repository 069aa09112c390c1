import { throwIfAborted } from '@/basics/abort';
import { sharedTime } from '@/basics/shared-time';
import { sameKeys } from '@/core/crypto/identity';
import type { VoiceMessage } from '@/core/formats/voice-message';
import { MEDIA_REMOVED } from '@/core/storage/media/prepared-media';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';
import { fetchFile, fetchVoice } from './remote-file';
import { fetchSecureMedia } from './secure-media';

export type FetchedGroupMedia = { bytes?: Uint8Array; voice?: VoiceMessage };

/** The file can't be had any more, here or from the server: nobody needs to try again. */
export class MediaGoneError extends Error {
  override name = 'MediaGoneError';
  readonly status = 410;

  constructor() {
    super('Файл больше недоступен.');
  }
}

export const mediaFetchOperations = {
  checkMediaCancelled(this: GroupConversation, signal?: AbortSignal): void {
    throwIfAborted(signal, 'Загрузка отменена.');
  },

  assertMessageAvailable(this: GroupConversation, message: GroupMessage): void {
    this.assertOpen();
    if (this.localMediaRemoved.has(groupMessageKey(message))) throw new Error(MEDIA_REMOVED);
    if (message.deleted || findGroupMessage(this.messages, message)?.deleted) throw new Error('Сообщение удалено.');
  },

  /** Fails for a file that may no longer be fetched. */
  assertPendingAccess(this: GroupConversation, message: GroupMessage, signal?: AbortSignal): void {
    this.checkMediaCancelled(signal);
    this.assertMessageAvailable(message);
    const { hub, epoch, readOnly, mediaIdentity } = this;
    const { remote } = message;
    const held = findGroupMessage(this.messages, message);
    const isThere =
      remote &&
      held &&
      !readOnly &&
      !held.serverDeleted &&
      held.remote?.wireId === remote.wireId &&
      held.remote.recipientEpoch === epoch &&
      held.remote.expiresAt > sharedTime() &&
      sameKeys(hub.identity, mediaIdentity);
    if (!isThere) throw new MediaGoneError();
  },

  /** The stored copy, or the message itself. */
  resolveMessage(this: GroupConversation, message: GroupMessage): GroupMessage {
    const { id, from, author } = message;
    const held = author
      ? findGroupMessage(this.messages, message)
      : this.messages.find(other => other.id === id && other.from === from);
    return held?.from === from ? held : message;
  },

  /** All who want the file of one message share the fetching. */
  async ensureRemoteMedia(
    this: GroupConversation,
    message: GroupMessage,
    signal?: AbortSignal,
  ): Promise<FetchedGroupMedia | undefined> {
    this.checkMediaCancelled(signal);
    if (!message.secureMedia && !message.remote) return undefined;
    const load = (shared: AbortSignal) => {
      // A reader that can't give up wants it to the end.
      const own = signal && shared;
      return message.secureMedia ? fetchSecureMedia(this, message, own) : this.fetchRemoteMedia(message, own);
    };
    return this.mediaLoads.run(groupMessageKey(message), load, signal);
  },

  async fetchRemoteMedia(
    this: GroupConversation,
    message: GroupMessage,
    signal?: AbortSignal,
  ): Promise<FetchedGroupMedia | undefined> {
    this.checkMediaCancelled(signal);
    this.assertOpen();
    if (message.deleted || message.remote?.recipientEpoch !== this.epoch) {
      throw new Error('Файл уже недоступен в истории сервера.');
    }
    return message.voice ? { voice: await fetchVoice(this, message, signal) } : fetchFile(this, message, signal);
  },
};
