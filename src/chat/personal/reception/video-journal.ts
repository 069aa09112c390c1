/*
 * Stores the header of an incoming video, encrypted for the own identity, under a key made of the
 * chat's history key and the id. Saving and loading both go through a parser that is bound to the
 * owner, the peer, the mode and the server of the moment. Changes of the same journal go through
 * `socialLetterStorage.change`, so a check and the write that follows from it belong together.
 */
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { randomBytes } from '@/platform/random';
import {
  assertSameMediaV2Journal,
  type MediaV2ReceiveJournal,
  parseMediaV2ReceiveJournal,
} from '../../media/transfer/receive-journal';
import type { Conversation } from '../conversation/conversation';

export const videoJournalOperations = {
  mediaV2ReceiveJournalKey(this: Conversation, id: string): string {
    return `${this.historyKey}:media-v2-incoming:${id}`;
  },

  /** Keeps the header of an incoming video, with which its reception can begin again. The first one holds. */
  async saveMediaV2ReceiveJournal(this: Conversation, journal: MediaV2ReceiveJournal): Promise<void> {
    const { identity } = this;
    const { id } = journal;
    const parse = journalParser(this, id);
    const parsed = parse(journal);
    await socialLetterStorage.change(this.mediaV2ReceiveJournalKey(id), stored => {
      // Once more: the change had to wait for its turn.
      parse(journal);
      if (stored === null) return encryptLocal(parsed, identity, randomBytes);
      // The same header again leaves the stored text as it is; a different one under this id makes
      // the change fail.
      assertSameMediaV2Journal(parse(decryptLocal(stored, identity)), parsed);
      return stored;
    });
  },

  async loadMediaV2ReceiveJournal(this: Conversation, id: string): Promise<MediaV2ReceiveJournal | undefined> {
    const parse = journalParser(this, id);
    const stored = await socialLetterStorage.get(this.mediaV2ReceiveJournalKey(id));
    // Needed here too: when nothing is stored, the parser with its own check doesn't run.
    this.assertOpen();
    return stored === null ? undefined : parse(decryptLocal(stored, this.identity));
  },

  removeMediaV2ReceiveJournal(this: Conversation, id: string): Promise<void> {
    // Works without a server, as nothing is parsed.
    return socialLetterStorage.change(this.mediaV2ReceiveJournalKey(id), () => null);
  },
};

/** A journal belongs to the connection with which it came. */
function journalParser(chat: Conversation, id: string): (journal: unknown) => MediaV2ReceiveJournal {
  const { server, identity, peer, mode } = chat;
  if (!server) throw new Error('Сервер потокового видео недоступен.');
  const expected = { id, owner: identity.publicKey, peer, mode, origin: server.origin };
  return journal => {
    chat.assertOpen();
    // A parser may be used after a wait for the storage, while `expected` still names the origin
    // of the earlier server.
    if (chat.server !== server) throw new Error('Сервер изменился.');
    return parseMediaV2ReceiveJournal(journal, expected);
  };
}
