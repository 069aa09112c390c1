import type { Identity } from '@/core/crypto/identity';
import { localHistoryKind, readLocalHistoryAsync } from '@/core/storage/history/history-envelope';
import { decryptLocalAsync } from '@/core/storage/history/large-history-crypto';
import { mergeHistories } from '@/model/messages/history-merge';
import { historyKey } from '@/model/messages/message-records';
import { storedValue } from './stored-value';

/** An archive has room for 25,000 records, with the parts of all files among them. */
const MANY_RECORDS = 10_000;
/** Each message that was deleted has such a mark, also one that never came. */
const MARK = /^(roda\.history\.v1:[0-9a-f]{64}:[0-9a-f]{64}):vps-relay:deleted:(.+)$/;

/**
 * The records of a profile. Where they are very many, marks stay behind of whose messages the histories hold nothing any more:
 * a chat that is opened marks its deleted messages anew.
 */
export async function withoutSpareMarks(keys: string[], identity: Identity): Promise<string[]> {
  if (keys.length <= MANY_RECORDS) return keys;
  const shown = new Set<string>();
  for (const key of keys) {
    if (localHistoryKind(key, identity.publicKey) !== 'personal') continue;
    const text = await storedValue(key, identity);
    const history = text === null ? [] : await readLocalHistoryAsync(key, text, identity, decryptLocalAsync);
    const chat = key.slice(0, key.lastIndexOf(':'));
    for (const message of mergeHistories([], history)) {
      if (!message.deleted) shown.add(`${chat}:${historyKey(message)}`);
    }
  }
  return keys.filter(key => {
    const [mark, chat, message] = MARK.exec(key) ?? [];
    return !mark || shown.has(`${chat}:${message}`);
  });
}
