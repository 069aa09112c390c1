import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { type GroupMessage, groupMessageKey, type MessageRef } from '@/model/messages/message-records';
import type { NamedMessage } from '../../open-chat';
import type { GroupCore } from '../conversation/group-core';
import { invalidatePrepared } from '../files/prepared-files';
import { mediaPrefix } from '../sending/blob-space';
import { eraseLeftovers } from './leftovers';

const NO_FILE = 'Файл больше недоступен. Обновите список.';

/** The files that the user removed from this device. Their messages stay. */
export class RemovedFiles {
  /** Those that may still lie on the disk. */
  private readonly left = new Map<string, MessageRef>();

  constructor(private readonly chat: GroupCore) {}

  removeLocalMedia(selection: readonly NamedMessage[]): Promise<void> {
    const { chat } = this;
    return chat.serial(async () => {
      chat.assertMediaProfile();
      const selected = selection.map(({ author, id, from }): MessageRef => {
        if (author === undefined) throw new Error('Автор сообщения не найден.');
        const message = findGroupMessage(chat.messages, { author, id });
        const hasFile = message?.from === from && (message.attachment ?? message.voice) !== undefined;
        if (!hasFile || message.deleted) throw new Error(NO_FILE);
        if (isLeaving(message)) throw new Error('Дождитесь завершения отправки файла.');
        return { author, id };
      });
      if (!selected.length) return;
      await chat.change(record => {
        chat.assertMediaProfile();
        for (const ref of selected) {
          const message = findGroupMessage(record.messages, ref);
          if (!message || message.deleted || isLeaving(message)) throw new Error(NO_FILE);
        }
        const removed = new Map(
          [...(record.localMediaRemoved ?? []), ...selected].map(ref => [groupMessageKey(ref), ref]),
        );
        return { ...record, localMediaRemoved: [...removed.values()] };
      });
      chat.assertMediaProfile();
      await this.purgeRemovedMedia(selected);
      chat.assertMediaProfile();
    });
  }

  /** Takes files that the record calls removed from the disk, those of an earlier run that was cut short as well. */
  async purgeRemovedMedia(entries: readonly MessageRef[]): Promise<void> {
    const { chat, left } = this;
    for (const { author, id } of entries) left.set(groupMessageKey({ author, id }), { author, id });
    for (const [key, entry] of [...left]) {
      chat.assertMediaProfile();
      const message = { ...entry, from: entry.author === chat.publicKey ? 'me' : 'peer' } as const;
      await chat.hub.storage.blobRemovePrefix(mediaPrefix(chat, message));
      await invalidatePrepared(chat, message);
      if (left.get(key) === entry) left.delete(key);
    }
    await eraseLeftovers(chat);
  }
}

const isLeaving = ({ from, status }: GroupMessage) => from === 'me' && status === 'pending';
