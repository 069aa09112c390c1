import { loadedIdentity } from '@/core/crypto/profile/native-profile';
import type { ServerClient } from '../client/server-client';
import { requireSignedIn } from './session';

export const PROFILE_CHANGED = 'Профиль изменился. Откройте чат снова.';

/** Fails unless the profile that the client speaks for is the open one. */
export function requireOwner({ outboundOwner }: ServerClient, changed = PROFILE_CHANGED): void {
  requireSignedIn();
  if (!outboundOwner || loadedIdentity()?.publicKey !== outboundOwner) throw new Error(changed);
}
