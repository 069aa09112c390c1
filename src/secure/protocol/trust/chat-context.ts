/*
 * Reduces an unknown value to one exact form of context and derives names from that form. Both the
 * fence key and the room id parse their argument again, so they refuse a malformed context and do
 * not depend on the order of a pair's accounts. Each hashed text starts with its own label, which
 * keeps room ids and initial epochs apart.
 */
import { sha512 } from '@noble/hashes/sha2.js';
import { isExactRecord, isIdentifier } from '@/basics/record-checks';
import { encodeUtf8, hex } from '@/core/crypto/codecs';
import type { SecureChatContext } from '@/native/secure-engine/records';
import { trustFailure } from './trust-failure';

export function conversationContext(value: unknown): SecureChatContext {
  if (isExactRecord(value, ['kind', 'groupId']) && value.kind === 'group' && isIdentifier(value.groupId, 32)) {
    return { kind: 'group', groupId: value.groupId };
  }
  if (
    isExactRecord(value, ['kind', 'accounts', 'pairEpoch']) &&
    value.kind === 'peer' &&
    isIdentifier(value.pairEpoch, 32)
  ) {
    return { kind: 'peer', accounts: sortedPair(value.accounts), pairEpoch: value.pairEpoch };
  }
  throw trustFailure();
}

/** Names the context among the fences of the engine. */
export function secureContextKey(context: SecureChatContext): string {
  const known = conversationContext(context);
  return known.kind === 'group' ? `g:${known.groupId}` : `p:${known.accounts.join(':')}:${known.pairEpoch}`;
}

/** The id of the context's room. */
export function secureConversationId(context: SecureChatContext): string {
  const known = conversationContext(context);
  // JSON keeps the borders between the parts, so different contexts cannot run together into one
  // text.
  const named = known.kind === 'group' ? ['group', known.groupId] : ['peer', known.accounts, known.pairEpoch];
  return digest(`Rivu secure messaging v3\nconversation\n${JSON.stringify(named)}`).slice(0, 64);
}

/** The epoch of two accounts whose pairing the device has no record of. */
export function secureInitialPeerEpoch(accounts: readonly string[]): string {
  // Given B and A, the text ends in A, a zero character and B, so both sides compute the same
  // epoch. Its 32 digits fit `pairEpoch`.
  return digest(`Rivu initial peer epoch v3\0${sortedPair(accounts).join('\0')}`).slice(0, 32);
}

function sortedPair(accounts: unknown): [string, string] {
  if (!Array.isArray(accounts) || accounts.length !== 2 || !accounts.every(account => isIdentifier(account, 64))) {
    throw trustFailure();
  }
  const [first, second] = accounts as [string, string];
  // An account cannot form a pair with itself.
  if (first === second) throw trustFailure();
  return first < second ? [first, second] : [second, first];
}

function digest(text: string): string {
  return hex(sha512(encodeUtf8(text)));
}
