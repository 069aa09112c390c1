import type { SecureChatContext } from '@/native/secure-engine/records';
import { statusOf } from '@/net/api/client/request-errors';
import { endpointKey, latestEndpoint } from '@/secure/protocol/chat/endpoint-registry';
import type { SecureMigrationCheck } from '@/secure/protocol/coordinator/contracts';
import { secureContextKey } from '@/secure/protocol/trust/chat-context';
import { legacyRecoveryService } from '../recovery/service';
import { SecureMigrationBlockedError } from './blocked-error';
import { assertSecureMigrationReady } from './gate';

/** The server has no such file, or gives it to nobody any more. */
const LOST = [403, 404, 410];

/**
 * The gate, for a chat that becomes secure by itself. Nobody is there to clear the way for it, so whatever can't stay where it is
 * goes where it belongs first:
 * - what was sent in the ordinary way comes into the chat, as it always has. Everybody in it has the new app by then, and sends no
 *   more of that;
 * - what chats have yet to send waits there, and leaves once they are secure: no other way is open to it any more;
 * - what had to be kept out of chats that are secure already moves into the archive.
 */
export async function passMigrationGate(owner: string, context: SecureChatContext): Promise<SecureMigrationCheck> {
  const chat = latestEndpoint(endpointKey(owner, secureContextKey(context)));
  if (!chat?.takeOrdinary) throw new Error('SECURE_CHAT_NOT_OPEN');
  await chat.takeOrdinary();
  const pass = () => assertSecureMigrationReady(owner, false);
  try {
    return await pass();
  } catch (failure) {
    const { legacyMessages = 0, legacyStories = 0 } =
      failure instanceof SecureMigrationBlockedError ? failure.counts : {};
    if (!legacyMessages && !legacyStories) throw failure;
    await moveKept(owner);
    return pass();
  }
}

async function moveKept(owner: string): Promise<void> {
  const service = legacyRecoveryService(owner);
  for (const item of await service.items(owner)) {
    if (item.ready) continue;
    const moved = service.recover(owner, item).catch(async failure => {
      if (LOST.includes(statusOf(failure) ?? 0)) await service.recoverWithoutFile(owner, item);
    });
    // What can't be moved now stays, and keeps the gate shut until the next attempt.
    await moved.catch(() => {});
  }
}
