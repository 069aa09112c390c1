import type { UnknownRecord } from '@/basics/record-checks';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { HISTORY_LIMIT } from '@/model/messages/message-records';
import { randomBytes } from '@/platform/random';
import type { Conversation } from '../conversation/conversation';

/** What a chat has yet to do for messages of the secure protocol, stored beside its history, the oldest first. */
export type WaitingList = {
  read(conversation: Conversation): Promise<readonly UnknownRecord[]>;
  /** Does nothing when an entry is there that `isSame` accepts. */
  add(conversation: Conversation, entry: UnknownRecord, isSame: (other: UnknownRecord) => boolean): Promise<void>;
  remove(conversation: Conversation, isDone: (entry: UnknownRecord) => boolean): Promise<void>;
};

export function createWaitingList(name: string, texts: { damaged: string; full: string }): WaitingList {
  const keyOf = ({ historyKey }: Conversation) => `${historyKey}:${name}`;

  function open(text: string | null, { identity }: Conversation): UnknownRecord[] {
    const entries: unknown = text === null ? [] : decryptLocal(text, identity);
    if (!Array.isArray(entries) || entries.length > HISTORY_LIMIT) throw new Error(texts.damaged);
    return entries;
  }

  function change(conversation: Conversation, update: (entries: UnknownRecord[]) => UnknownRecord[]): Promise<void> {
    return socialLetterStorage.change(keyOf(conversation), text => {
      const entries = open(text, conversation);
      const next = update(entries);
      if (next === entries) return text;
      return next.length ? encryptLocal(next, conversation.identity, randomBytes) : null;
    });
  }

  return {
    read: async conversation => open(await socialLetterStorage.get(keyOf(conversation)), conversation),
    add: (conversation, entry, isSame) =>
      change(conversation, entries => {
        if (entries.some(isSame)) return entries;
        if (entries.length === HISTORY_LIMIT) throw new Error(texts.full);
        return [...entries, entry];
      }),
    remove: (conversation, isDone) =>
      change(conversation, entries => (entries.some(isDone) ? entries.filter(entry => !isDone(entry)) : entries)),
  };
}
