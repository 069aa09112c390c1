import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { randomBytes } from '@/platform/random';
import {
  assertSameMediaV2Journal,
  type MediaV2ReceiveJournal,
  parseMediaV2ReceiveJournal,
} from '../../../media/streaming/receive-journal';
import type { ChatCore } from '../../conversation/chat-core';

/** Where the header of an incoming video is kept; with an empty `id`, what the keys of all begin with. */
export function mediaV2ReceiveJournalKey({ historyKey }: ChatCore, id: string): string {
  return `${historyKey}:media-v2-incoming:${id}`;
}

/** Keeps the header of an incoming video, with which its reception can begin again. The first one holds. */
export async function saveMediaV2ReceiveJournal(chat: ChatCore, journal: MediaV2ReceiveJournal): Promise<void> {
  const { identity } = chat;
  const { id } = journal;
  const parse = journalParser(chat, id);
  const parsed = parse(journal);
  await socialLetterStorage.change(mediaV2ReceiveJournalKey(chat, id), stored => {
    // Once more: the change had to wait for its turn.
    parse(journal);
    if (stored === null) return encryptLocal(parsed, identity, randomBytes);
    assertSameMediaV2Journal(parse(decryptLocal(stored, identity)), parsed);
    return stored;
  });
}

export async function loadMediaV2ReceiveJournal(
  chat: ChatCore,
  id: string,
): Promise<MediaV2ReceiveJournal | undefined> {
  const parse = journalParser(chat, id);
  const stored = await socialLetterStorage.get(mediaV2ReceiveJournalKey(chat, id));
  chat.assertOpen();
  return stored === null ? undefined : parse(decryptLocal(stored, chat.identity));
}

export function removeMediaV2ReceiveJournal(chat: ChatCore, id: string): Promise<void> {
  return socialLetterStorage.change(mediaV2ReceiveJournalKey(chat, id), () => null);
}

/** A journal belongs to the connection with which it came. */
function journalParser(chat: ChatCore, id: string): (journal: unknown) => MediaV2ReceiveJournal {
  const { server, identity, peer, mode } = chat;
  if (!server) throw new Error('Сервер потокового видео недоступен.');
  const expected = { id, owner: identity.publicKey, peer, mode, origin: server.origin };
  return journal => {
    chat.assertOpen();
    if (chat.server !== server) throw new Error('Сервер изменился.');
    return parseMediaV2ReceiveJournal(journal, expected);
  };
}
