import { sameKeys } from '@/core/crypto/identity';
import type { Conversation } from '../../personal/conversation/conversation';

/**
 * Gives the check that a transfer makes after every wait: it fails once the chat was closed, has another connection than now
 * (with the text `reconnected`), or belongs to another profile.
 */
export function guardTransfer(chat: Conversation, reconnected: string): () => void {
  const { server } = chat;
  const own = { ...chat.identity };
  return () => {
    chat.assertOpen();
    if (chat.server !== server) throw new Error(reconnected);
    if (!sameKeys(chat.identity, own)) throw new Error('Профиль изменился. Откройте файл заново.');
  };
}
