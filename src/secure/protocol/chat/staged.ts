import type { StagedMessage } from '@/secure/lifecycle/staged/archive';
import { secureConversationId } from '../trust/chat-context';
import { readEngineStatus } from './engine-status';
import { stagedArchive } from './journals';
import { fenceFor, type SecureChatTarget, secureChatContext } from './target';

/**
 * Drops what of a secure chat still waits to be taken in, letters aside. `beforeRemoval` notes the messages as deleted: when it
 * fails, they stay.
 */
export async function clearStagedSecureChat(
  owner: string,
  target: SecureChatTarget,
  beforeRemoval: (staged: readonly StagedMessage[]) => Promise<void>,
): Promise<void> {
  if (!fenceFor(await readEngineStatus(owner), owner, target)) return;
  await stagedArchive.clear(owner, secureConversationId(secureChatContext(owner, target)), beforeRemoval);
}
