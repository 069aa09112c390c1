import { assertLegacyReception, passesFence } from '@/net/api/fence/legacy-write-fence';
import { SECURE_MESSAGING_REQUIRED } from '@/net/api/fence/secure-switches';
import { providedChatRecovery } from '@/net/api/fence/unused-recovery';
import { readySecureMessaging, secureMessaging } from '@/secure/protocol/engine/bridge';

/** Whether the profile has moved to secure chats: its statuses may no longer be sealed in the ordinary way. */
export async function secureStoriesRequired(owner: string): Promise<boolean> {
  if (SECURE_MESSAGING_REQUIRED) return true;
  await readySecureMessaging();
  const status = await secureMessaging.status(owner);
  if (!status) return false;
  if (status.unusedRecovery && (await providedChatRecovery.allow(owner, status))) return false;
  const { legacyBlocked, requiresVerification, fences, authorities, upgradedPeers } = status;
  return Boolean(legacyBlocked || requiresVerification || fences.length || authorities.length || upgradedPeers.length);
}

/** Whether what an author has sealed in the ordinary way may be shown: like their messages, until the chat with them is secure. */
export function areOrdinaryStoriesShown(owner: string, author: string): Promise<boolean> {
  return passesFence(assertLegacyReception(owner, { kind: 'peer', peer: author }));
}
