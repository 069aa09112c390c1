import type { VoiceMessage } from '@/core/formats/voice-message';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';
import { checkMediaCancelled } from './file-checks';
import { fetchFile, fetchVoice } from './remote-file';
import { fetchSecureMedia } from './secure-media';

export type FetchedGroupMedia = { bytes?: Uint8Array; voice?: VoiceMessage };

export const mediaFetchOperations = {
  /** All who want the file of one message share the fetching. */
  async ensureRemoteMedia(
    this: GroupConversation,
    message: GroupMessage,
    signal?: AbortSignal,
  ): Promise<FetchedGroupMedia | undefined> {
    checkMediaCancelled(signal);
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
    checkMediaCancelled(signal);
    this.assertOpen();
    if (message.deleted || message.remote?.recipientEpoch !== this.epoch) {
      throw new Error('Файл уже недоступен в истории сервера.');
    }
    return message.voice ? { voice: await fetchVoice(this, message, signal) } : fetchFile(this, message, signal);
  },
};
