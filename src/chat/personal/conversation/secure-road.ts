import { assertLegacyStaging } from '@/net/api/fence/legacy-write-fence';
import { canLeaveNow, checkSecureChat } from '@/secure/protocol/chat/active-rule';
import type { ChatCore } from './chat-core';

export type Road = 'secure' | 'ordinary';

/** How a packet of this chat travels now. Fails when nothing may be written to the peer. */
export async function chooseRoad({ identity, peer, secureTarget }: ChatCore): Promise<Road> {
  if (await checkSecureChat(identity.publicKey, secureTarget, true)) return 'secure';
  await assertLegacyStaging(identity.publicKey, { kind: 'peer', peer });
  return 'ordinary';
}

/** Whether receipts and reactions can leave. Where the chat must be secure first they wait, and nobody is hurried for them. */
export function canConfirm({ identity, secureTarget }: ChatCore): Promise<boolean> {
  return canLeaveNow(identity.publicKey, secureTarget);
}
