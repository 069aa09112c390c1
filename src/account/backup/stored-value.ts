import { groupStorage } from '@/chat/groups/storage/group-storage';
import type { Identity } from '@/core/crypto/identity';
import { type GroupHistoryValue, readGroupHistory } from '@/core/storage/history/group-history';
import { localHistoryKind, writeLocalHistoryAsync } from '@/core/storage/history/history-envelope';
import { personalHistoryDisk } from '@/core/storage/history/history-pages';
import { encryptLocalAsync } from '@/core/storage/media/native-sealing';
import { randomBytes } from '@/platform/random';

/** What is stored under `key`, as one text: a device keeps long histories in pages, each in its own way. */
export async function storedValue(key: string, identity: Identity): Promise<string | null> {
  if (localHistoryKind(key, identity.publicKey) !== 'group') return personalHistoryDisk.getItem(key);
  const whole = (value: unknown) => value as GroupHistoryValue;
  const { value, text, pages } = await readGroupHistory(key, groupStorage, identity, whole);
  return pages.size ? writeLocalHistoryAsync(key, value, identity, randomBytes, encryptLocalAsync) : text;
}
