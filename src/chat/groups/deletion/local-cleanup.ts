import { findGroupMessage, mergeGroupMessages } from '@/model/messages/groups/group-merge';
import { deleteGroupMessage } from '@/model/messages/groups/group-messages';
import { type GroupMessage, groupMessageKey, type MessageRef } from '@/model/messages/message-records';
import type { NamedMessage } from '../../open-chat';
import type { GroupConversation } from '../conversation/group-conversation';
import { invalidatePrepared } from '../files/prepared-files';
import { mediaPrefix } from '../sending/blob-space';
import { matchingMessages } from './deletion-status';
import { eraseLeftovers } from './leftovers';

const NO_FILE = 'Файл больше недоступен. Обновите список.';

export const localCleanupOperations = {
  /** Makes tombstones of the messages, and takes their files along. */
  deleteLocal(this: GroupConversation, selection: readonly NamedMessage[]): Promise<void> {
    return this.serial(async () => {
      const tombstones = matchingMessages(this, selection)
        .filter(({ deleted }) => !deleted)
        .map(message => deleteGroupMessage(message));
      if (tombstones.length) {
        await this.change(record => ({ ...record, messages: mergeGroupMessages(record.messages, tombstones) }));
      }
      await eraseLeftovers(this);
    });
  },

  /** The files alone: the messages stay. */
  removeLocalMedia(this: GroupConversation, selection: readonly NamedMessage[]): Promise<void> {
    return this.serial(async () => {
      this.assertMediaProfile();
      const selected = selection.map(({ author, id, from }): MessageRef => {
        if (author === undefined) throw new Error('Автор сообщения не найден.');
        const message = findGroupMessage(this.messages, { author, id });
        const hasFile = message?.from === from && (message.attachment ?? message.voice) !== undefined;
        if (!hasFile || message.deleted) throw new Error(NO_FILE);
        if (isLeaving(message)) throw new Error('Дождитесь завершения отправки файла.');
        return { author, id };
      });
      if (!selected.length) return;
      await this.change(record => {
        this.assertMediaProfile();
        for (const ref of selected) {
          const message = findGroupMessage(record.messages, ref);
          if (!message || message.deleted || isLeaving(message)) throw new Error(NO_FILE);
        }
        const removed = new Map(
          [...(record.localMediaRemoved ?? []), ...selected].map(ref => [groupMessageKey(ref), ref]),
        );
        return { ...record, localMediaRemoved: [...removed.values()] };
      });
      this.assertMediaProfile();
      await this.purgeRemovedMedia(selected);
      this.assertMediaProfile();
    });
  },

  /** Deletes files that the record calls removed, those of an earlier run that was cut short as well. */
  async purgeRemovedMedia(this: GroupConversation, entries: readonly MessageRef[]): Promise<void> {
    const { pendingLocalMediaCleanup: pending, hub, publicKey } = this;
    for (const { author, id } of entries) pending.set(groupMessageKey({ author, id }), { author, id });
    for (const [key, entry] of [...pending]) {
      this.assertMediaProfile();
      const message = { ...entry, from: entry.author === publicKey ? 'me' : 'peer' } as const;
      await hub.storage.blobRemovePrefix(mediaPrefix(this, message));
      await invalidatePrepared(this, message);
      if (pending.get(key) === entry) pending.delete(key);
    }
    await eraseLeftovers(this);
  },
};

const isLeaving = ({ from, status }: GroupMessage) => from === 'me' && status === 'pending';
