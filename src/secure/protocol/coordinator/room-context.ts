/*
 * Rebuilds the context of a room from the key of its fence, and accepts it only if the room's id
 * follows from it again.
 */
import type { SecureChatContext } from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { conversationContext, secureConversationId } from '../trust/chat-context';
import { SecureConversationError } from './error';

/** What a room stands for, by the fence that the engine keeps of it. */
export function roomContext({ fences }: SecureMessagingStatus, room: string): SecureChatContext {
  // A key p:a:b:e gives the kind p and three names: two accounts and the pair epoch. Without a
  // fence the list is empty, no context can be made, and the call ends in the mismatch.
  const [kind, ...names] = fences.find(fence => fence.room === room)?.contextKey.split(':') ?? [];
  try {
    const context = conversationContext(
      kind === 'g' && names.length === 1
        ? { kind: 'group', groupId: names[0] }
        : kind === 'p' && names.length === 3
          ? { kind: 'peer', accounts: names.slice(0, 2), pairEpoch: names[2] }
          : undefined,
    );
    if (secureConversationId(context) === room) return context;
  } catch {
    // Refused below.
  }
  throw new SecureConversationError('SECURE_CONTEXT_MISMATCH');
}
