import { readGroupHistory, type StoredGroupHistory, writeGroupHistory } from '@/core/storage/history/group-history';
import { sameRecord } from '@/model/messages/history-lists';
import { sameUpTo } from '@/model/messages/list-successors';
import { noteLeftovers } from '../deletion/leftovers';
import { fenceDeleted } from './deleted-rows';
import type { GroupConversation } from './group-conversation';
import { checkChanges, empty, type GroupHistoryRecord, parseHistoryRecord } from './history-record';

/** What lies on the disk, and the storage's count of writes at which it was so. */
export type KnownHistory = StoredGroupHistory<GroupHistoryRecord> & { readonly revision: number };

const MOST_ROUNDS = 4;
/** Records of which it is known that nothing in them is still to be hidden. A copy from elsewhere may have more than it should. */
const fenced = new WeakSet<GroupHistoryRecord>();

/** Called in the turn of the history's key. It reads only when somebody else may have stored something. */
export async function readStored(chat: GroupConversation): Promise<KnownHistory> {
  const { hub, historyKey, stored } = chat;
  const { storage, identity, publicKey } = hub;
  const revision = storage.revision(historyKey);
  if (stored?.revision === revision) return stored;
  if (stored && (await storage.get(historyKey)) === stored.text) {
    chat.stored = { ...stored, revision };
  } else {
    const parse = async (value: unknown) => (value === undefined ? empty() : parseHistoryRecord(value, publicKey));
    chat.stored = { ...(await readGroupHistory(historyKey, storage, identity, parse)), revision };
  }
  return chat.stored;
}

/**
 * Stores what `update` makes of the record, and gives both. After a failure the old record or the new one is stored.
 * `update` runs again when somebody else has stored something meanwhile.
 */
export function rewriteHistory(
  chat: GroupConversation,
  update: (record: GroupHistoryRecord) => GroupHistoryRecord,
): Promise<{ before: GroupHistoryRecord; after: GroupHistoryRecord }> {
  const { historyKey, hub } = chat;
  const { storage, publicKey, identity } = hub;
  return storage.inTurn(historyKey, async () => {
    for (let round = 0; round < MOST_ROUNDS; round++) {
      chat.assertOpen();
      const stored = await readStored(chat);
      chat.assertOpen();
      const { value: before, revision } = stored;
      const known = fenced.has(before) ? before : empty();
      const after = noteLeftovers(before, fenceDeleted(update(before), publicKey, known));
      fenced.add(after);
      // The same words in other objects are no news either.
      if (sameRecord(before, after)) {
        fenced.add(before);
        return { before, after: before };
      }
      checkChanges(before, after, publicKey);
      // Until it is over nobody knows what is stored.
      chat.stored = undefined;
      const written = await writeGroupHistory(historyKey, storage, identity, stored, after, sameUpTo);
      if (!written) continue;
      chat.stored = { ...written, revision: revision + 1 };
      return { before, after };
    }
    throw new Error('Переписка изменилась во время сохранения. Повторите действие.');
  });
}
