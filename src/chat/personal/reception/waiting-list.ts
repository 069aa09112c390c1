/*
 * Builds small encrypted lists that are kept per chat, under the chat's history key and the name
 * of the list. Reading decrypts and checks the whole list; adding and removing do so inside one
 * storage change, which then writes the whole list back. An absent list and an empty one are the
 * same.
 */
import type { UnknownRecord } from '@/basics/record-checks';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { HISTORY_LIMIT } from '@/model/messages/message-records';
import { randomBytes } from '@/platform/random';
import type { ChatCore } from '../conversation/chat-core';

/** What a chat has yet to do for messages of the secure protocol, stored beside its history, the oldest first. */
type WaitingList = {
  read(chat: ChatCore): Promise<readonly UnknownRecord[]>;
  /** Does nothing when an entry is there that `isSame` accepts. */
  add(chat: ChatCore, entry: UnknownRecord, isSame: (other: UnknownRecord) => boolean): Promise<void>;
  remove(chat: ChatCore, isDone: (entry: UnknownRecord) => boolean): Promise<void>;
};

export function createWaitingList(name: string, texts: { damaged: string; full: string }): WaitingList {
  const keyOf = ({ historyKey }: ChatCore) => `${historyKey}:${name}`;

  function open(text: string | null, { identity }: ChatCore): UnknownRecord[] {
    const entries: unknown = text === null ? [] : decryptLocal(text, identity);
    // `add` refuses to go beyond this limit, so a longer list can't have come from it.
    if (!Array.isArray(entries) || entries.length > HISTORY_LIMIT) throw new Error(texts.damaged);
    return entries;
  }

  function change(chat: ChatCore, update: (entries: UnknownRecord[]) => UnknownRecord[]): Promise<void> {
    return socialLetterStorage.change(keyOf(chat), text => {
      const entries = open(text, chat);
      const next = update(entries);
      // The same array means that nothing has changed: the stored text stays, without a new
      // encryption.
      if (next === entries) return text;
      return next.length ? encryptLocal(next, chat.identity, randomBytes) : null;
    });
  }

  return {
    read: async chat => open(await socialLetterStorage.get(keyOf(chat)), chat),
    add: (chat, entry, isSame) =>
      change(chat, entries => {
        // Comes before the limit: an entry that is already there is no failure, even in a full
        // list.
        if (entries.some(isSame)) return entries;
        if (entries.length === HISTORY_LIMIT) throw new Error(texts.full);
        return [...entries, entry];
      }),
    // `filter` makes a new array even if it drops nothing, hence the look with `some` first.
    remove: (chat, isDone) =>
      change(chat, entries => (entries.some(isDone) ? entries.filter(entry => !isDone(entry)) : entries)),
  };
}
