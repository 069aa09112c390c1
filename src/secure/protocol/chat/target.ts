import { isIdentifier } from '@/basics/record-checks';
import { pairEpoch } from '@/core/storage/history/pair-state';
import type { SecureChatContext } from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { secureContextKey, secureInitialPeerEpoch } from '../trust/chat-context';

/** How a chat names itself. `epoch` is the pairing that it was opened in. */
export type SecureChatTarget =
  | { readonly kind: 'peer'; readonly peer: string; readonly epoch?: string }
  | { readonly kind: 'group'; readonly groupId: string };

export type SecureFence = SecureMessagingStatus['fences'][number];

/** Why a message can't leave, where nothing more exact is known. */
export function chatFailure(): Error {
  return new Error('Не удалось подготовить защищённый чат. Переписка сохранена.');
}

export function secureChatContext(owner: string, target: SecureChatTarget): SecureChatContext {
  if (!isIdentifier(owner, 64)) throw chatFailure();
  if (target.kind === 'group') {
    if (!isIdentifier(target.groupId, 32)) throw chatFailure();
    return { kind: 'group', groupId: target.groupId };
  }
  const { peer } = target;
  if (!isIdentifier(peer, 64) || peer === owner) throw chatFailure();
  const accounts = owner < peer ? ([owner, peer] as const) : ([peer, owner] as const);
  const epoch = target.epoch ?? pairEpoch(owner, peer) ?? secureInitialPeerEpoch(accounts);
  if (!isIdentifier(epoch, 32)) throw chatFailure();
  return { kind: 'peer', accounts, pairEpoch: epoch };
}

/** The mark by which the engine knows the chat as a secure one. */
export function fenceFor(
  status: SecureMessagingStatus | null,
  owner: string,
  target: SecureChatTarget,
): SecureFence | undefined {
  const key = secureContextKey(secureChatContext(owner, target));
  return status?.fences.find(({ contextKey }) => contextKey === key);
}
