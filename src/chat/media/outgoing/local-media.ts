/*
 * Reads a message's attachment from local storage and decides whether a prepared copy of its media
 * may still be shown. The methods run with a conversation as `this` and share its message list,
 * identity and peer. Loading tries local storage first and turns to the secure download once. The
 * prepared-media context instead gives a check that compares the stored message and the deletion
 * marks with the moment it was made.
 */
import { assertAttachmentReady, type LoadedAttachment, loadAttachment } from '@/core/storage/media/attachment-store';
import { mediaRemovedKey } from '@/core/storage/media/personal-media-guards';
import { guardPreparedMediaContext, type PreparedMediaContext } from '@/core/storage/media/prepared-media';
import { findMessage } from '@/model/messages/history-merge';
import { preparedHeader } from '@/model/messages/local/chat-loaders';
import { type ChatMessage, historyKey as nameOf } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store';
import type { Conversation } from '../../personal/conversation/conversation';

export const localMediaOperations = {
  /** The file of a message, from this device; that of a secure message is fetched when it isn't here yet. */
  async attachmentData(this: Conversation, message: ChatMessage, signal?: AbortSignal): Promise<LoadedAttachment> {
    const { identity, peer } = this;
    const { id, from, attachment } = message;
    if (!attachment) throw new Error('В сообщении нет файла.');
    const load = () => loadAttachment(identity, peer, from, id, attachment, signal);
    try {
      // The `await` matters: without it a rejected load would leave the method without reaching
      // the catch below.
      return await load();
    } catch (error) {
      const stored = findMessage(this.messages, message);
      // The first error stands unless the stored message, which may be newer than the one passed
      // in, is secure and not deleted.
      if (!stored?.secureMedia || stored.deleted) throw error;
      await this.finishSecureAttachment(stored);
      // The second load is the last, so its failure goes to the caller.
      return load();
    }
  },

  /** What keeps the prepared copy of a message's media from being shown once the message is gone. */
  preparedMediaContext(this: Conversation, message: ChatMessage): PreparedMediaContext {
    const { identity, peer, historyKey } = this;
    const { id, from } = message;
    // Taken once, when the context is made; a later change of the message's header makes the
    // context useless.
    const header = preparedHeader(message);
    const requireShown = () => {
      this.assertOpen();
      const stored = findMessage(this.messages, message);
      // Without an expiry the limit is infinity, so the message doesn't expire; one that expires
      // exactly now is already gone.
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
        const marks = [`${historyKey}:deleted:${nameOf(message)}`, mediaRemovedKey(identity.publicKey, peer, message)];
        if (from === 'me') marks.push(this.messageDeletionKey(id));
        if (statusStory) marks.push(this.storyDeletionKey(from, statusStory.id));
        const found = await keyValueStore.multiGet(marks);
        // Any stored value counts as a mark, even an empty string; only null means that there is
        // none.
        if (found.some(([, mark]) => mark !== null)) throw new Error('Медиа удалено.');
        // The message may have been deleted or have expired during the awaits above, so it is
        // looked up again.
        requireShown();
      },
    };
    return guardPreparedMediaContext(context, message);
  },
};
