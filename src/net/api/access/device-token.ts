import type { Identity } from '@/core/crypto/identity';
import { keyValueStore } from '@/platform/key-value-store';

/** Under which key the device keeps the token by which a server knows the profile. `origin` is as `serverOrigin` gives it. */
export function deviceTokenKey({ publicKey }: Pick<Identity, 'publicKey'>, origin: string): string {
  return `roda.auth.v1:${publicKey}:${origin}`;
}

/** What is stored under such a key. Older apps kept the token under the address with its closing slash: then it isn't exact. */
export async function readSealedToken(key: string): Promise<{ sealed: string | null; isExact: boolean }> {
  const exact = await keyValueStore.getItem(key);
  if (exact !== null) return { sealed: exact, isExact: true };
  return { sealed: await keyValueStore.getItem(`${key}/`), isExact: false };
}
