import { sameKeys } from '@/core/crypto/identity';
import { secureInitialPeerEpoch } from '@/secure/protocol/trust/chat-context';
import type { ChatCore } from '../../personal/conversation/chat-core';

/**
 * Gives the check that a transfer makes after every wait: it fails once the chat was closed, has another connection than now
 * (with the text `reconnected`), or belongs to another profile.
 */
export function guardTransfer(chat: ChatCore, reconnected: string): () => void {
  const { server } = chat;
  const own = { ...chat.identity };
  return () => {
    chat.assertOpen();
    if (chat.server !== server) throw new Error(reconnected);
    if (!sameKeys(chat.identity, own)) throw new Error('Профиль изменился. Откройте файл заново.');
  };
}

/** The pairing to which streamed videos of a chat are bound. */
export function mediaV2PairEpoch({ pairGeneration, identity, peer }: ChatCore): string {
  return pairGeneration ?? secureInitialPeerEpoch([identity.publicKey, peer]);
}
