import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { SECURE_MESSAGING_REQUIRED } from '@/net/api/fence/secure-switches';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import type { ChatCore } from '../conversation/chat-core';

/** A message or letter as a secure chat keeps it: with the audience that it was written for. */
export function withAudience<Item extends object>(item: Item, checkpoint: SecureCheckpoint | undefined): Item {
  if (!checkpoint) return item;
  return { ...item, secureCheckpoint: checkpoint, secureRoom: checkpoint.room, secureSender: checkpoint.device };
}

/**
 * What was written before all chats had to be secure has no audience. In a chat of two it can only be meant for the other one: this
 * is the audience of now, once there is one. Nothing for whatever needs none.
 */
export async function lateAudience(
  { identity, secureTarget }: Pick<ChatCore, 'identity' | 'secureTarget'>,
  { secureCheckpoint }: { readonly secureCheckpoint?: SecureCheckpoint | undefined },
): Promise<SecureCheckpoint | undefined> {
  if (!SECURE_MESSAGING_REQUIRED || secureCheckpoint) return undefined;
  return prepareSecureChat(identity.publicKey, secureTarget);
}
