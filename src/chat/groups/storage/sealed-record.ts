import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { decryptLocalAsync, encryptLocalAsync } from '@/core/storage/history/large-history-crypto';
import { randomBytes } from '@/platform/random';
import type { GroupStorage } from './group-storage-type';

/** Up to here it takes longer to hand a text over than to seal it. */
const SHORT_TEXT = 50_000;
const MOST_ROUNDS = 4;

/** The value of a record that is stored sealed; nothing when there is none. */
export async function openRecord(text: string | null, identity: Identity): Promise<unknown> {
  if (text === null) return undefined;
  return text.length > SHORT_TEXT ? decryptLocalAsync(text, identity) : decryptLocal(text, identity);
}

/**
 * Stores what `update` makes of the value, and gives the text that is stored then. Nothing is written for the same value
 * that `update` got, and the record goes for `undefined`.
 */
export function changeRecord(
  storage: GroupStorage,
  key: string,
  identity: Identity,
  update: (value: unknown) => unknown,
): Promise<string | null> {
  return storage.inTurn(key, async () => {
    for (let round = 0; round < MOST_ROUNDS; round++) {
      const text = await storage.get(key);
      const value = await openRecord(text, identity);
      const next = update(value);
      if (next === value) return text;
      const sealed = next === undefined ? null : await seal(next, identity, text?.length ?? 0);
      if (await storage.write([[key, sealed]], [key, text])) return sealed;
    }
    throw new Error('Не удалось сохранить историю. Данные не изменены.');
  });
}

async function seal(value: unknown, identity: Identity, lastLength: number): Promise<string> {
  return lastLength > SHORT_TEXT ? encryptLocalAsync(value, identity) : encryptLocal(value, identity, randomBytes);
}
