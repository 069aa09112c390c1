/*
 * Stores, reads and updates the sealed command that records an own message as deleted for both
 * sides. The key is built from the history key and the message id, and the presence of a value is
 * enough to count as deleted. Progress is merged into the same value, so a deletion can go on
 * after a restart.
 */
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { type PersonalDeletionCommand, parsePersonalDeletionCommand } from '@/model/messages/deletion-marks';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import type { ChatCore } from '../conversation/chat-core';
import type { Road } from '../conversation/secure-road';
import { type KeptPacket, keepDeletion } from './kept-packets';

/** Where it stands that an own message is deleted for both sides. It stays for good, and keeps the message deleted. */
export function messageDeletionKey({ historyKey }: Pick<ChatCore, 'historyKey'>, id: string): string {
  return `${historyKey}:delete-all:me:${id}`;
}

/**
 * Looks only at whether a value exists and doesn't open it.
 */
export async function isDeletedForAll(chat: Pick<ChatCore, 'historyKey'>, id: string): Promise<boolean> {
  return (await keyValueStore.getItem(messageDeletionKey(chat, id))) !== null;
}

/**
 * The id from the key goes to the parser along with the decrypted content.
 */
export function openCommand(sealed: string, id: string, identity: Identity): PersonalDeletionCommand {
  return parsePersonalDeletionCommand(decryptLocal(sealed, identity), id);
}

export function keepMessageDeletion(chat: ChatCore, road: Road, id: string): KeptPacket {
  return keepDeletion(chat, road, { messageDeletion: { v: 1, ids: [id] } });
}

/** Notes how far a deletion has come. */
export async function changeMessageDeletion(
  chat: ChatCore,
  id: string,
  done: Pick<PersonalDeletionCommand, 'revoked' | 'sent' | 'cleaned'>,
): Promise<void> {
  // Merges the given marks into the stored command: with revoked already set, a call with sent
  // leaves both set. A missing command throws instead of being created anew.
  await socialLetterStorage.changeRevocation(messageDeletionKey(chat, id), stored => {
    if (stored === null) throw new Error('Не найдена сохранённая команда удаления.');
    return encryptLocal({ ...openCommand(stored, id, chat.identity), ...done }, chat.identity, randomBytes);
  });
}
