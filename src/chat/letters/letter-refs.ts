import type { Identity } from '@/core/crypto/identity';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import type { LetterRef } from '@/net/api/operations/envelope-sessions';

/** Names a supportive letter to the server. `me` is the own public key. */
export function supportRef({ id, from, peer, openedAt }: SocialLetter, me: string): LetterRef {
  if (from === 'me') return { owner: me, peer, id };
  return { owner: peer, peer: me, id, ...(openedAt !== undefined && { legacyOpenedAt: openedAt }) };
}

/** What the server said of each letter, by its `socialLetterRef`. Records about letters of other people are left out. */
export function byLetter<ServerRecord extends { owner: string; peer: string; id: string }>(
  { publicKey }: Identity,
  records: readonly ServerRecord[],
): ReadonlyMap<string, ServerRecord> {
  const found = new Map<string, ServerRecord>();
  for (const record of records) {
    const { owner, peer, id } = record;
    if (owner !== publicKey && owner !== peer) continue;
    const ref = socialLetterRef({ peer, from: owner === publicKey ? 'me' : 'peer', id });
    if (!found.has(ref)) found.set(ref, record);
  }
  return found;
}
