/*
 * Deletes own messages for both sides by storing a sealed command per message before anything is
 * removed. Inside the chat's serial section the refs are checked, running locations stopped,
 * commands written and their ids noted for the later flush. Content is cleaned up after that,
 * outside the section, and what fails there is left to the flush, which works from the stored
 * commands.
 */
import { tryAll } from '@/chat/try-all';
import { encryptLocal } from '@/core/crypto/local-sealing';
import type { PersonalDeletionCommand } from '@/model/messages/deletion-marks';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { isHistoryRef } from '@/model/messages/tombstones';
import { pendingMessageWithdrawal } from '@/model/messages/withdrawals';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import { chooseRoad, type Road } from '../conversation/secure-road';
import { keepMessageDeletion, messageDeletionKey, openCommand } from './deletion-commands';

/** Deletes own messages for both sides. From the moment in which it is stored, it happens whatever becomes of the app. */
export async function deleteMessagesForAll(chat: Conversation, refs: readonly HistoryRef[]): Promise<void> {
  const { departures, deletions, locations } = chat;
  const road = await chooseRoad(chat);
  // The chat may have been closed while the road was being chosen.
  chat.assertOpen();
  const messages = await chat.serial(async () => {
    const own = await findDeletable(chat, refs);
    await locations.stopRunningLocations(own);
    // The ids are noted only after this write, so a write that fails leaves no note and aborts no
    // running send.
    await storeCommands(chat, road, own);
    for (const { id } of own) {
      deletions.noteForAll(id);
      departures.queue.abortRunning(id);
    }
    if (own.length) await chat.commit([]);
    return own;
  });
  chat.outbox.flushOutbox();
  locations.flushLocations().catch(() => {});
  try {
    // A message whose cleaning fails isn't marked as cleaned, so a flush takes it up again.
    await tryAll(messages, message => deletions.cleanMessageDeletion(message));
  } finally {
    deletions.flushMessageDeletions().catch(() => {});
  }
}

/** The messages that are still there to be deleted. */
export function findMessages({ messages }: ChatCore, refs: readonly HistoryRef[]): ChatMessage[] {
  if (!refs.every(isHistoryRef)) throw new Error('Неверный список сообщений.');
  // The set drops a message named twice, and refs that match nothing are left out.
  const found = new Set(refs.flatMap(ref => findMessage(messages, ref) ?? []));
  return [...found].filter(message => !message.deleted);
}

/** Of these messages those that aren't being deleted for both sides already. */
async function findDeletable(chat: ChatCore, refs: readonly HistoryRef[]): Promise<ChatMessage[]> {
  const present = new Map(findMessages(chat, refs).map(message => [message.id, message]));
  const commands = await keyValueStore.multiGet(refs.map(({ id }) => messageDeletionKey(chat, id)));
  // Results of multiGet are matched to the refs by position. One ref that isn't allowed throws and
  // rejects the whole call, before any command is stored. An own message that already has a
  // command passes even if it is gone from the history, and is then filtered out, so a repeated
  // deletion does nothing new.
  const deletable = refs.filter(({ id, from }, place) => {
    const command = commands[place]![1];
    const message = present.get(id);
    if (from !== 'me' || (command === null && (!message || message.statusStory || message.profileCover))) {
      throw new Error('Удалить у всех можно только свои сообщения.');
    }
    if (command !== null) openCommand(command, id, chat.identity);
    return command === null;
  });
  // A ref without a command got past the check only with a message present, so the lookup finds
  // one; the set removes duplicates.
  return [...new Set(deletable.map(({ id }) => present.get(id)!))];
}

async function storeCommands(chat: ChatCore, road: Road, messages: readonly ChatMessage[]): Promise<void> {
  const commands = messages.map(message => {
    const { id } = message;
    // Taken from the message now and kept in the command, because the flush has only the command
    // to work from.
    const pendingWithdrawal = pendingMessageWithdrawal(message);
    const command: PersonalDeletionCommand = {
      v: 1,
      id,
      from: 'me',
      ...keepMessageDeletion(chat, road, id),
      ...(pendingWithdrawal && { pendingWithdrawal }),
    };
    return [messageDeletionKey(chat, id), encryptLocal(command, chat.identity, randomBytes)] as const;
  });
  await keyValueStore.multiSet(commands);
}
