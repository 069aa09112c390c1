import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { type PersonalDeletionCommand, parsePersonalDeletionCommand } from '@/model/messages/deletion-marks';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { pendingMessageWithdrawal } from '@/model/messages/withdrawals';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import type { Conversation } from '../conversation/conversation';
import { findMessages, stopRunningLocations } from './delete-messages';
import { chooseRoad, keepDeletion, type Road } from './kept-packets';
import { type MessageContent, removeContent } from './message-content';
import { tryAll } from './try-all';

export const deleteForAllOperations = {
  /** Deletes own messages for both sides. From the moment in which it is stored, it happens whatever becomes of the app. */
  async deleteMessagesForAll(this: Conversation, refs: readonly HistoryRef[]): Promise<void> {
    const road = await chooseRoad(this);
    this.assertOpen();
    const messages = await this.serialize(async () => {
      const own = await findDeletable(this, refs);
      await stopRunningLocations(this, own);
      await storeCommands(this, road, own);
      for (const { id } of own) this.messageSendQueue.abortRunning(id);
      if (own.length) await this.commit([]);
      return own;
    });
    this.flushOutbox();
    this.locations.flushLocations().catch(() => {});
    try {
      await tryAll(messages, message => this.cleanMessageDeletion(message));
    } finally {
      this.wakeMessageDeletions();
    }
  },

  messageDeletionKey(this: Conversation, id: string): string {
    return `${this.historyKey}:delete-all:me:${id}`;
  },

  /** Notes how far a deletion has come. */
  async changeMessageDeletion(
    this: Conversation,
    id: string,
    done: Pick<PersonalDeletionCommand, 'revoked' | 'sent' | 'cleaned'>,
  ): Promise<void> {
    await socialLetterStorage.changeRevocation(this.messageDeletionKey(id), stored => {
      if (stored === null) throw new Error('Не найдена сохранённая команда удаления.');
      return encryptLocal({ ...openCommand(stored, id, this.identity), ...done }, this.identity, randomBytes);
    });
  },

  /** Removes what is stored of a message that was deleted for both sides. */
  cleanMessageDeletion(this: Conversation, message: MessageContent): Promise<void> {
    return this.changeRuns(`clean ${message.id}`, async () => {
      this.messageSendQueue.cancelPending(message.id);
      await removeContent(this, [message]);
      // A send that still runs may leave something behind.
      if (!this.messageRetries.has(message.id)) await this.changeMessageDeletion(message.id, { cleaned: true });
    });
  },
};

export function openCommand(sealed: string, id: string, identity: Identity): PersonalDeletionCommand {
  return parsePersonalDeletionCommand(decryptLocal(sealed, identity), id);
}

/** Of these messages those that aren't being deleted for both sides already. */
async function findDeletable(chat: Conversation, refs: readonly HistoryRef[]): Promise<ChatMessage[]> {
  const present = new Map(findMessages(chat, refs).map(message => [message.id, message]));
  const commands = await keyValueStore.multiGet(refs.map(({ id }) => chat.messageDeletionKey(id)));
  const deletable = refs.filter(({ id, from }, place) => {
    const command = commands[place]![1];
    const message = present.get(id);
    if (from !== 'me' || (command === null && (!message || message.statusStory || message.profileCover))) {
      throw new Error('Удалить у всех можно только свои сообщения.');
    }
    if (command !== null) openCommand(command, id, chat.identity);
    return command === null;
  });
  return [...new Set(deletable.map(({ id }) => present.get(id)!))];
}

async function storeCommands(chat: Conversation, road: Road, messages: readonly ChatMessage[]): Promise<void> {
  const commands = messages.map(message => {
    const { id } = message;
    const pendingWithdrawal = pendingMessageWithdrawal(message);
    const command: PersonalDeletionCommand = {
      v: 1,
      id,
      from: 'me',
      ...keepDeletion(chat, road, { messageDeletion: { v: 1, ids: [id] } }),
      ...(pendingWithdrawal && { pendingWithdrawal }),
    };
    return [chat.messageDeletionKey(id), encryptLocal(command, chat.identity, randomBytes)] as const;
  });
  await keyValueStore.multiSet(commands);
  for (const [key] of commands) chat.messageDeletions.add(key);
}
