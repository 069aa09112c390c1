import { createSingleFlight } from '@/basics/single-flight';
import type { SecureChatContext } from '@/native/secure-engine/records';
import { statusOf } from '@/net/api/client/request-errors';
import { endpointKey, latestEndpoint } from '@/secure/protocol/chat/endpoint-registry';
import { readEngineStatus } from '@/secure/protocol/chat/engine-status';
import { chatFailure } from '@/secure/protocol/chat/target';
import type { SecureMigrationCheck } from '@/secure/protocol/coordinator/contracts';
import { secureContextKey } from '@/secure/protocol/trust/chat-context';
import { legacyRecoveryService } from '../recovery/service';

/** The server has no such file, or gives it to nobody any more. */
const LOST = [403, 404, 410];

const moves = createSingleFlight<void>();

/**
 * In place of the gate, for a chat that becomes secure by itself. Nobody is there to clear the way, so nothing may stand in it for
 * good:
 * - what was sent in the ordinary way comes into the chat first, as it always has. Everybody in it has the new app by then, and
 *   sends no more of that;
 * - what has yet to leave, files that are being prepared among it, waits where it is, and leaves once its chat is secure: no other
 *   way is open to it any more;
 * - what waits in chats that are secure already, or had to be kept out of them, has nothing to do with this one. Somebody who has
 *   blocked the owner would otherwise keep them from writing to anybody new. What was kept moves into the archive meanwhile.
 */
export async function clearWayForChat(owner: string, context: SecureChatContext): Promise<SecureMigrationCheck> {
  const chat = latestEndpoint(endpointKey(owner, secureContextKey(context)));
  if (!chat?.takeOrdinary) throw new Error('SECURE_CHAT_NOT_OPEN');
  await chat.takeOrdinary();
  // What can't be moved now stays until the next attempt.
  moves(owner, () => moveKept(owner)).catch(() => {});
  const status = await readEngineStatus(owner);
  if (!status) throw chatFailure();
  return { owner, instance: status.instance, revision: status.revision };
}

async function moveKept(owner: string): Promise<void> {
  const service = legacyRecoveryService(owner);
  for (const item of await service.items(owner)) {
    if (item.ready) continue;
    const moved = service.recover(owner, item).catch(async failure => {
      if (LOST.includes(statusOf(failure) ?? 0)) await service.recoverWithoutFile(owner, item);
    });
    await moved.catch(() => {});
  }
}
