import { tryAll } from '@/chat/try-all';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { type PersonalDeletionCommand, parsePersonalDeletionCommand } from '@/model/messages/deletion-marks';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { isHistoryRef } from '@/model/messages/tombstones';
import { pendingMessageWithdrawal } from '@/model/messages/withdrawals';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import type { Conversation } from '../conversation/conversation';
import { chooseRoad, type Road } from '../conversation/secure-road';
import { type KeptPacket, keepDeletion } from './kept-packets';
import { type MessageContent, removeContent } from './message-content';

/** Deletes own messages for both sides. From the moment in which it is stored, it happens whatever becomes of the app. */
export async function deleteMessagesForAll(chat: Conversation, refs: readonly HistoryRef[]): Promise<void> {
  const road = await chooseRoad(chat);
  chat.assertOpen();
  const messages = await chat.serialize(async () => {
    const own = await findDeletable(chat, refs);
    await chat.locations.stopRunningLocations(own);
    await storeCommands(chat, road, own);
    for (const { id } of own) chat.departures.queue.abortRunning(id);
    if (own.length) await chat.commit([]);
    return own;
  });
  chat.outbox.sendDue();
  chat.locations.flushLocations().catch(() => {});
  try {
    await tryAll(messages, message => cleanMessageDeletion(chat, message));
  } finally {
    chat.wakeMessageDeletions();
  }
}

export function messageDeletionKey(chat: Conversation, id: string): string {
  return `${chat.historyKey}:delete-all:me:${id}`;
}

export async function isDeletedForAll(chat: Conversation, id: string): Promise<boolean> {
  return (await keyValueStore.getItem(messageDeletionKey(chat, id))) !== null;
}

export function keepMessageDeletion(chat: Conversation, road: Road, id: string): KeptPacket {
  return keepDeletion(chat, road, { messageDeletion: { v: 1, ids: [id] } });
}

/** Notes how far a deletion has come. */
export async function changeMessageDeletion(
  chat: Conversation,
  id: string,
  done: Pick<PersonalDeletionCommand, 'revoked' | 'sent' | 'cleaned'>,
): Promise<void> {
  await socialLetterStorage.changeRevocation(messageDeletionKey(chat, id), stored => {
    if (stored === null) throw new Error('Не найдена сохранённая команда удаления.');
    return encryptLocal({ ...openCommand(stored, id, chat.identity), ...done }, chat.identity, randomBytes);
  });
}

/** Removes what is stored of a message that was deleted for both sides. */
export function cleanMessageDeletion(chat: Conversation, message: MessageContent): Promise<void> {
  return chat.changeRuns(`clean ${message.id}`, async () => {
    chat.departures.queue.cancelPending(message.id);
    await removeContent(chat, [message]);
    // A send that still runs may leave something behind.
    if (!chat.departures.attempts.has(message.id)) await changeMessageDeletion(chat, message.id, { cleaned: true });
  });
}

export function openCommand(sealed: string, id: string, identity: Identity): PersonalDeletionCommand {
  return parsePersonalDeletionCommand(decryptLocal(sealed, identity), id);
}

/** The messages that are still there to be deleted. */
export function findMessages(chat: Conversation, refs: readonly HistoryRef[]): ChatMessage[] {
  if (!refs.every(isHistoryRef)) throw new Error('Неверный список сообщений.');
  const found = new Set(refs.flatMap(ref => findMessage(chat.messages, ref) ?? []));
  return [...found].filter(message => !message.deleted);
}

/** Of these messages those that aren't being deleted for both sides already. */
async function findDeletable(chat: Conversation, refs: readonly HistoryRef[]): Promise<ChatMessage[]> {
  const present = new Map(findMessages(chat, refs).map(message => [message.id, message]));
  const commands = await keyValueStore.multiGet(refs.map(({ id }) => messageDeletionKey(chat, id)));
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
      ...keepMessageDeletion(chat, road, id),
      ...(pendingWithdrawal && { pendingWithdrawal }),
    };
    return [messageDeletionKey(chat, id), encryptLocal(command, chat.identity, randomBytes)] as const;
  });
  await keyValueStore.multiSet(commands);
  for (const [key] of commands) chat.messageDeletions.add(key);
}
